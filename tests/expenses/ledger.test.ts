/*
 * Drives the expense ledger through its HTTP interface: idempotency keys, the life of an expense,
 * listings and totals, and payments with their effect on the cash drawer. Most tests create an
 * expense, pay or reverse against it, and then compare the answer with what the ledger or the open
 * shift reports. Refusals go through one helper that also compares row counts before and after.
 * The last test replaces fixed cases with a generated sequence, checked against a small model of
 * its own.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { initDatabase } from '../../src/db/open.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { expenseRequestHash } from '../../src/shop/expenses/mutations.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addExpense, expectedCash, expenseBody, expenseRowCounts, pay, TODAY, write } from '../support/expenses.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { denyPermission } from '../support/stock.ts';
import { storeDayClose } from '../support/stored-rows.ts';

const shop = useShop();

const read = (path: string) => shop.owner.get(`/api/expenses${path}`);
/**
 * A reversal is itself a payment with an id of its own, so its answer can be passed in here again
 * to try to reverse a reversal.
 */
const reversal = (payment: Json) => `/${payment.expense_id}/payments/${payment.id}/reverse`;

/**
 * Expects a refusal that adds or removes no rows. The answer is matched in part, so an empty
 * object accepts any body, and the status then carries the check. The counts must be taken before
 * the call, and they would not show a row changed in place.
 */
async function expectRefused(path: string, body: object, status: number, answer: object, by = shop.owner) {
  const before = expenseRowCounts();
  expect(await write(by, path, body)).toMatchObject({ status, body: answer });
  expect(expenseRowCounts()).toEqual(before);
}

describe('keys', () => {
  it('hashes the stored canonical text', () => {
    // The keys are in alphabetical order with no spaces between them. The text is spelled out
    // because a change of order or spacing gives another hash, and a repeated request would no
    // longer match the hash stored with its key.
    const text = '{"fields":{"reason":"Payroll payout undone"},"operation":"void_expense","resource_id":"E"}';
    expect(expenseRequestHash('void_expense', 'E', { reason: 'Payroll payout undone' })).toBe(sha256Hex(text));
  });

  it('gives the first answer again, also from the reopened file, to the same user for the same request only', async () => {
    const body = expenseBody(shop.owner, 1000);
    const first = await write(shop.owner, '', body, 'k');
    expect([first.status, first.headers.get('idempotent-replay')]).toEqual([201, null]);
    // Paying in full changes the expense, so the replay below can equal the first body only if the
    // stored answer is returned, not the expense as it is now.
    await pay(shop.owner, first.body.expense, 1000, 'card');
    const before = expenseRowCounts();
    initDatabase();

    // Lower-case "usd" and a blank payee differ as text but come down to the same request, so this
    // is a replay. A different amount under the same key is a conflict.
    const again = await write(shop.owner, '', { ...body, currency_code: 'usd', payee: ' ' }, 'k');
    expect([again.status, again.body, again.headers.get('idempotent-replay')]).toEqual([201, first.body, 'true']);
    expect(await write(shop.owner, '', { ...body, amount_minor: 1 }, 'k')).toMatchObject({
      status: 409,
      body: { code: 'idempotency_conflict' },
    });
    expect(expenseRowCounts()).toEqual(before);

    const manager = await shop.as('manager');
    // The same key is free for another user and creates a second expense. The user id in the body
    // has no say: the record carries the signed-in manager.
    const { expense } = await write(manager, '', { ...body, actorUserId: shop.owner.id }, 'k').ok();
    expect(expense).toMatchObject({ created_by: manager.id, created_by_name: 'manager', paid_minor: 0 });
  });

  it('demands a key before it looks at the body, and binds none to a refused write', async () => {
    // An empty body would be refused too, so an answer about the key shows that the key is checked
    // first.
    expect((await write(shop.owner, '', {}, ' ')).body.code).toBe('idempotency_key_required');
    expect((await write(shop.owner, '', {}, 'a b')).body.code).toBe('invalid_idempotency_key');
    const { category } = await write(shop.owner, '/categories', { name: 'Rent', is_active: false }).ok();
    expect((await write(shop.owner, '', expenseBody(shop.owner, 5), 'k')).body.code).toBe('category_inactive');
    await shop.owner
      .patch(`/api/expenses/categories/${category.id}`, { is_active: true }, { 'Idempotency-Key': 'p' })
      .ok();
    // The same key and body were refused a moment ago for the inactive category. Had that refusal
    // been bound to the key, the expense could not be created now.
    await write(shop.owner, '', expenseBody(shop.owner, 5), 'k').ok();
  });
});

