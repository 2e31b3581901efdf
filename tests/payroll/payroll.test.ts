/*
 * Tests pay from the rounding formulas up to the payroll endpoints and the reports that repeat
 * their totals. Staff get rates, shifts and sales go through the API, and a controlled clock
 * supplies the minutes, so each total can be worked out by hand. Order matters: a rate saved
 * before or after a shift opens, or a step taken before or after the clock moves, changes the
 * expected pay. The table at the end covers requests that are refused, along with one accepted
 * range.
 */
import { describe, expect, it } from 'vitest';
import { hourlyPayCents, salesPayCents, scaled } from '../../src/shop/payroll/formulas.ts';
import { isSalaryCategory } from '../../src/shop/payroll/salary.ts';
import { refund } from '../closing/worked-day.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { expectedCash, expenseBody, expenseRowCounts, TODAY } from '../support/expenses.ts';
import { addProduct } from '../support/menu.ts';
import { line, placeOrder, sell } from '../support/sale.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { type Staff, useShop } from '../support/shop.ts';

const shop = useShop();

const report = (query = '') => shop.owner.get(`/api/payroll${query}`).ok();
const setRates = (staff: Staff, hourly_rate_cents: number, sales_bps = 0, shift_rate_cents?: number) =>
  shop.owner.put(`/api/payroll/rates/${staff.id}`, { hourly_rate_cents, sales_bps, shift_rate_cents }).ok();
/**
 * Throws if the person is not among the employees of the report, as with someone who has no rate
 * yet.
 */
const linesOf = async (staff: Staff) =>
  (await report()).employees.find(({ user_id }: Json) => user_id === staff.id).shifts;

it('rounds halves upward, exactly', () => {
  // One cent an hour for 30 minutes is 0.5 and rounds to 1, while 29 minutes round to 0. 200 basis
  // points of 12_345 are 246.9, so 247; negative sales pay 0 and take nothing away.
  expect([hourlyPayCents(1, 30), hourlyPayCents(1, 29), salesPayCents(12_345, 200), salesPayCents(-500, 200)]).toEqual([
    1, 0, 247, 0,
  ]);
  // Halves go up even below zero: -2.5 becomes -2, but -2.67 becomes -3. The last product is far
  // above the largest safe integer, so plain number arithmetic could lose its final digits.
  expect([scaled(-5, 1, 2), scaled(-8, 1, 3), scaled(2 ** 53 - 1, 9999, 9999)]).toEqual([-2, -3, 2 ** 53 - 1]);
});

it('knows a salary category by its name', () => {
  const salaries = ['Salaries', 'Зарплата поваров', ' ЗП ', 'Staff wages'];
  // Near misses: 'sewage' and 'Lieferwagen' contain 'wage', and a tax on pay is not pay.
  const others = ['Water and sewage', 'Lieferwagen', 'Payroll tax', 'Налог на зарплату', 'ЗПР', 'Rent'];
  expect([...salaries, ...others].filter(isSalaryCategory)).toEqual(salaries);
});

