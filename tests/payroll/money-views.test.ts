/*
 * Checks the day view and the period view of the money reports against figures worked out by hand.
 * The tests write sales, refunds and odd rows straight into the tables, take shifts, expenses and
 * payouts through the support helpers or the API, and then read the reports. Stored sales are in
 * currency units and reports in cents, so a total of 110 comes back as 11_000. A shift is opened
 * before sales are stored, because their payments and refunds carry the id of the open shift.
 */
import { expect, it } from 'vitest';
import { insertRow, sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import type { Client } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addExpense, expenseBody, pay, TODAY, write } from '../support/expenses.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { denyPermission } from '../support/stock.ts';
import { storeDayClose } from '../support/stored-rows.ts';
import { storeRefund, storeSale } from './takings.ts';

const shop = useShop();

const day = (by: Client = shop.owner) => report(by, 'money-day');
const period = (from = TODAY, to = TODAY) => report(shop.owner, `money-period?from=${from}&to=${to}`);

/** Opens a shift that pays its opener 30.00. */
async function openPaidShift() {
  await shop.owner
    .put(`/api/payroll/rates/${shop.owner.id}`, { shift_rate_cents: 3000, hourly_rate_cents: 0, sales_bps: 0 })
    .ok();
  return openShift(shop.owner, 500);
}

/**
 * Builds an order line for a product of its own. `cost` is for the whole line, not per unit, and
 * null marks it as unknown; `changes` is spread last and can override any of it.
 */
async function sold(name: string, subtotal: number, cost: number | null, changes: object = {}) {
  const { id } = await addProduct(shop.owner, { name });
  return {
    product_id: id,
    product_name: name,
    subtotal,
    ingredient_cost: cost,
    ingredient_cost_known: cost === null ? 0 : 1,
    ...changes,
  };
}

