/*
 * Kills a server process while thirty keyed orders are being sent, restarts on the same data
 * folder and sends every key again. The final order list and stock show that no sale was lost or
 * doubled.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';
import { line } from '../support/sale.ts';
import { addStockedProduct } from '../support/stock.ts';

it('makes one order for each key although it is killed amid the sendings', { timeout: 120_000 }, async () => {
  const dataDir = emptyFolder();
  const doomed = launch(dataDir);
  let till = await signInOwner(doomed, { setUp: true });
  const cake = await addStockedProduct(till, 'Cake', 100);
  const keys = Array.from({ length: 30 }, (_, index) => `key-${index}`);
  const send = (key: string) =>
    till.post(
      '/api/orders',
      { type: 'takeaway', items: [line(cake, 2)], special_instructions: key },
      { 'Idempotency-Key': key },
    );

  const acknowledged = new Map<string, Json>();
  // Sendings cut off by the kill reject, and allSettled waits for them without failing the test.
  await Promise.allSettled(
    keys.map(async (key) => {
      acknowledged.set(key, await send(key).ok());
      if (acknowledged.size === 5) doomed.child.kill('SIGKILL');
    }),
  );
  await doomed.exitCode;

  till = await signInOwner(launch(dataDir));
  // An acknowledged key must get its first answer again; the others need only succeed, whether or
  // not the killed process had stored them.
  for (const key of keys) expect(await send(key).ok()).toEqual(acknowledged.get(key) ?? expect.anything());
  const { orders } = await till.get('/api/orders').ok();
  expect(orders.map(({ special_instructions }: Json) => special_instructions).sort()).toEqual(keys.toSorted());
  // 30 orders of 2 cakes leave 100 - 60 = 40.
  expect((await till.get(`/api/products/${cake.id}`).ok()).product.stock_quantity).toBe(40);
});
