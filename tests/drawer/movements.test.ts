/*
 * Tests cash drawer movements through the HTTP routes: recording, listing and voiding them, and
 * the refusals on the way. Most tests record a movement and then check either the expected cash or
 * the status and display code of a refusal. A movement has a business date and, separately, the
 * shift it was made in, with session 0 when none is open. Voiding keeps the row in the list but
 * takes its amount out of the expected cash.
 */
import { expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import type { ExpensePaymentRow } from '../../src/db/rows/cash.ts';
import { insertRow } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { insertCashDrawerMovement } from '../../src/shop/drawer/movement-store.ts';
import { clock } from '../support/clock.ts';
import { closeDay, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { TODAY } from '../support/stored-rows.ts';

const shop = useShop();
const MOVEMENTS = '/api/cash-closures/movements';

/**
 * The changes are spread last, so they replace any default. An undefined value disappears from the
 * JSON body, which is how a test leaves out the reason.
 */
const record = (movement_type: string, amount_cents: unknown, changes: object = {}) =>
  shop.owner.post(MOVEMENTS, { business_date: TODAY, movement_type, amount_cents, reason: 'Because', ...changes });
const undo = (id: unknown, reason = 'Mistake') => shop.owner.post(`${MOVEMENTS}/${id}/void`, { reason });
const listed = async () => (await shop.owner.get(`${MOVEMENTS}?business_date=${TODAY}`).ok()).movements;
const refusedWith = (status: number, display_code: string) => ({ status, body: { display_code } });

it('moves the expected cash of the open shift, and a void takes the movement back', async () => {
  const shift = await openShift(shop.owner, 2000);
  const expected = async () => (await shop.owner.get('/api/cash-sessions/current').ok()).expected_cash_cents;
  await record('pay_in', 500).ok();
  // Dated the day before but made during the shift: it lowers the shift's expected cash and is
  // missing from today's list below.
  await record('safe_drop', 100, { business_date: '2026-03-09' }).ok();
  const payOut = await record('pay_out', 300, { reason: '  Milk ' });
  expect(payOut).toMatchObject({
    status: 201,
    body: { movement: { reason: 'Milk', cash_session_id: shift.id, created_by_name: 'Olive Owner' } },
  });
  // 2000 + 500 - 100 - 300 = 2100. Voiding the pay-out brings back its 300.
  expect(await expected()).toBe(2100);

  const { id } = payOut.body.movement;
  expect((await (await shop.as('cashier')).post(`${MOVEMENTS}/${id}/void`, { reason: 'x' })).status).toBe(403);
  await undo(id).ok();
  expect(await expected()).toBe(2400);
  expect(await undo(id)).toMatchObject(refusedWith(409, 'movement_already_voided'));
  // Newest first, with the voided movement still listed and the float that opening the shift
  // recorded.
  expect(await listed()).toMatchObject([
    { id, voided_by_name: 'Olive Owner', void_reason: 'Mistake', voided_at: now() },
    { movement_type: 'pay_in', voided_by_name: null },
    { movement_type: 'opening_float', reason: 'Shift opening float' },
  ]);
});

it.each([
  [{ business_date: '10.3.2026' }, 'business_date must use YYYY-MM-DD format', 'business_date_invalid'],
  [{ business_date: '2026-02-30' }, 'business_date is not a real calendar date', 'business_date_invalid'],
  [{ business_date: '2026-03-11' }, 'business_date cannot be in the future', 'future_business_date'],
  [{ movement_type: 'tip' }, 'movement_type is invalid', 'movement_type_invalid'],
  [{ amount_cents: '5' }, 'amount_cents must be an integer', 'amount_invalid'],
  [{ amount_cents: 0 }, 'amount_cents must be >= 1', 'amount_invalid'],
  [{ amount_cents: 2 ** 53 }, 'amount_cents is out of range', 'amount_invalid'],
  [{ reason: '  ' }, 'reason is required', 'reason_required'],
  [{ reason: 7 }, 'reason must be a string', 'reason_invalid'],
  [{ reason: 'x'.repeat(501) }, 'reason is too long', 'reason_too_long'],
])('refuses bad input: %#', async (changes, error, display_code) => {
  // Late in the evening, when it is already tomorrow in UTC.
  clock.advance({ hours: 15 });
  // The date 2026-03-11 must be refused by the shop's own calendar, although UTC has already
  // reached it. The amount 2 ** 53 is one above the largest integer a JavaScript number holds
  // exactly.
  expect(await record('pay_in', 5, changes)).toMatchObject({ status: 400, body: { error, display_code } });
  expect(await listed()).toEqual([]);
});

it('keeps one opening float a day, and none beside the float of a running shift', async () => {
  // Zero is accepted for an opening float, while a pay-in needs at least 1, and the reason may be
  // missing.
  const { movement } = await record('opening_float', 0, { reason: undefined }).ok();
  expect(movement).toMatchObject({ reason: null, cash_session_id: 0 });
  expect(await record('opening_float', 100)).toMatchObject(refusedWith(409, 'opening_float_exists'));
  // A voided float no longer occupies the day, so another can be recorded.
  await undo(movement.id).ok();
  await record('opening_float', 100).ok();

  await openShift(shop.owner, 2000);
  // The day has a float of 100 as well, but the answer names the shift's float of 2000. The shift
  // blocks its own day only, as the entry for the 9th shows.
  expect((await record('opening_float', 1)).body).toEqual({
    error: 'The open shift already has an opening float',
    code: 'shift_float_exists',
    opening_float_cents: 2000,
  });
  expect((await record('opening_float', 1, { business_date: '2026-03-09' })).status).toBe(201);
});

it('asks before more is taken out than the drawer should hold', async () => {
  await record('pay_in', 500).ok();
  // The text 'true' is no confirmation; it has to be the boolean. The refusal reports the 500 that
  // the drawer should hold.
  expect(await record('pay_out', 501, { confirm_exceeds_expected: 'true' })).toMatchObject({
    status: 409,
    body: { code: 'exceeds_expected_cash', expected_cash_cents: 500 },
  });
  // Taking out exactly the expected amount needs no confirmation. That leaves zero, so even 1 more
  // has to be confirmed.
  await record('safe_drop', 500).ok();
  await record('pay_out', 1, { confirm_exceeds_expected: true }).ok();
});

it('needs a shift where the store demands one', async () => {
  await shop.set({ require_open_shift: true });
  expect(await record('opening_float', 5)).toMatchObject(refusedWith(409, 'cash_session_required'));
});

it('neither adds to a closed day nor voids on it', async () => {
  const { movement } = await record('pay_in', 5).ok();
  await closeDay(shop.owner);
  const reply = await record('pay_in', 5);
  expect(reply).toMatchObject(refusedWith(409, 'day_already_closed'));
  expect(reply.body).not.toHaveProperty('code');
  expect(await undo(movement.id)).toMatchObject(refusedWith(409, 'day_already_closed'));

  const input = { businessDate: TODAY, amountCents: 5, reason: null, createdBy: shop.owner.id, cashSessionId: 0 };
  // The store refuses a closed day by itself, for callers that do not come through the route. Its
  // error carries the code day_closed, which the route's reply leaves out.
  expect(() => insertCashDrawerMovement({ ...input, movementType: 'pay_in' })).toThrow(
    expect.objectContaining({ status: 409, fields: { code: 'day_closed' } }),
  );
});

it('voids only a movement that exists and that no expense payment owns', async () => {
  expect(await undo('abc')).toMatchObject(refusedWith(400, 'movement_id_invalid'));
  // The reason is checked before the movement is looked up, so an unknown id with an empty reason
  // gives 400 and not 404.
  expect(await undo(99, '')).toMatchObject(refusedWith(400, 'reason_required'));
  expect(await undo(99)).toMatchObject(refusedWith(404, 'movement_unavailable'));

  const { movement } = await record('pay_in', 5).ok();
  // The payment below refers to an expense that does not exist, which enforced foreign keys would
  // reject.
  getDatabase().pragma('foreign_keys = OFF');
  insertRow<ExpensePaymentRow>('expense_payments', {
    id: 'payment',
    expense_id: 'expense',
    amount_minor: 5,
    method: 'cash',
    business_date: TODAY,
    cash_movement_id: movement.id,
    created_by: shop.owner.id,
    created_at: now(),
  });
  // The link from the payment's cash_movement_id is enough to block the void, since undoing the
  // cash alone would leave the expense marked as paid.
  expect((await undo(movement.id)).body).toEqual({
    error: 'This movement belongs to an expense payment; reverse the payment from the expense ledger instead',
  });
});