it('works out the same day in both views', async () => {
  await openPaidShift();
  // The subtotal of 110.00 includes 10.00 of tax, so the product's revenue is 100.00 and, with a
  // cost of 25.00, its profit 75.00.
  const latte = await sold('Latte', 110, 25, { quantity: 2, tax_type: 'inclusive', tax_amount: 10 });
  // 22.00 is a fifth of 110.00, so 2.00 of the 10.00 tax goes back and 8.00 stays in `tax_cents`.
  // The voided line must not show up among the products.
  storeRefund(
    shop.owner,
    storeSale(shop.owner, 110, [latte, await sold('Gone', 9, 1, { status: 'voided' })], { tax_amount: 10 }).billId,
    2200,
  );
  // The wallet keeps 15.00 - 5.00 = 10.00, which is the `bonus_cents` that profit is reduced by.
  // The unknown cost makes `cost_status` partial.
  storeRefund(
    shop.owner,
    storeSale(shop.owner, 15, [await sold('Scone', 15, null)], { method: 'wallet' }).billId,
    500,
    'wallet',
  );
  const check = storeSale(shop.owner, 4, [await sold('Tart', 12, 15, { quantity: 3 }), await sold('Other', 50, 1)], {
    split_group_id: 'g',
    method: 'Cash',
  });
  // Ties the bill to one of the three tarts, so it counts 4.00 of revenue and 5.00 of cost.
  // 'Other' is in the same order but not on this bill, and so stays out of the products.
  insertRow('bill_items', { bill_id: check.billId, order_item_id: check.lineIds[0], quantity: 1 });
  // Only 4.00 of the 10.00 is paid: profit still bears the full 10.00, the drawer loses 4.00, and
  // 6.00 remains as supplier debt.
  await pay(shop.owner, await addExpense(shop.owner, 1000), 400);
  clock.advance({ minutes: 45 });
  await shop.owner
    .post('/api/payroll/payouts', {
      user_id: shop.owner.id,
      start_date: TODAY,
      end_date: TODAY,
      amount_cents: 2000,
      from_drawer: true,
    })
    .ok();

  // 129.00 taken, 27.00 refunded; a fifth of the latte's tax went back; a third of the tart was sold.
  const costs = {
    tax_cents: 800,
    bonus_cents: 1000,
    ingredient_cost_cents: 3000,
    expenses_cents: 1000,
    payroll_cents: 3000,
    net_profit_cents: 1400,
  };
  // Net profit is 10_200 - 800 - 1000 - 3000 - 1000 - 3000 = 1400. The payout of 20.00 leaves the
  // drawer and appears among the expenses, but does not lower profit again, because the 30.00
  // earned is already in `payroll_cents`.
  expect(await day()).toMatchObject({
    takings: { net_cents: 10_200, refunded_cents: 2700, bill_count: 3 },
    drawer: {
      shifts: [{ cash_sales_cents: 11_000, pay_out_cents: 2400, counted_cents: null }],
      movements: [{ amount_cents: 400 }, { amount_cents: 2000 }],
    },
    expenses: [{ kind: 'other', paid_cents: 400, methods: ['cash'] }, { kind: 'salary_payout' }],
    payroll: [{ hours: 0.75, total_cents: 3000, paid_today_cents: 2000 }],
    supplier_debt: { total_cents: 600 },
    profit: { ...costs, cost_status: 'partial' },
    checks: [
      { kind: 'unknown_cost', count: 1, names: ['Scone'] },
      { kind: 'cost_over_price', names: ['Tart'] },
    ],
  });
  const manager = await shop.as('manager');
  await denyPermission(shop.owner, manager.id, 'expenses.view');
  // `toMatchObject` compares arrays by length too, so these empty lists prove that nothing is
  // shown without the permission.
  expect(await day(manager)).toMatchObject({
    expenses: [],
    payroll: [],
    supplier_debt: { total_cents: 0 },
    profit: null,
    checks: [],
  });
  expect(await period()).toMatchObject({
    totals: { takings_cents: 10_200, ...costs },
    payroll: [{ shift_count: 1, earned_cents: 3000, paid_cents: 2000 }],
    products: [
      { name: 'Latte', quantity: 2, revenue_cents: 10_000, profit_cents: 7500, cost_percent: 25, sales_class: 'hit' },
      { name: 'Tart', quantity: 1, revenue_cents: 400, profit_cents: -100, sales_class: 'slow' },
      { name: 'Scone', profit_cents: null, unknown_cost_quantity: 1, sales_class: 'steady' },
    ],
  });
  // A range of seven days is compared with the seven days before it, 4 to 10 March, which end on
  // TODAY and so hold the whole day above.
  expect((await period('2026-03-11', '2026-03-17')).previous).toMatchObject({
    from: '2026-03-04',
    to: TODAY,
    totals: costs,
  });
});

it('sets typed salary aside up to the pay of the shifts, unless someone without a rate worked', async () => {
  await openPaidShift();
  await addExpense(shop.owner, 5000, 'Wages');
  await addExpense(shop.owner, 700, 'Water and sewage');
  // The shift earned 30.00, so 30.00 of the typed 50.00 is taken as the same pay and 20.00 stays
  // an expense. Counting both in full would charge that pay twice.
  expect((await day()).profit).toMatchObject({
    salary_expenses_cents: 3000,
    expense_categories: [{ name: 'Wages', cents: 2000 }, { cents: 700 }],
  });
  // The cashier has no rate, so the pay of the day is not fully known; the typed wages then stay
  // whole, 50.00 + 7.00.
  await (await shop.as('cashier')).post('/api/payroll/attendance/check-in').ok();
  expect((await day()).profit).toMatchObject({ salary_expenses_cents: 0, expenses_cents: 5700 });
});

it('does not take stock off profit twice, even when its expense was replaced', async () => {
  const settled = await addExpense(shop.owner, 900, 'Consignment');
  const product = await addProduct(shop.owner);
  insertRow('consignment_settlements', {
    id: 's',
    kind: 'settlement',
    product_id: product.id,
    quantity: 1,
    expense_id: settled.id,
    created_by: shop.owner.id,
    created_at: now(),
  });
  // The settlement row still holds the id of the first expense, so the report has to recognise the
  // replacement as stock as well.
  await write(shop.owner, `/${settled.id}/replace`, { ...expenseBody(shop.owner, 950), reason: 'Typo' }).ok();
  expect(await day()).toMatchObject({
    expenses: [{ kind: 'stock', amount_cents: 950 }],
    profit: { expenses_cents: 0 },
  });
});

