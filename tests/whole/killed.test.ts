import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { sumOf } from '../../src/rules/lists.ts';
import type { Client, Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';
import { line } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { addStockedProduct, addSupply, setRecipe } from '../support/stock.ts';
import { draw } from './seeded.ts';

const TILLS = 4;
const KILLS = 6;
const FLOAT_CENTS = 10_000;
const CAKES = 5000;
const BEANS_GRAMS = 100_000;

/** A register that is killed, and started again, whenever it has given a drawn number of answers. */
class DoomedRegister {
  kills = 0;
  repeats = 0;
  private answers = 0;
  private till: Promise<Client>;

  constructor(
    private readonly folder: string,
    private process: ReturnType<typeof launch>,
    owner: Client,
  ) {
    this.till = Promise.resolve(owner);
  }

  /** Sends the request until it is answered. One answer in five is taken for lost, and asked for again. */
  async post(path: string, body: unknown, key: string): Promise<Json> {
    for (let isLost = draw(5, key) === 0; ; isLost = false) {
      const till = this.till;
      const reply = await (await till).post(path, body, { 'Idempotency-Key': key }).catch((error) => {
        if (till === this.till) throw error;
        this.repeats += 1;
      });
      if (!reply) continue;
      expect(reply.status, `${path}: ${reply.bytes}`).toBeLessThan(300);
      if (till === this.till) this.countAnswer();
      if (!isLost) return reply.body;
    }
  }

  async get(path: string): Promise<Json> {
    return (await this.till).get(path).ok();
  }

  async kill(): Promise<void> {
    this.process.child.kill('SIGKILL');
    await this.process.exitCode;
  }

  private countAnswer(): void {
    this.answers += 1;
    if (this.kills === KILLS || this.answers !== 20 + draw(40, 'kill', this.kills)) return;
    // Not at once: just after an answer the register is the least likely to be in the middle of a write.
    setTimeout(
      () => {
        this.answers = 0;
        this.kills += 1;
        this.till = this.restart(this.till);
      },
      1 + draw(15, 'delay', this.kills),
    );
  }

  /** The tills keep their session: a restart signs nobody out. */
  private async restart(before: Promise<Client>): Promise<Client> {
    await this.kill();
    this.process = launch(this.folder);
    return (await this.process.ready()).main.withToken(String(await (await before).token()));
  }
}

it('keeps every acknowledged sale exactly once, however often it is killed', { timeout: 300_000 }, async () => {
  const folder = emptyFolder();
  const first = launch(folder);
  const owner = await signInOwner(first, { setUp: true });
  const cake = await addStockedProduct(owner, 'Cake', CAKES, { price: 5 });
  const coffee = await addProduct(owner, { name: 'Coffee', price: 4 });
  const beans = await addSupply(owner, { stock_quantity: BEANS_GRAMS });
  await setRecipe(owner, coffee, [[beans, 18]]);
  await openShift(owner, FLOAT_CENTS);

  const register = new DoomedRegister(folder, first, owner);
  const sales: { orderId: number; billId: number; cakes: number }[] = [];

  /** A coffee and some cakes: the coffee is paid by card, then the cakes in cash. */
  async function keepSelling(till: number): Promise<void> {
    for (let turn = 0; register.kills < KILLS; turn += 1) {
      const key = `till-${till}-sale-${turn}`;
      const cakes = 1 + draw(3, key, 'cakes');
      const cart = { type: 'takeaway', items: [line(coffee), line(cake, cakes)] };
      const { order } = await register.post('/api/orders', cart, `${key}-order`);
      const { bill } = await register.post('/api/bills/generate', { order_id: order.id }, `${key}-bill`);
      await register.post(`/api/bills/${bill.id}/payment`, { method: 'card', amount: 4 }, `${key}-card`);
      await register.post(`/api/bills/${bill.id}/payments`, { payments: [{ method: 'cash' }] }, `${key}-cash`);
      sales.push({ orderId: order.id, billId: bill.id, cakes });
    }
  }
  await Promise.all(Array.from({ length: TILLS }, (_, till) => keepSelling(till)));
  expect(register.repeats).toBeGreaterThan(0);

  const cakesSold = sumOf(sales, (sale) => sale.cakes);
  const shift = await register.get('/api/cash-sessions/current');
  expect(shift.expected_cash_cents).toBe(FLOAT_CENTS + cakesSold * 500);

  await register.kill();
  const db = openSqlite(join(folder, 'mirel.db'), { fileMustExist: true });
  onTestFinished(() => void db.close());
  const rows = (text: string, ...values: string[]) => db.prepare<string[], Json>(text).all(...values);
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
  expect(db.pragma('foreign_key_check')).toEqual([]);

  const stored = rows(
    `SELECT o.id AS orderId, b.id AS billId, b.payment_status, b.paid_amount, b.payment_details,
            (SELECT SUM(quantity) FROM order_items WHERE order_id = o.id) AS pieces
     FROM orders o LEFT JOIN bills b ON b.order_id = o.id ORDER BY o.id`,
  ).map((sale) => ({ ...sale, payment_details: JSON.parse(sale.payment_details) }));
  expect(stored).toMatchObject(
    sales
      .sort((a, b) => a.orderId - b.orderId)
      .map(({ cakes, ...ids }) => ({
        ...ids,
        pieces: 1 + cakes,
        payment_status: 'paid',
        paid_amount: 4 + cakes * 5,
        payment_details: [
          { method: 'card', amount: 4 },
          { method: 'cash', amount: cakes * 5 },
        ],
      })),
  );

  const stockAndLedger = (table: string, ledger: string, column: string, id: string) =>
    rows(
      `SELECT stock_quantity AS stock, (SELECT SUM(quantity_delta) FROM ${ledger} WHERE ${column} = item.id) AS ledger
       FROM ${table} item WHERE id = ?`,
      id,
    );
  const [cakesLeft, beansLeft] = [CAKES - cakesSold, BEANS_GRAMS - 18 * sales.length];
  expect(stockAndLedger('products', 'inventory_movements', 'product_id', cake.id)).toEqual([
    { stock: cakesLeft, ledger: cakesLeft },
  ]);
  expect(stockAndLedger('supplies', 'supply_movements', 'supply_id', beans.id)).toEqual([
    { stock: beansLeft, ledger: beansLeft },
  ]);
});
