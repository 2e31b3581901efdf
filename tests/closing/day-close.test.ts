/*
 * Drives the closing of a business day through the HTTP API, then the printing of the resulting Z
 * and its sending by WhatsApp. Requests go through one shared shop object, and the tests check the
 * answers as well as the rows left in the database. Expected Z numbers and row counts rely on a
 * test starting without closures. Shift closes and day closes draw from the same run of Z numbers,
 * so the order of closes inside a test decides which number comes next.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { PrinterRow } from '../../src/db/rows/configuration.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow, sql, sqlValue } from '../../src/db/sql.ts';
import type { Seam } from '../../src/platform/seam.ts';
import { findClosure } from '../../src/shop/closing/closure-store.ts';
import { zReportClaim } from '../../src/shop/closing/day-close.ts';
import { on } from '../../src/shop/events.ts';
import { clock } from '../support/clock.ts';
import { startTcpPrinter } from '../support/loopback.ts';
import { rowCounts } from '../support/rows.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct } from '../support/stock.ts';
import { printOnPaper } from '../support/thermal-paper.ts';
import { TODAY, workDay } from './worked-day.ts';

const shop = useShop({ setup: { store_name: 'Corner Shop' } });
const close = (changes: object = {}) =>
  shop.owner.post('/api/cash-closures', {
    business_date: TODAY,
    opening_float_cents: 0,
    counted_cash_cents: 0,
    ...changes,
  });

/**
 * The real implementation is read before it is replaced, so that it can be put back when the
 * running test ends, whether that test passes or fails. Call this inside a test, since
 * onTestFinished needs one that is running.
 */
function standIn<T>(seam: Seam<T>, implementation: T): void {
  const real = seam.get();
  seam.provide(implementation);
  onTestFinished(() => seam.provide(real));
}