describe('pay', () => {
  it('shares a shift between its opener and a seller, and pays the day rate once', async () => {
    const [opener, seller] = [await shop.as('manager'), await shop.as('cashier')];
    await setRates(opener, 1000, 1000, 2000);
    await setRates(seller, 600, 500, 1500);
    // The higher threshold has the smaller bonus and comes first, so the test can tell the order
    // of the list from the thresholds and the bonuses. The next tier is the one with the lowest
    // threshold.
    const tiers = [
      { min_avg_cents: 4000, bonus_cents: 300 },
      { min_avg_cents: 3000, bonus_cents: 700 },
    ];
    await shop.owner.put('/api/payroll/bonus-rule', { min_bills: 2, tiers }).ok();
    const shift = await openShift(opener);
    expect((await opener.get('/api/payroll/my-shift').ok()).my_shift).toMatchObject({
      bills_needed: 2,
      next_tier: tiers[1],
    });

    clock.advance({ hours: 1 });
    const cake = await addProduct(shop.owner, { price: 20 });
    // The seller never checks in; this sale puts them on the shift, so their time starts an hour
    // after it opened.
    await sell(seller, [line(cake, 2)]);
    await refund(shop, (await sell(opener, [line(cake, 3)])).bill, { amount: 10 });
    // Replaces the 180 minutes worked by 90 paid ones; the actual minutes stay visible and the
    // note is trimmed.
    await shop.owner.put(`/api/payroll/shifts/${shift.id}/adjustment`, { paid_minutes: 90, note: ' Late ' }).ok();
    clock.advance({ hours: 2 });
    // Saved while the shift is running, so it must not touch that shift, which keeps the 10.00 an
    // hour, the 10 % and the day rate of 20.00.
    await setRates(opener, 6000);

    // 90.00 net of 100.00 gross: the opener's 60.00 count as 54.00, the seller's 40.00 as 36.00.
    const [opened] = await linesOf(opener);
    // Day rate, 1.5 hours at 10.00, 10 % of 54.00 and the bonus. The average check of 90.00 / 2 =
    // 45.00 reaches both tiers, and the larger bonus of 7.00 is paid, neither the 3.00 nor the
    // sum.
    expect(opened).toMatchObject({
      actual_minutes: 180,
      adjustment_note: 'Late',
      sales_cents: 5400,
      avg_check_cents: 4500,
      total_cents: 2000 + 1500 + 540 + 700,
    });
    const [joined] = await linesOf(seller);
    // Day rate, two hours at 6.00 and 5 % of 36.00; the bonus goes to the opener alone.
    expect(joined).toMatchObject({ paid_minutes: 120, sales_cents: 3600, total_cents: 1500 + 1200 + 180 });
    expect((await opener.get('/api/payroll/my-shift').ok()).my_shift.shift).toEqual(opened);
    expect(await seller.get('/api/payroll/my-shift').ok()).toMatchObject({
      attendance: 'in',
      my_shift: { joined: true, shift: joined },
    });
    expect((await seller.get('/api/payroll')).status).toBe(403);

    const { closure_id } = await closeShift(opener);
    const z = await opener.post(`/api/cash-closures/${closure_id}/print`, { registerPrinter: {} }).ok();
    expect(z.lines.join()).toContain('47.40');
    const view = (path: string) => shop.owner.get(`/api/reports/${path}`).ok();
    expect((await view('x-report')).xReport.dayProfit.payroll_cents).toBe(4740 + 2880);
    expect((await view('money-day')).payroll).toMatchObject([{ total_cents: 4740 }, { total_cents: 2880 }]);
    expect(await view(`money-period?from=${TODAY}&to=${TODAY}`)).toMatchObject({
      totals: { payroll_cents: 4740 + 2880 },
      payroll: [{ earned_cents: 4740 }, { earned_cents: 2880 }],
    });

    await openShift(seller);
    clock.advance({ hours: 1 });
    // Second shift on the same day: the day rate was already paid with the first, so just one hour
    // at 6.00 is added.
    expect(await linesOf(seller)).toMatchObject([
      { total_cents: 2880, is_open: false },
      { shift_pay_cents: 0, total_cents: 600 },
    ]);
    expect((await report()).totals).toEqual({ shift_count: 3, paid_minutes: 270, total_cents: 4740 + 2880 + 600 });

    // Without the first attendance the day rate moves to the seller's remaining shift, and the
    // whole 90.00 of sales falls to the opener.
    await shop.owner.delete(`/api/payroll/attendance/${joined.attendance_id}`).ok();
    expect(await linesOf(seller)).toMatchObject([{ shift_pay_cents: 1500 }]);
    expect(await linesOf(opener)).toMatchObject([{ sales_cents: 9000 }]);
  });

  it('pays work from before the first rate by what is saved until the next shift', async () => {
    const cashier = await shop.as('cashier');
    await openShift(cashier);
    clock.advance({ hours: 1 });
    await closeShift(shop.owner);
    expect(await report()).toMatchObject({ employees: [], unrated: [{ name: 'cashier', shift_count: 1 }] });
    // Both rates are saved after the closed shift and before the next one; the later, 200, is what
    // the earlier hour is paid by.
    for (const rate of [100, 200]) {
      clock.advance({ minutes: 1 });
      await setRates(cashier, rate);
    }
    clock.advance({ minutes: 1 });
    await openShift(cashier);
    clock.advance({ minutes: 1 });
    // Comes after the second shift has opened, so both lines stay at 200.
    await setRates(cashier, 300);
    expect(await linesOf(cashier)).toMatchObject([{ hourly_pay_cents: 200 }, { hourly_rate_cents: 200 }]);
  });

  it('caps a forgotten shift at 16 hours and points to it', async () => {
    // 60 cents an hour is one cent a minute, so the pay below reads as minutes.
    await setRates(shop.owner, 60);
    await openShift(shop.owner);
    // Exactly 16 hours is not yet stale. Four hours later the line shows 1200 minutes but pays
    // 960.
    clock.advance({ minutes: 960 });
    expect((await report()).stale_open_shift).toBeNull();
    clock.advance({ hours: 4 });
    expect(await report(`?start_date=${TODAY}`)).toMatchObject({
      employees: [{ shifts: [{ actual_minutes: 1200, long_shift: true, total_cents: 960 }] }],
      stale_open_shift: { business_date: TODAY },
    });
  });

  it('does not pay a break, nor end it with a sale', async () => {
    const cashier = await shop.as('cashier');
    const attend = async (by: Staff, action: string) => (await by.post(`/api/payroll/attendance/check-${action}`)).body;
    await setRates(cashier, 60);
    expect((await attend(cashier, 'in')).code).toBe('NO_OPEN_SHIFT');
    const shift = await openShift(shop.owner);
    expect((await attend(shop.owner, 'in')).code).toBe('SHIFT_OPENER');
    // Paid time is 60 + 20 + 25 = 105 minutes. The second 'in' in a row neither fails nor restarts
    // the count, and the breaks of 30 and 10 are left out.
    for (const [action, minutes] of [
      ['in', 60],
      ['out', 30],
      ['in', 20],
      ['in', 25],
      ['out', 10],
    ] as const) {
      expect(await attend(cashier, action)).toEqual({ attendance: action });
      clock.advance({ minutes });
    }
    // Placed during the break. The check-out that follows is refused, which shows that the order
    // did not bring the cashier back.
    await placeOrder(cashier, [line(await addProduct(shop.owner))]);
    expect((await attend(cashier, 'out')).code).toBe('NOT_CHECKED_IN');
    expect(await linesOf(cashier)).toMatchObject([{ actual_minutes: 105 }]);

    const add = (staff: Staff) =>
      shop.owner.post('/api/payroll/attendance', { session_id: shift.id, user_id: staff.id });
    expect((await add(cashier)).body.code).toBe('ALREADY_ON_SHIFT');
    const chef = await shop.as('chef');
    // Someone added by hand counts from the opening of the shift: 60 + 30 + 20 + 25 + 10 = 145
    // minutes.
    await add(chef).ok();
    await setRates(chef, 60);
    expect(await linesOf(chef)).toMatchObject([{ opened_at: shift.opened_at, total_cents: 145 }]);
  });
});

