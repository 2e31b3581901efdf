import { expect, it } from 'vitest';
import { replaceExpense, voidExpense } from '../../src/shop/expenses/expenses.ts';
import { recordExpensePayment, reverseExpensePayment } from '../../src/shop/expenses/payments.ts';
import type { Json } from '../support/client.ts';
import { rowCounts, rowsOf } from '../support/rows.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupplier, movePool, reimportStock, stockOf } from '../support/stock.ts';

let jam: Json;
let farm: Json;

const shop = useShop({
  async prepare({ owner }) {
    farm = await addSupplier(owner, { name: 'Farm' });
    jam = await addStockedProduct(owner, 'Jam', 0, { variants: [{ name: 'Big', price: 9, track_inventory: true }] });
  },
});

const deliver = (packs: number, pack_cost_cents: number, terms = {}, headers = {}) => {
  const body = { packs, pack_cost_cents, payment_mode: 'consignment', supplier_id: farm.id, ...terms };
  return shop.owner.post(`/api/purchasing/products/${jam.id}/receive`, body, headers);
};
const sell = (quantity: number) => movePool(shop.owner, jam.id, -quantity);
const giveBack = (quantity: unknown) =>
  shop.owner.post('/api/purchasing/consignment/return', { product_id: jam.id, quantity });
const settle = (method = 'card') => shop.owner.post(`/api/purchasing/suppliers/${farm.id}/settle`, { method });
const account = async () => (await shop.owner.get(`/api/purchasing/suppliers/${farm.id}/account`).ok()).account;
const listed = async () => (await shop.owner.get('/api/purchasing/supplier-accounts').ok()).accounts;
const paid = () => rowCounts('expenses', 'expense_payments', 'consignment_settlements');

it('owes for sales oldest delivery first, and settles them with the unpaid deliveries', async () => {
  sell(3);
  await deliver(10, 100).ok();
  await deliver(10, 150).ok();
  expect((await settle()).body.code).toBe('nothing_due');
  const { expense } = await deliver(1, 700, { payment_mode: 'later' }).ok();
  recordExpensePayment(expense.id, { amount_minor: 200, method: 'card', actorUserId: shop.owner.id });
  sell(13);
  movePool(shop.owner, jam.id, 1);
  movePool(shop.owner, jam.id, -5, { variantId: jam.variants[0].id });
  expect(await listed()).toMatchObject([
    {
      consignment: [{ name: 'Jam', outstanding: 20, sold_unsettled: 12, amount_due_minor: 1300, on_shelf: 8 }],
      debts: [{ expense_id: expense.id, amount_minor: 700, due_minor: 500 }],
      total_due_minor: 1800,
    },
  ]);

  const before = paid();
  expect((await settle('other')).body.code).toBe('method_invalid');
  expect((await settle('cash')).body.code).toBe('cash_session_required');
  expect(paid()).toEqual(before);

  await openShift(shop.owner);
  const [movements = 0] = rowCounts('cash_drawer_movements');
  expect(await settle('cash').ok()).toEqual({
    supplier_id: farm.id,
    paid_minor: 1800,
    consignment_settled: [{ product_id: jam.id, variant_id: null, quantity: 12, amount_minor: 1300 }],
    debts_paid: [{ expense_id: expense.id, amount_minor: 500 }],
  });
  expect(rowCounts('cash_drawer_movements')).toEqual([movements + 2]);
  expect((await settle()).body.code).toBe('nothing_due');
  sell(2);
  expect((await account()).consignment).toMatchObject([{ outstanding: 8, sold_unsettled: 2, amount_due_minor: 300 }]);
});

it('never makes a sold unit free by a return', async () => {
  await deliver(10, 100).ok();
  sell(4);
  await deliver(10, 150).ok();
  expect((await giveBack(17)).body.code).toBe('return_exceeds_stock');
  expect((await giveBack('10').ok()).line).toMatchObject({ outstanding: 10, sold_unsettled: 4, amount_due_minor: 600 });
  await settle().ok();
  expect(await giveBack(6).ok()).toEqual({ line: null });
  expect(stockOf('products', jam.id)).toBe(0);
  expect((await giveBack(1)).body.code).toBe('consignment_not_found');
});

it('takes another supplier’s goods only once the first has none left, and owes it nothing for earlier sales', async () => {
  const other = { supplier_id: (await addSupplier(shop.owner, { name: 'Other' })).id };
  await deliver(2, 100).ok();
  sell(5);
  expect((await deliver(5, 100, other)).body.code).toBe('consignment_other_supplier');
  expect((await settle().ok()).paid_minor).toBe(200);
  sell(1);
  await deliver(5, 100, other).ok();
  await deliver(5, 100, other).ok();
  expect(await listed()).toMatchObject([{ ...other, consignment: [{ outstanding: 10, sold_unsettled: 0 }] }]);
});

it('owes the same after an export and an import, past a return and a settlement', async () => {
  const expectDue = async (amount: number) => {
    const before = await account();
    await reimportStock(shop.owner);
    expect([before.total_due_minor, await account()]).toEqual([amount, before]);
  };
  await deliver(4, 100).ok();
  await giveBack(4).ok();
  await deliver(6, 100, { payment_mode: 'none' }).ok();
  sell(6);
  await deliver(10, 100).ok();
  sell(2);
  await expectDue(200);
  await settle().ok();
  sell(3);
  await expectDue(300);
});

it.each([
  ['product', () => `/api/products/${jam.id}`],
  ['supplier', () => `/api/suppliers/${farm.id}`],
])('still pays for what was sold before the %s was deleted', async (deleted, path) => {
  await deliver(10, 100).ok();
  sell(4);
  await shop.owner.delete(path()).ok();
  expect(await listed()).toMatchObject([{ consignment_due_minor: 400 }]);
  expect((await giveBack(1)).status).toBe(deleted === 'product' ? 404 : 201);
  expect((await settle().ok()).paid_minor).toBe(400);
  expect(await listed()).toEqual([]);
  expect((await settle()).body.code).toBe(deleted === 'product' ? 'nothing_due' : 'supplier_not_found');
});

it('follows a corrected expense, and drops a voided one', async () => {
  const owe = async () => (await deliver(1, 700, { payment_mode: 'later' }).ok()).expense;
  const [corrected, voided] = [await owe(), await owe()];
  const correction = { reason: 'Mistake', actorUserId: shop.owner.id };
  const { expense } = replaceExpense(corrected.id, { ...corrected, ...correction, amount_minor: 650 }).body;
  voidExpense(voided.id, correction);
  expect((await account()).debts).toMatchObject([{ expense_id: expense.id, due_minor: 650 }]);
});

it('owes again what was paid at once, when that payment is reversed', async () => {
  await openShift(shop.owner);
  const { expense } = await deliver(1, 700, { payment_mode: 'cash' }, { 'Idempotency-Key': 'k' }).ok();
  await deliver(10, 100).ok();
  sell(3);
  await settle().ok();
  expect(await listed()).toMatchObject([{ debts: [], total_due_minor: 0 }]);

  for (const { id, expense_id } of rowsOf('expense_payments')) {
    reverseExpensePayment(expense_id, id, { reason: 'Not taken', actorUserId: shop.owner.id });
  }
  recordExpensePayment(expense.id, { amount_minor: 200, method: 'card', actorUserId: shop.owner.id });
  expect(await listed()).toMatchObject([{ debts: [{ due_minor: 500 }, { due_minor: 300 }], total_due_minor: 800 }]);
  expect((await settle().ok()).paid_minor).toBe(800);
  expect((await settle()).body.code).toBe('nothing_due');
});