it('moves the day with a late expense, and neither the period nor the Z of a closed day', async () => {
  await addExpense(shop.owner, 1000);
  await closeDay(shop.owner);
  // Added after the close: the live day falls to -10.00 - 2.50 = -12.50, while the period and the
  // Z keep the -10.00 stored at closing.
  await addExpense(shop.owner, 250);
  expect((await day()).profit.net_profit_cents).toBe(-1250);
  expect(await period()).toMatchObject({ closed_day_count: 1, days: [{ closed: true, net_profit_cents: -1000 }] });
  expect((await report(shop.owner, 'z-report')).zReport.day_profit.net_profit_cents).toBe(-1000);
});

it('completes a close stored without pay, and recomputes what cannot be read', async () => {
  await openPaidShift();
  storeSale(shop.owner, 10);
  await addExpense(shop.owner, 5000, 'Wages');
  const expense_categories = [{ name: 'Wages', cents: 5000, count: 1 }];
  // JSON.stringify drops keys that are undefined, so the stored close lacks the pay fields
  // altogether. Its -40.00 is 10.00 of sales less 50.00 of expenses.
  const old = {
    ...(await day()).profit,
    payroll_cents: undefined,
    salary_expenses_cents: undefined,
    expenses_cents: 5000,
    expense_categories,
    net_profit_cents: -4000,
  };
  storeDayClose(shop.owner.id, TODAY, { day_profit_json: JSON.stringify(old), payment_methods_json: '{' });
  // An even sparser close, without categories: its 0.80 must come back as one unnamed category
  // that keeps the count of 2.
  const older = { ...old, expenses_cents: 80, expense_count: 2, expense_categories: undefined, net_profit_cents: -80 };
  storeDayClose(shop.owner.id, '2026-03-09', { day_profit_json: JSON.stringify(older) });
  // Valid JSON, but not an object of figures; the day is worked out again and, having no sales or
  // expenses, adds nothing.
  storeDayClose(shop.owner.id, '2026-03-08', { day_profit_json: '[]' });
  // Pay of 30.00 is filled in and taken out of the typed wages, which leaves 20.00 + 0.80 of
  // expenses. The day's net stays at 10.00 - 30.00 - 20.00 = -40.00, and the older day adds -0.80.
  // The cash line is rebuilt from the sale, since '{' cannot be parsed.
  expect(await period('2026-03-08')).toMatchObject({
    totals: { payroll_cents: 3000, expenses_cents: 2080, net_profit_cents: -4080 },
    expense_categories: [
      { name: 'Wages', cents: 2000 },
      { name: '', cents: 80, count: 2 },
    ],
    methods: [{ method: 'cash', count: 1, total_cents: 1000 }],
  });
});

it('points at counts, orders and stock that do not reconcile', async () => {
  const coffee = await addProduct(shop.owner, { price: 4, cost_price: 1 });
  // Each drawer should hold 5.00 + 4.00 = 9.00. A count of 500 equals the float alone and gets its
  // own kind instead of a shortage, 850 is 0.50 short, 900 agrees and raises nothing, and 920 is
  // 0.20 over.
  for (const counted of [500, 850, 900, 920]) {
    await openShift(shop.owner, 500);
    await sell(shop.owner, [line(coffee)]);
    await closeShift(shop.owner, counted);
  }
  insertRow('orders', { order_number: 'A', status: 'served', total: 12.5, created_at: now() });
  const { id } = await addProduct(shop.owner, { name: 'Beans' });
  sql('UPDATE products SET track_inventory = 1, stock_quantity = -1 WHERE id = ?').run(id);
  expect((await day()).checks).toMatchObject([
    { kind: 'float_only_count', amount_cents: 400 },
    { kind: 'cash_short', amount_cents: 50 },
    { kind: 'cash_over', amount_cents: 20 },
    { kind: 'unpaid_orders', count: 1, amount_cents: 1250 },
    { kind: 'negative_stock', names: ['Beans'] },
  ]);
});