describe('payouts', () => {
  const payout = (changes: object) =>
    shop.owner.post('/api/payroll/payouts', {
      user_id: shop.owner.id,
      start_date: '2026-03-01',
      end_date: TODAY,
      amount_cents: 1500,
      ...changes,
    });

  it('takes pay from the drawer, and returns it to the shift that is open then', async () => {
    expenseBody(shop.owner, 1, 'Sewage');
    const empty = expenseRowCounts();
    // Cash cannot leave a drawer that is not open, and the refusal must leave no expense rows
    // behind.
    expect(await payout({ from_drawer: true })).toMatchObject({ status: 409, body: { code: 'cash_session_required' } });
    expect(expenseRowCounts()).toEqual(empty);

    await openShift(shop.owner, 5000);
    const { id, expense_id } = await payout({ from_drawer: true }).ok();
    const expense = async () => (await shop.owner.get(`/api/expenses/${expense_id}`).ok()).expense;
    expect(await expense()).toMatchObject({
      description: 'Salary: Olive Owner, 2026-03-01 – 2026-03-10',
      notes: `payroll_payout:${id}`,
      due_minor: 0,
    });
    expect(await expectedCash(shop.owner)).toBe(3500);

    await closeShift(shop.owner);
    const paid = expenseRowCounts();
    // Undoing needs an open shift to take the cash back; without one nothing is changed.
    expect((await shop.owner.delete(`/api/payroll/payouts/${id}`)).status).toBe(409);
    expect(expenseRowCounts()).toEqual(paid);
    await openShift(shop.owner, 100);
    // The 15.00 goes into the new shift, 1.00 + 15.00 = 16.00, not into the closed one it came
    // from. Undoing it a second time finds nothing.
    await shop.owner.delete(`/api/payroll/payouts/${id}`).ok();
    expect(await expense()).toMatchObject({ status: 'voided', void_reason: 'Payroll payout undone' });
    expect(await expectedCash(shop.owner)).toBe(1600);
    expect((await shop.owner.delete(`/api/payroll/payouts/${id}`)).status).toBe(404);
  });

  it('lists a payout only in a range that holds its whole period', async () => {
    await setRates(shop.owner, 60);
    // The string 'true' does not count as true: no shift is open, yet the payout is accepted, and
    // no expense id comes back. A blank note is stored as null.
    expect(await payout({ from_drawer: 'true', note: ' ' }).ok()).toEqual({ id: 1 });
    expect(await report('?start_date=2026-03-01')).toMatchObject({
      payouts: [{ note: null }],
      employees: [{ paid_cents: 1500 }],
    });
    expect(await report('?start_date=2026-03-02')).toMatchObject({ payouts: [], employees: [{ paid_cents: 0 }] });
  });
});