describe('records', () => {
  // Each case changes one field of a valid body. Some sit just past a border: 30 February has the
  // right form but is no date, 501 characters is one too many, and "5" is refused for being a
  // string.
  it.each([
    [{ description: ' ' }, 'description is required'],
    [{ amount_minor: '5' }, 'amount_minor must be a positive integer number of minor units'],
    [{ currency_code: 'EUR' }, 'currency_code must match the store currency (USD)'],
    [{ incurred_on: '2026-02-30' }, 'incurred_on must be a valid YYYY-MM-DD date'],
    [{ incurred_on: '2026-03-11' }, 'incurred_on cannot be in the future'],
    [{ payee: 7 }, 'payee must be a string'],
    [{ notes: 'x'.repeat(501) }, 'notes must be at most 500 characters'],
    [{ replaces_expense_id: 'x' }, 'replaces_expense_id can only be set by the replace operation'],
  ])('refuses case %#: %o', (changes, error) =>
    expectRefused('', expenseBody(shop.owner, 5, 'Rent', changes), 400, { error }),
  );

  it('corrects an expense only by voiding or replacing it, and only while nothing is paid', async () => {
    const first = await addExpense(shop.owner, 1000);
    const payment = await pay(shop.owner, first, 300, 'card');
    await expectRefused(`/${first.id}/void`, { reason: 'x' }, 409, { code: 'expense_has_payments' });
    // The reversal brings the paid amount from 300 back to 0, and only then can the expense be
    // replaced.
    await write(shop.owner, reversal(payment), { reason: 'x' }).ok();
    const { expense: second } = await write(shop.owner, `/${first.id}/replace`, {
      ...expenseBody(shop.owner, 900),
      reason: 'Typo',
    }).ok();
    await expectRefused(`/${first.id}/void`, { reason: 'x' }, 409, { code: 'expense_replaced' });
    await write(shop.owner, `/${second.id}/void`, { reason: 'Twice' }).ok();
    await expectRefused(`/${second.id}/payments`, { amount_minor: 1, method: 'card' }, 409, { code: 'expense_voided' });

    // A replaced expense keeps the reason in void_reason but is listed as replaced, not as voided.
    // The link between the two is held by the newer one.
    expect((await read('?status=replaced').ok()).expenses).toMatchObject([{ id: first.id, void_reason: 'Typo' }]);
    expect((await read('?status=voided').ok()).expenses).toMatchObject([
      { id: second.id, replaces_expense_id: first.id },
    ]);
    // Without a status only active expenses are listed, and both are gone from there by now. The
    // exact comparison also rules out a cursor on an empty page.
    expect(await read('').ok()).toEqual({ expenses: [], limit: 50, maxLimit: 100 });
  });

  it('pages without gaps, and sums by the current category name', async () => {
    const all = [await addExpense(shop.owner, 7, 'gas', { incurred_on: '2024-02-29' })];
    // These three share one date, so only their ids can order them, highest first. With two to a
    // page, the break falls inside that tie, where a cursor made of the date alone would skip or
    // repeat a row.
    for (const amount of [100, 200, 300]) all.push(await addExpense(shop.owner, amount));
    const first = await read('?limit=2').ok();
    const second = await read(`?limit=2&cursor=${first.nextCursor}`).ok();
    // The second page is full, yet nothing follows it. A full page alone must not produce a
    // cursor.
    expect(second).not.toHaveProperty('nextCursor');
    expect([...first.expenses, ...second.expenses].map(({ id }) => id)).toEqual([
      ...all
        .slice(1)
        .map(({ id }) => id)
        .sort()
        .reverse(),
      all[0].id,
    ]);

    await pay(shop.owner, all[3], 50, 'card');
    // Moves the second payment to a later time. The newest comes first, so the first page holds 25
    // and its cursor leads to 50.
    clock.advance({ seconds: 1 });
    await pay(shop.owner, all[3], 25, 'other');
    const { paymentsNextCursor } = await read(`/${all[3].id}?payments_limit=1`).ok();
    expect((await read(`/${all[3].id}?payments_cursor=${paymentsNextCursor}`).ok()).payments).toMatchObject([
      { amount_minor: 50 },
    ]);

    // Spaces and case do not make a name new, so this clashes with "Rent". The category itself may
    // still change its own spelling, as the next call does.
    await expectRefused('/categories', { name: ' RENT ' }, 409, { code: 'category_name_taken' });
    await shop.owner
      .patch(`/api/expenses/categories/${all[1].category_id}`, { name: 'RENT' }, { 'Idempotency-Key': 'p' })
      .ok();
    // The status in the query does not narrow the summary. RENT still has 100 + 200 + 300 = 600
    // incurred, 50 + 25 = 75 paid and 525 due, and the 7 for gas brings the total to 607.
    expect(await read('/summary?status=voided').ok()).toMatchObject({
      groups: [
        { category_name: 'gas' },
        { category_name: 'RENT', expense_count: 3, incurred_minor: 600, net_paid_minor: 75, due_minor: 525 },
      ],
      totals: [{ currency_code: 'USD', incurred_minor: 607 }],
    });
    // The range of one day leaves out the expense of 2024, so 607 becomes 600.
    expect((await read(`/summary?from=${TODAY}&to=${TODAY}`).ok()).totals).toMatchObject([{ incurred_minor: 600 }]);
  });

  // A status must match in case, a parameter given twice is not a single string, and a cursor is
  // checked after decoding: this one holds a date that does not exist.
  it.each([
    ['limit=1.5', 'limit must be a positive integer'],
    ['status=ALL', 'status must be one of: active, voided, replaced, all'],
    ['from=a&from=b', 'from must be a string of at most 256 characters'],
    ['from=2026-03-02&to=2026-03-01', 'from must not be after to'],
    [`cursor=${btoa('2026-02-30|x')}`, 'cursor is invalid'],
  ])('refuses the query %s', async (query, error) => {
    expect(await read(`?${query}`)).toMatchObject({ status: 400, body: { error } });
  });

  it('keeps every total within what a double holds exactly', async () => {
    const huge = await addExpense(shop.owner, Number.MAX_SAFE_INTEGER);
    // The total already stands at the largest integer a double can hold with certainty, so even
    // one unit more is refused.
    await expectRefused('', expenseBody(shop.owner, 1), 422, { code: 'amount_range_exceeded' });
    // A replacement of the same size fits, because the replaced expense drops out of the total in
    // the same step.
    const { expense } = await write(shop.owner, `/${huge.id}/replace`, {
      ...expenseBody(shop.owner, Number.MAX_SAFE_INTEGER),
      reason: 'x',
    }).ok();
    // Writes the largest 64-bit integer straight into the table and makes both expenses active
    // again, a state the interface refuses to create. A single expense then reads as null instead
    // of a rounded amount, and the summary is refused as a whole.
    sql('UPDATE expenses SET amount_minor = 9223372036854775807, voided_at = NULL').run();
    expect((await read(`/${expense.id}`).ok()).expense).toMatchObject({
      amount_minor: null,
      due_minor: null,
      paid_minor: 0,
    });
    expect(await read('/summary')).toMatchObject({
      status: 422,
      body: { error: 'Expense incurred total exceeds the supported amount range' },
    });
  });
});