describe('closing a day', () => {
  // Each case overrides one field of an otherwise acceptable request. An amount sent as the string
  // '1000' is refused, not converted, and 2026-03-11 is the day after TODAY.
  it.each([
    [{ business_date: '2026-02-30' }, 'business_date is not a real calendar date', 'business_date_invalid'],
    [{ business_date: '2026-03-11' }, 'business_date cannot be in the future', 'future_business_date'],
    [{ opening_float_cents: -1 }, 'opening_float_cents must be >= 0', 'amount_invalid'],
    [{ counted_cash_cents: '1000' }, 'counted_cash_cents must be an integer', 'amount_invalid'],
    [{ notes: 'x'.repeat(501) }, 'notes is too long', 'notes_too_long'],
  ])('refuses case %#', async (changes, error, display_code) => {
    const body = { error, display_code, reason_code: 'cash.day_close_rejected' };
    expect(await close(changes)).toMatchObject({ status: 400, body });
    // An accepted close writes a closure and a float movement; a refused one must leave neither.
    expect(rowCounts('cash_closures', 'cash_drawer_movements')).toEqual([0, 0]);
  });

  it('waits for its own shifts only, holds to the recorded float, and wastes no Z number', async () => {
    const shift = await openShift(shop.owner, 5000);
    expect((await close()).body).toMatchObject({
      error: `Close open shift #${shift.id} (Olive Owner) before closing business day ${TODAY}`,
      display_code: 'open_shift_blocks_day_close',
      blocking_shift: { id: shift.id, opened_by_name: 'Olive Owner', opened_at: shift.opened_at },
    });
    // The open shift belongs to TODAY, so it does not block the day before. Nothing was counted
    // against a float of 700, hence 0 - 700 = -700. The number is 1 although a close was refused
    // just before, and a note that is not a string is stored as null.
    expect(await close({ business_date: '2026-03-09', opening_float_cents: 700, notes: 5 })).toMatchObject({
      status: 201,
      body: {
        zReport: {
          z_number: 1,
          expected_cash_cents: 700,
          variance_cents: -700,
          notes: null,
          cash_movements: [{ reason: 'Opening float', amount_cents: 700, cash_session_id: 0 }],
        },
      },
    });
    // Closing the shift takes Z number 2. The two refusals that follow take none, so the day gets
    // 3. The float of 4000 is refused because the shift was opened with 5000.
    await closeShift(shop.owner);
    expect((await close({ opening_float_cents: 4000 })).body.display_code).toBe('opening_float_mismatch');
    expect((await close({ business_date: '2026-03-09' })).body.display_code).toBe('day_already_closed');
    expect((await closeDay(shop.owner)).z_number).toBe(3);
  });

  it('does not take a Z number that is in use for a closed day', async () => {
    await closeDay(shop.owner, 0, { business_date: '2026-03-09' });
    // Gives the one stored closure the number that the next close is about to take. The close then
    // has to fail as a whole: the counts below stay at one closure and one movement, with nothing
    // left from the failed attempt.
    sql('UPDATE cash_closures SET z_number = 2').run();
    expect(await close()).toMatchObject({ status: 500, body: { stage: 'persistence', outcome: 'not_applied' } });
    expect(rowCounts('cash_closures', 'cash_drawer_movements')).toEqual([1, 1]);
  });

  it('claims its message inside the close, and closes without one when the claim fails', async () => {
    const announced = vi.fn();
    on('dayClosed', announced);
    // The claim can already find the closure by its id, so it runs after that row has been
    // written. For any day but TODAY it writes a setting and then throws, which leaves a half-done
    // write to be undone.
    standIn(zReportClaim, (closureId) => {
      if (findClosure(closureId)?.business_date === TODAY) return { messageId: 41 };
      upsertSettings({ half_written: 'true' });
      throw new Error('The outbox is broken');
    });
    const unclaimed = await closeDay(shop.owner, 0, { business_date: '2026-03-09' });
    const claimed = await closeDay(shop.owner);
    // Both closes are announced, in order. The failed claim shows as a null message id and does
    // not stop its day from closing.
    expect(announced.mock.calls.flat()).toEqual([
      { closureId: unclaimed.id, claimedMessageId: null },
      { closureId: claimed.id, claimedMessageId: 41 },
    ]);
    // The setting written before the throw is gone although the close itself was kept, so a failed
    // claim is rolled back on its own.
    expect(sqlValue("SELECT 1 FROM settings WHERE key = 'half_written'").get()).toBeUndefined();
  });
});