const tier = { min_avg_cents: 1, bonus_cents: 0 };
const period = { user_id: 'x', start_date: TODAY, end_date: TODAY };

// The limit counts from the first date to the last: 3 April 2024 is 93 days after 1 January and
// passes, 4 April is 94. Bad values for the unknown 'x' get the message about the value, so the
// checks come before the lookup. For an adjustment, a missing `paid_minutes` is refused while null
// passes on to the lookup.
it.each([
  ['GET', '?start_date=', undefined, 'start_date and end_date must be YYYY-MM-DD'],
  ['GET', '?start_date=2024-01-01&end_date=2024-04-04', undefined, 'Range must not exceed 93 days'],
  ['GET', '?start_date=2024-01-01&end_date=2024-04-03', undefined, undefined],
  ['PUT', '/rates/x', { shift_rate_cents: null }, 'shift_rate_cents must be a whole number >= 0'],
  ['PUT', '/rates/x', { hourly_rate_cents: 0, sales_bps: 10_001 }, 'sales_bps must be a whole number from 0 to 10000'],
  ['PUT', '/rates/x', { hourly_rate_cents: 0, sales_bps: 0 }, 'Staff member not found'],
  ['PUT', '/bonus-rule', { min_bills: 0, tiers: [null] }, 'Each tier needs min_avg_cents above 0'],
  ['PUT', '/bonus-rule', { min_bills: 0, tiers: [tier, tier] }, 'Tier thresholds must differ'],
  ['PUT', '/shifts/1/adjustment', {}, 'paid_minutes must be null or 0..1440'],
  ['PUT', '/shifts/1/adjustment', { paid_minutes: null }, 'Shift not found'],
  ['POST', '/payouts', { ...period, amount_cents: 0 }, 'amount_cents must be a whole number above 0'],
  ['DELETE', '/attendance/x', undefined, 'Invalid id'],
])('%s %s with %o answers %s', async (method, path, body, error) => {
  expect((await shop.owner.call(method, `/api/payroll${path}`, body)).body.error).toBe(error);
});
