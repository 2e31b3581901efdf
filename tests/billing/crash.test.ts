import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { emptyFolder, launch } from '../support/process.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';
import { emailOf, PASSWORD, setupRequest } from '../support/shop.ts';

async function signIn(register: ReturnType<typeof launch>, { setUp = false } = {}) {
  const { main } = await register.ready();
  if (setUp) await main.post('/api/auth/setup/initialize', setupRequest()).ok();
  const { access_token } = await main.post('/api/auth/login', { email: emailOf('owner'), password: PASSWORD }).ok();
  return main.withToken(access_token);
}

it('holds every acknowledged payment once after being killed amid payments', { timeout: 120_000 }, async () => {
  const dataDir = emptyFolder();
  const doomed = launch(dataDir);
  let till = await signIn(doomed, { setUp: true });
  const product = await addProduct(till, { price: 100 });
  const bill = await billOrder(till, await placeOrder(till, [line(product)]));
  const keys = Array.from({ length: 30 }, (_, index) => `key-${index}`);
  const pay = (key: string) =>
    till.post(`/api/bills/${bill.id}/payment`, { method: 'cash', amount: 1, notes: key }, { 'Idempotency-Key': key });
  const recorded = async () =>
    (await till.get(`/api/bills/${bill.id}`).ok()).bill.payment_details.map(({ notes }: Json) => notes);

  const acknowledged = new Map<string, Json>();
  await Promise.allSettled(
    keys.map(async (key) => {
      acknowledged.set(key, await pay(key).ok());
      if (acknowledged.size === 5) doomed.child.kill('SIGKILL');
    }),
  );
  await doomed.exitCode;

  till = await signIn(launch(dataDir));
  expect(await recorded()).toEqual(expect.arrayContaining([...acknowledged.keys()]));
  for (const key of keys) expect(await pay(key).ok()).toEqual(acknowledged.get(key) ?? expect.anything());
  expect((await recorded()).sort()).toEqual(keys.toSorted());
});