describe('printing a Z', () => {
  const print = (id: unknown, body?: object, by = shop.owner) => by.post(`/api/cash-closures/${id}/print`, body);
  const DRAWER_PULSE = [0x1b, 0x70, 0, 25, 250];
  // The spread comes last, so a caller can override the defaults. The connection type has no
  // default here and must be passed.
  const addPrinter = (printer: Partial<PrinterRow>) =>
    insertRow<PrinterRow>('printers', {
      id: 'counter',
      name: 'Counter',
      is_default: 1,
      paper_width: '80mm',
      ...printer,
    });

  it('goes to the default printer with the live sections, and ends by opening the drawer', async () => {
    const { z } = await workDay(shop);
    // The product is added after the day was closed. Finding it on paper shows that stock is read
    // when printing, not taken from the stored close.
    await addStockedProduct(shop.owner, 'Scone', 7);
    const printer = await startTcpPrinter();
    addPrinter({ connection_type: 'network', ip_address: '127.0.0.1', port: printer.port });
    // The string 'true' does not count as a reprint; it takes the boolean. With a default printer
    // configured, the job goes there even though the request also carries an empty
    // registerPrinter.
    expect((await print(z.id, { isReprint: 'true', registerPrinter: {} })).body).toEqual({
      success: true,
      isReprint: false,
      warnings: [],
    });
    const job = await printer.nextJob();
    expect([...job.subarray(-5)]).toEqual(DRAWER_PULSE);
    const paper = printOnPaper(job).text.join('\n');
    for (const row of [/Sandwich.*40\.00/, /Scone +7/, /\$72\.00/, /\$65\.00/]) expect(paper).toMatch(row);

    // For a webusb printer the server sends nothing itself but returns the bytes to the caller.
    // They must equal the network job byte for byte.
    sql("UPDATE printers SET connection_type = 'webusb'").run();
    const { body } = await print(z.id);
    expect(body).toEqual({ success: true, webusb: true, bytes: [...job], warnings: [] });
    // Nothing is expected to listen on port 1, so the connection fails and the answer is 502.
    sql("UPDATE printers SET connection_type = 'network', port = 1").run();
    expect(await print(z.id)).toMatchObject({ status: 502, body: { detail: expect.any(String), warnings: [] } });
  });

  it('hands lines to a till with its own printer, and a day only to those who may close it', async () => {
    const cashier = await shop.as('cashier');
    await openShift(cashier);
    const shift = await closeShift(cashier);
    const day = await closeDay(shop.owner);
    // No printer is configured in this test, so the lines come back to the till. A paper width of
    // '80' gives 42 columns, and leaving the width out gives 32.
    const own = { isReprint: true, registerPrinter: { paperWidth: '80' } };
    expect((await print(shift.closure_id, own, cashier)).body).toMatchObject({ isReprint: true, columns: 42 });
    expect((await print(day.id, { registerPrinter: {} })).body).toMatchObject({ registerPrinter: true, columns: 32 });
    // In order: an invalid id, an unknown id, a cashier asking for a day close, and an owner with
    // neither a configured printer nor a registerPrinter in the request.
    const refused = [await print(0), await print(99), await print(day.id, own, cashier), await print(day.id)];
    expect(refused.map(({ status }) => status)).toEqual([400, 404, 403, 409]);

    sql("UPDATE cash_closures SET staff_sales_json = '{}'").run();
    expect(await print(day.id, own)).toMatchObject({ status: 500, body: { error: 'Internal server error' } });
  });

  it("shows a shift's pay to its owner and to those who see the finances", async () => {
    const [ann, bob] = [await shop.as('cashier', 'ann'), await shop.as('cashier', 'bob')];
    // With the hourly rate and the sales share at zero, the pay is 43.21 however long the shift
    // lasts, which makes it easy to find in the printed lines.
    await shop.owner
      .put(`/api/payroll/rates/${ann.id}`, { shift_rate_cents: 4321, hourly_rate_cents: 0, sales_bps: 0 })
      .ok();
    await openShift(ann);
    clock.advance({ minutes: 30 });
    const { closure_id } = await closeShift(ann);
    // The call to ok() demands a successful print, so for bob the lines do arrive and just the pay
    // is left out.
    const showsPay = async (by: typeof ann) =>
      (await print(closure_id, { registerPrinter: {} }, by).ok()).lines.join().includes('43.21');
    expect([await showsPay(ann), await showsPay(shop.owner), await showsPay(bob)]).toEqual([true, true, false]);
  });
});

describe('sending a Z by WhatsApp', () => {
  const send = (id: unknown, changes: object = {}) =>
    shop.owner.post(`/api/reports/cash-closes/${id}/whatsapp`, {
      phone_e164: '(212) 555-0123',
      body: ' Z 1 ',
      ...changes,
    });

  // The first four requests carry a later fault as well, such as an unknown id, so each reply
  // shows which check comes first: id, phone present, phone valid, text, then lookup. The last one
  // passes them with 4096 characters and fails because the id belongs to a shift close, not a day.
  it('checks the request in order, and sends no shift', async () => {
    await openShift(shop.owner);
    const { closure_id } = await closeShift(shop.owner);
    const replies = [
      await send(0, { phone_e164: '' }),
      await send(99, { phone_e164: 5 }),
      await send(99, { phone_e164: '12', body: '' }),
      await send(99, { body: 'x'.repeat(4097) }),
      await send(closure_id, { body: 'x'.repeat(4096) }),
    ];
    expect(replies.map(({ body }) => body.reason ?? body.error)).toEqual([
      'Invalid cash close id',
      'phone_required',
      'invalid_phone',
      'invalid_body',
      'Cash close not found',
    ]);
  });
});
