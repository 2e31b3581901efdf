/*
 * Kills a real server process while thirty payments are under way, starts another on the same data
 * folder and repeats every payment with its key, to show that none is lost or taken twice.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';

it('holds every acknowledged payment once after being killed amid payments', { timeout: 120_000 }, async () => {
  const dataDir = emptyFolder();
  const doomed = launch(dataDir);
  let till = await signInOwner(doomed, { setUp: true });
  const product = await addProduct(till, { price: 100 });
  const bill = await billOrder(till, await placeOrder(till, [line(product)]));
  const keys = Array.from({ length: 30 }, (_, index) => `key-${index}`);
  // The key also goes into the notes, so that the stored payments can be matched with the
  // requests.
  const pay = (key: string) =>
    till.post(`/api/bills/${bill.id}/payment`, { method: 'cash', amount: 1, notes: key }, { 'Idempotency-Key': key });
  const recorded = async () =>
    (await till.get(`/api/bills/${bill.id}`).ok()).bill.payment_details.map(({ notes }: Json) => notes);

  const acknowledged = new Map<string, Json>();
  await Promise.allSettled(
    keys.map(async (key) => {
      acknowledged.set(key, await pay(key).ok());
      // The size passes 5 once, so the kill is sent once, while other payments may still be
      // unanswered.
      if (acknowledged.size === 5) doomed.child.kill('SIGKILL');
    }),
  );
  await doomed.exitCode;

  till = await signInOwner(launch(dataDir));
  expect(await recorded()).toEqual(expect.arrayContaining([...acknowledged.keys()]));
  // A repeated key must return the very answer given before the kill. Where no answer arrived, any
  // successful one will do.
  for (const key of keys) expect(await pay(key).ok()).toEqual(acknowledged.get(key) ?? expect.anything());
  expect((await recorded()).sort()).toEqual(keys.toSorted());
});