describe('payments', () => {
  it('refuses what the drawer or the ledger cannot take, and leaves nothing behind', async () => {
    const expense = await addExpense(shop.owner, 1000);
    const path = `/${expense.id}/payments`;
    const cash = { amount_minor: 100, method: 'cash' };
    await expectRefused(path, cash, 409, { code: 'cash_session_required' });
    await openShift(shop.owner, 5000);
    // Nothing is paid yet, so 1001 is one unit more than the 1000 due. The shift had to be opened
    // first, since without one a cash payment is refused for that reason.
    await expectRefused(path, { ...cash, amount_minor: 1001 }, 409, { code: 'expense_overpaid' });
    await expectRefused(path, { ...cash, currency_code: 'eur' }, 400, {
      error: 'currency_code must match the expense currency (USD)',
    });

    const payment = await pay(shop.owner, expense, 100);
    const undone = await write(shop.owner, reversal(payment), { reason: 'x' }).ok();
    await expectRefused(reversal(payment), { reason: 'x' }, 409, { code: 'payment_already_reversed' });
    await expectRefused(reversal(undone.payment), { reason: 'x' }, 409, { code: 'reversal_not_reversible' });
    // From here on the same cash payment is refused for the closed day. Once the store currency
    // changes as well, the answer is currency_mismatch although the day is still closed, so the
    // currency is checked first and these two steps cannot be swapped.
    storeDayClose(shop.owner.id);
    await expectRefused(path, cash, 409, { code: 'day_closed' });
    upsertSettings({ currency: 'EUR' });
    await expectRefused(path, cash, 409, { code: 'currency_mismatch' });
  });

  it('asks for the right to the drawer only where cash is concerned', async () => {
    await openShift(shop.owner);
    const expense = await addExpense(shop.owner, 1000);
    const payment = await pay(shop.owner, expense, 100);
    const manager = await shop.as('manager');
    await denyPermission(shop.owner, manager.id, 'cash.movements.manage');
    // Paying by card works without the drawer permission. Paying in cash, or reversing a cash
    // payment as a wrong method, does not.
    await pay(manager, expense, 100, 'card');
    const denied = { code: 'permission_denied' };
    await expectRefused(`/${expense.id}/payments`, { amount_minor: 1, method: 'cash' }, 403, denied, manager);
    await expectRefused(reversal(payment), { reason: 'x', wrong_method: true }, 403, denied, manager);
    await expectRefused('', expenseBody(shop.owner, 5), 403, denied, await shop.as('cashier'));
  });

  it('leaves a counted drawer alone when the owner corrects a wrong method', async () => {
    await openShift(shop.owner, 5000);
    const expense = await addExpense(shop.owner, 1000);
    const [early, late, real] = [
      await pay(shop.owner, expense, 100),
      await pay(shop.owner, expense, 200),
      await pay(shop.owner, expense, 400),
    ];
    const manager = await shop.as('manager');
    const wrong = { reason: 'By card', wrong_method: true };
    await write(manager, reversal(early), wrong).ok();
    // The drawer held 5000 - 100 - 200 - 400 = 4300, and the corrected payment puts 100 back.
    expect(await expectedCash(shop.owner)).toBe(4400);

    await closeShift(shop.owner);
    await openShift(shop.owner, 1000);
    // This payment belongs to a shift that has since been closed and counted. Only the owner may
    // correct it, and the correction makes no cash movement.
    await expectRefused(reversal(late), wrong, 403, { code: 'owner_required' }, manager);
    expect((await write(shop.owner, reversal(late), wrong).ok()).payment).toMatchObject({
      reason: 'Wrong payment method: By card',
      cash_movement_id: null,
    });
    await write(manager, reversal(real), { reason: 'Returned' }).ok();
    // Money really returned goes into the drawer that is open now: 1000 + 400 = 1400. The 200
    // corrected above is not in it.
    expect(await expectedCash(shop.owner)).toBe(1400);
  });

  it('keeps ledger and drawer in step over any sequence of payments, reversals and shifts', async () => {
    await openShift(shop.owner, 9000);
    const expense = await addExpense(shop.owner, 1000);
    const standing: Json[] = [];
    // The model: what is paid on the expense, and what the drawer should hold. At most 1000 is
    // paid at a time, so the drawer stays at 8000 or more and does not run short.
    let [paid, drawer] = [0, 9000];
    const steps = fc.tuple(
      fc.constantFrom('cash', 'cash', 'card', 'reverse', 'reverse', 'shift'),
      fc.integer({ min: 1, max: 600 }),
    );
    // The fixed seed gives the same 40 steps on each run, so a failure can be repeated.
    for (const [step, amount] of fc.sample(steps, { seed: 11, numRuns: 40 })) {
      if (step === 'shift') {
        await closeShift(shop.owner);
        // The new shift opens with what the last one should have held, so the model's drawer
        // figure carries over unchanged.
        await openShift(shop.owner, drawer);
      } else if (step === 'reverse') {
        // The amount serves as a random index here: 7 with three payments standing gives 7 % 3 =
        // 1, the second. With none standing, nothing is removed and the loop does not run.
        for (const payment of standing.splice(amount % (standing.length || 1), 1)) {
          await write(shop.owner, reversal(payment), { reason: 'x' }).ok();
          paid -= payment.amount_minor;
          if (payment.method === 'cash') drawer += payment.amount_minor;
        }
      } else if (paid + amount > 1000) {
        // With 700 paid, 400 more would make 1100, so the payment must be refused and the model
        // stays as it is.
        await expectRefused(`/${expense.id}/payments`, { amount_minor: amount, method: step }, 409, {});
      } else {
        standing.push(await pay(shop.owner, expense, amount, step));
        paid += amount;
        if (step === 'cash') drawer -= amount;
      }
      expect([(await read(`/${expense.id}`).ok()).expense.paid_minor, await expectedCash(shop.owner)]).toEqual([
        paid,
        drawer,
      ]);
    }
  });
});
