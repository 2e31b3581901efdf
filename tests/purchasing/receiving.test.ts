import { expect, it } from 'vitest';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { sql } from '../../src/db/sql.ts';
import type { Client, Json } from '../support/client.ts';
import { rowCounts } from '../support/rows.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupplier, addSupply, denyPermission, stockOf } from '../support/stock.ts';

let beans: Json;
let supplier: Json;

const shop = useShop({
  async prepare({ owner }) {
    supplier = await addSupplier(owner, { name: 'Roastery' });
    beans = await addSupply(owner, { stock_quantity: 500, unit_cost: 0.003, pack_size: 1000, pack_label: '1 kg' });
  },
});

const CASH = { packs: 2.5, pack_cost_cents: 450, payment_mode: 'cash' };
const receive = (body: object, key?: string, by: Client = shop.owner) =>
  by.post(`/api/purchasing/supplies/${beans.id}/receive`, body, key ? { 'Idempotency-Key': key } : {});
const written = () =>
  rowCounts(
    'purchase_receipts',
    'supply_movements',
    'expenses',
    'expense_payments',
    'expense_categories',
    'cash_drawer_movements',
  );

it('pays a delivery from the drawer once, however often the request is repeated', async () => {
  await openShift(shop.owner, 5000);
  const first = await receive({ ...CASH, supplier_id: supplier.id }, 'k1');
  expect([first.status, first.headers.get('Idempotent-Replay')]).toEqual([201, null]);
  expect(first.body).toMatchObject({
    receipt: { quantity: 2500, total_cost_cents: 1125, paid_from_cash: 1, expense_id: first.body.expense.id },
    stock_before: 500,
    stock_after: 3000,
    expense: { description: 'Beans: 2.5 × 1 kg', category_name: 'Purchases', payee: 'Roastery', due_minor: 0 },
    payment: { method: 'cash', amount_minor: 1125, reference: first.body.receipt.id },
  });
  expect((await shop.owner.get(`/api/supplies/${beans.id}`).ok()).supply).toMatchObject({
    unit_cost: 0.00425,
    last_pack_cost_cents: 450,
    supplier_id: supplier.id,
  });

  const before = written();
  closeDatabase();
  initDatabase(false, true);
  const again = await receive(
    { packs: '2.50', pack_cost_cents: 450, paid_from_cash: true, supplier_id: supplier.id },
    'k1',
  );
  expect([again.status, again.headers.get('Idempotent-Replay'), again.body]).toEqual([201, 'true', first.body]);
  expect((await receive({ ...CASH, note: 'Other' }, 'k1')).body.code).toBe('idempotency_conflict');
  expect(written()).toEqual(before);
  expect(sql("SELECT amount_cents, reason FROM cash_drawer_movements WHERE movement_type = 'pay_out'").all()).toEqual([
    { amount_cents: 1125, reason: 'Expense payment: Beans: 2.5 × 1 kg' },
  ]);
  expect((await shop.owner.get('/api/cash-sessions/current').ok()).expected_cash_cents).toBe(5000 - 1125);
  expect((await receive({ packs: 1 }, 'k1', await shop.as('manager'))).body.stock_after).toBe(4000);
});

it('takes the money back out of the books when the stock cannot be booked', async () => {
  await openShift(shop.owner, 5000);
  const before = written();
  sql("CREATE TEMP TRIGGER jam BEFORE INSERT ON supply_movements BEGIN SELECT RAISE(ABORT, 'jammed'); END").run();
  expect(await receive(CASH, 'k1')).toMatchObject({ status: 500, body: { error: 'Internal server error' } });
  expect([written(), stockOf('supplies', beans.id)]).toEqual([before, 500]);
});

it('refuses in order, and writes nothing', async () => {
  const before = written();
  const later = { payment_mode: 'later', pack_cost_cents: 100 };
  const cases = [
    [{ packs: 0.0004 }, 400, 'packs_invalid'],
    [{ pack_cost_cents: '100' }, 400, 'pack_cost_cents_invalid'],
    [{ payment_mode: '' }, 400, 'payment_mode_invalid'],
    [{ paid_from_cash: 'yes' }, 400, 'paid_from_cash_invalid'],
    [{ supplier_id: ' ' }, 400, 'supplier_id_invalid'],
    [{ supplier_id: 'nobody' }, 404, 'supplier_not_found'],
    [{ packs: 2, pack_cost_cents: Number.MAX_SAFE_INTEGER }, 422, 'amount_range_exceeded'],
    [{ payment_mode: 'consignment' }, 400, 'consignment_products_only'],
    [{ ...later, pack_cost_cents: 0 }, 400, 'pack_cost_required'],
    [later, 400, 'supplier_required'],
    [{ ...later, supplier_id: supplier.id, expense_category_id: 5 }, 400, 'expense_category_id_invalid'],
    [{ payment_mode: 'cash' }, 409, 'cash_session_required'],
  ] as const;
  for (const [body, status, code] of cases) {
    expect(await receive({ packs: 1, ...body }, 'key')).toMatchObject({ status, body: { code } });
  }
  expect((await receive(CASH)).body.code).toBe('idempotency_key_required');
  expect((await receive({ packs: 1 }, 'a b')).body.code).toBe('invalid_idempotency_key');
  expect(written()).toEqual(before);
});

it('does not average a delivery without a price in as free', async () => {
  await receive({ packs: 1, pack_cost_cents: 0, payment_mode: 'none', paid_from_cash: 'yes' }).ok();
  const { supply } = await shop.owner.get(`/api/supplies/${beans.id}`).ok();
  expect(supply).toMatchObject({ stock_quantity: 1500, unit_cost: 0.003, last_pack_cost_cents: 0 });
});

it('owes for a variant’s delivery, which needs no right to pay', async () => {
  const manager = await shop.as('manager');
  await denyPermission(shop.owner, manager.id, 'expenses.pay');
  expect((await receive(CASH, 'k', manager)).body).toEqual({
    error: 'Insufficient permissions',
    code: 'permission_denied',
  });

  const tea = await addStockedProduct(shop.owner, 'Tea', 0, {
    variants: [{ name: 'Tin', price: 9, track_inventory: true }],
  });
  const delivery = { packs: 3, pack_cost_cents: 333, payment_mode: 'later', supplier_id: supplier.id };
  expect(
    await manager.post(`/api/purchasing/products/${tea.id}/variants/${tea.variants[0].id}/receive`, delivery).ok(),
  ).toMatchObject({
    receipt: { item_kind: 'variant', pack_size: 1, quantity: 3 },
    expense: { description: 'Tea (Tin) × 3', paid_minor: 0, due_minor: 999 },
    payment: null,
  });
  expect([stockOf('products', tea.id), stockOf('product_variants', tea.variants[0].id)]).toEqual([0, 3]);
});
