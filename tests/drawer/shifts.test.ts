/*
 * Drives the cash drawer rules for shifts, mostly through the shop's HTTP routes and sometimes by
 * calling the source functions that the routes share the database with. Tests move a simulated
 * clock to make a day pass or a shift go stale, then read the answer back from a route or straight
 * from a table. Rows stored directly stand beside shifts opened by request, so that states such as
 * a closed day with a shift still open can be set up. The cases cover opening a shift, replacing a
 * forgotten one, the gate for cash payments, and the business day to which a shift belongs.
 */
import { describe, expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { sessionBusinessDate } from '../../src/shop/drawer/business-days.ts';
import { openSessionBlockingDayClose } from '../../src/shop/drawer/close-guards.ts';
import { isCashTender, requireOpenSessionForCashTender } from '../../src/shop/drawer/gate.ts';
import { clock } from '../support/clock.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { storeBill, storeDayClose, storeMethod, storeRefund, TODAY } from '../support/stored-rows.ts';

const shop = useShop();
/**
 * Awaited as it is, the request yields the status and body, so that a refusal can be compared;
 * with ok() it yields the body alone.
 */
const open = (body: object = {}) => shop.owner.post('/api/cash-sessions/open', body);
const current = () => shop.owner.get('/api/cash-sessions/current').ok();
/**
 * Read from the table because the expected cash of a shift would not show whether its float was
 * recorded as a movement.
 */
const floats = () =>
  sqlValue("SELECT amount_cents FROM cash_drawer_movements WHERE movement_type = 'opening_float'").all();

describe('opening a shift', () => {
  it('records the float of the first shift of a day as the float of that day', async () => {
    expect(await current()).toBeNull();
    const cashier = await shop.as('cashier');
    const shift = await openShift(cashier, 5000);
    expect(shift).toMatchObject({
      opened_by: cashier.id,
      opened_by_name: 'cashier',
      status: 'open',
      handover_json: null,
    });
    expect(await current()).toEqual({ ...shift, expected_cash_cents: 5000 });

    await closeShift(shop.owner);
    // The 7000 leaves no movement, since the day already has its float of 5000; the list stays at
    // one row.
    await openShift(cashier, 7000);
    expect(floats()).toEqual([5000]);

    await closeShift(shop.owner);
    clock.advance({ days: 1 });
    // An opening without an amount on the next day still records a float, of 0, so a missing row
    // and a zero float remain distinct.
    await open().ok();
    expect(floats()).toEqual([5000, 0]);
  });

  // The values fail in different ways: a numeric string is not converted, 12.5 has a fraction, -1
  // is below zero, and 1e30 is a whole number but far beyond the range in which a number holds
  // integers exactly.
  it.each(['500', 12.5, -1, 1e30])('refuses a float of %j', async (opening_float_cents) => {
    expect(await open({ opening_float_cents })).toMatchObject({
      status: 400,
      body: {
        error: 'opening_float_cents must be an integer number of cents >= 0',
        reason_code: 'cash.session_rejected',
        display_code: 'opening_float_invalid',
        outcome: 'not_applied',
      },
    });
  });

  it('is refused to a chef, beside an open shift and on a closed day', async () => {
    expect((await (await shop.as('chef')).post('/api/cash-sessions/open', {})).status).toBe(403);
    await open().ok();
    expect(await open()).toMatchObject({ status: 409, body: { display_code: 'session_already_open' } });
    // The shift has to be closed before the day, because an open shift holds back the close of its
    // own day.
    await closeShift(shop.owner);
    await closeDay(shop.owner);
    expect(await open()).toMatchObject({ status: 409, body: { display_code: 'day_already_closed' } });
  });

  it('reports a failed commit as of unknown outcome, and failed work as not applied', async () => {
    // This trigger makes the insert itself fail, before any commit is tried, so the answer can say
    // for certain that nothing was applied.
    getDatabase().exec(`
      CREATE TEMP TRIGGER break_commit AFTER INSERT ON cash_sessions
      BEGIN UPDATE cash_sessions SET closed_by = 'nobody' WHERE id = NEW.id; END`);
    const failure = { error: 'Failed to open shift', stage: 'persistence' };
    expect(await open()).toMatchObject({ status: 500, body: { ...failure, outcome: 'not_applied' } });

    // A deferred foreign key is checked at COMMIT and not at the insert. The orphan row points to
    // a parent 1 that does not exist, so all the work succeeds and the commit alone fails. The
    // first trigger has to be dropped beforehand, or it would stop the insert again.
    getDatabase().exec(`
      DROP TRIGGER break_commit;
      CREATE TEMP TABLE parent (id INTEGER PRIMARY KEY);
      CREATE TEMP TABLE orphan (parent_id REFERENCES parent DEFERRABLE INITIALLY DEFERRED);
      CREATE TEMP TRIGGER break_commit AFTER INSERT ON cash_sessions BEGIN INSERT INTO orphan VALUES (1); END`);
    expect(await open()).toMatchObject({ status: 500, body: { ...failure, outcome: 'unknown' } });
    // The answer claims no knowledge of the outcome, but here the transaction did not take effect,
    // and no shift is left open.
    expect(await current()).toBeNull();
  });
});

describe('a forgotten shift', () => {
  async function leaveOpenFor(days: number) {
    const shift = await openShift(shop.owner, 100);
    // The extra second puts the shift just past the whole number of days, so no case depends on
    // how an exact tie is treated.
    clock.advance({ days, seconds: 1 });
    return shift;
  }

  // A 200 means that the old shift was closed and replaced, a 409 that it still counts as open. A
  // threshold of 0 does not make a shift stale at once, -3 lets it go stale after a day, 2.5 is
  // already met after 2 days and a second, and a huge value leaves the shift open without an
  // error.
  it.each([
    ['7', 8, 200],
    ['7', 6, 409],
    ['0', 6, 409],
    ['-3', 1, 200],
    ['2.5', 2, 200],
    ['999999999999', 8, 409],
  ])('with a threshold of %s and after %i days answers %i', async (stale_session_days, days, status) => {
    upsertSettings({ stale_session_days });
    await leaveOpenFor(days);
    expect((await open()).status).toBe(status);
  });

  it('is closed uncounted in the name of the next opener', async () => {
    const shift = await leaveOpenFor(8);
    const cashier = await shop.as('cashier');
    await openShift(cashier);
    // Nobody counted the drawer, so the count is 0 and the variance is 0 minus the float of 100,
    // which is -100.
    expect((await shop.owner.get(`/api/reports/shift-closures?to=${TODAY}`).ok()).shifts).toMatchObject([
      {
        z_number: 1,
        opened_at: shift.opened_at,
        closed_by_name: 'cashier',
        counted_cash_cents: 0,
        variance_cents: -100,
        notes: 'System auto-close: stale session, flagged for manager review',
      },
    ]);
  });

  // The rows hold functions so that now() and shop.owner are read inside the test, after the clock
  // has moved. The bill is dated before the shift and its payment within it, so the payment's own
  // time must count. In the last case the new shift is refused, and the old one must not be closed
  // on the way.
  it.each([
    ['a part payment', () => storeBill([{ amount: 1, timestamp: now() }], { created_at: '2026-01-01 00:00:00' })],
    ['a refund', () => storeRefund(shop.owner.id, { bill_id: storeBill([]), amount_cents: 1 })],
    ['a closed day, which refuses the new shift', () => storeDayClose(shop.owner.id, '2026-03-18')],
  ])('stays open after %s', async (_, happen) => {
    const shift = await leaveOpenFor(8);
    happen();
    expect((await open()).status).toBe(409);
    expect(await current()).toMatchObject({ id: shift.id });
  });
});

describe('the gate for cash tenders', () => {
  it('takes a configured method for cash only while it is active and so named', () => {
    const id = storeMethod('CASH');
    // The built-in method matches in either case of letters. A configured method needs the custom
    // kind and an id whose name is cash, so a card line with that id is no cash, and an object as
    // id gives false instead of an error.
    const lines = [
      { method: 'cash' },
      { method: 'Cash' },
      { method: 'custom', payment_method_id: id },
      { method: 'custom', payment_method_id: storeMethod('Voucher') },
      { method: 'card', payment_method_id: id },
      { method: 'custom', payment_method_id: {} },
    ];
    expect(lines.map(isCashTender)).toEqual([true, true, true, false, false, false]);
    sql('UPDATE payment_methods SET is_active = 0').run();
    expect(lines.map(isCashTender)).toEqual([true, false, false, false, false, false]);
  });

  it('holds back cash without a shift where the store demands one, and always on a closed day', async () => {
    // One cash line among other tenders is enough to bring the whole payment under the gate.
    const split = () => requireOpenSessionForCashTender([{ method: 'card' }, { method: 'cash' }]);
    expect(split).not.toThrow();
    await shop.set({ require_open_shift: true });
    expect(split).toThrow('No open shift: open a shift before taking cash');
    await open().ok();
    expect(split).not.toThrow();
    // The shift is still open at this point, so the refusal shows that an open shift does not lift
    // the close of the day. A payment by card alone still passes.
    storeDayClose(shop.owner.id);
    expect(split).toThrow('This day is already closed');
    expect(() => requireOpenSessionForCashTender([{ method: 'card' }])).not.toThrow();
  });
});

it('dates a shift by the business day of its opening, and holds back no earlier day', async () => {
  upsertSettings({ business_day_start_time: '09:00' });
  const shift = await openShift(shop.owner);
  // The opening falls before 09:00 in the shop's time, so it belongs to the business day that
  // began the morning before.
  expect(sessionBusinessDate(shift)).toBe('2026-03-09');
  // A shift blocks the close of its own business day and of later ones. The day before it gets
  // undefined and may be closed.
  const blocking = ['2026-03-08', '2026-03-09', TODAY].map((date) => openSessionBlockingDayClose(date)?.id);
  expect(blocking).toEqual([undefined, shift.id, shift.id]);
});

it('tells whether the takings are handed over at the close', async () => {
  expect(await shop.owner.get('/api/cash-sessions/drawer-policy').ok()).toEqual({ handover_at_close: false });
  await shop.set({ cash_handover_at_close: true });
  expect(await shop.owner.get('/api/cash-sessions/drawer-policy').ok()).toEqual({ handover_at_close: true });
});
