/*
 * Follows a Z report from the closing of a shift or day, through its stored message, to the text
 * that is sent or the reason why it is not. Closings and retries go through the HTTP API, and the
 * tests let the register come to rest before they read the stored messages. The length limit is
 * tested on the formatter directly, with a stored closure as its input. The tests name closures
 * and messages by number, counting from 1 in each test.
 */
import { expect, it } from 'vitest';
import { one } from '../../src/db/sql.ts';
import { triggerDayCloseZReport } from '../../src/links/whatsapp/z-report.ts';
import { formatStoredZReportWhatsAppMessage } from '../../src/links/whatsapp/z-report-text.ts';
import { findClosure } from '../../src/shop/closing/closure-store.ts';
import { clock } from '../support/clock.ts';
import { createMenu } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { denyPermission } from '../support/stock.ts';
import { AIDA, BEK, idle, storedMessages, useWhatsApp } from './stand-in.ts';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

/**
 * Typed without a country code, this number is stored and used as AIDA's number in E.164 form.
 */
const Z_RULE = { id: 'z_report_day_close', recipientPhone: '212 555 0101' };
const retry = (id: number) => shop.owner.post(`/api/whatsapp/messages/${id}/retry`);

async function closeDay(fields = {}) {
  const count = { business_date: '2026-03-10', opening_float_cents: 0, counted_cash_cents: 0, ...fields };
  await shop.owner.post('/api/cash-closures', count).ok();
  await idle();
}

it('sends a shift’s and a day’s stored figures once each, the second by a retry when it falls in the gap', async () => {
  await whatsApp.link();
  await whatsApp.automate(Z_RULE);
  const { sandwich } = await createMenu(shop.owner);
  const shift = await openShift(shop.owner, 2000);
  await sell(shop.owner, [line(sandwich)]);
  clock.advance({ minutes: 1 });
  // The float of $20.00 and a cash sale of $10.00 make $30.00 expected, so this count is exact.
  // The day's count of $25.00 against the same sum is $5.00 short.
  await shop.owner.post(`/api/cash-sessions/${shift.id}/close`, { counted_cash_cents: 3000 }).ok();
  await idle();
  await closeDay({ opening_float_cents: 2000, counted_cash_cents: 2500, notes: 'See http://example.com' });
  expect(storedMessages()).toMatchObject([
    { phone_e164: AIDA, kind: 'z_report', status: 'typing', cash_closure_id: 1 },
    { status: 'failed', error: 'Rate limit reached for this number.', cash_closure_id: 2 },
  ]);
  // A closure counts as reported even when its message failed, so triggering it again is skipped
  // and a retry of the stored message is the way to send it.
  expect(await triggerDayCloseZReport(2)).toEqual({ ok: false, skipped: true, reason: 'duplicate_closure' });
  // Thirty seconds take the retry past the gap that the limit demands between messages to one
  // number.
  clock.advance({ seconds: 30 });
  await retry(2).ok();

  const [ofShift, ofDay] = whatsApp.sent.map(({ text }) => text);
  expect(ofShift).toMatch(/• Difference: \$0\.00 \(✅ Exact\)\n\n📝 \*Notes:\* \(none\)$/);
  // Splitting at the blank lines compares the whole text, section by section, so an extra or
  // missing section fails too. The link in the notes loses its scheme.
  expect(ofDay?.split('\n\n')).toEqual([
    '📊 *Z report #2 - Corner Café*\n📅 *Business date:* Mar 10, 2026\n👤 *Closed by:* Olive Owner',
    '💰 *SALES SUMMARY*\n• Gross Collections: $10.00\n• Refunds: $0.00\n• Net Collections: $10.00\n• 1 bills',
    '💳 *PAYMENTS*\n• Cash: $10.00 (1)',
    '💵 *DRAWER RECONCILIATION*\n• Opening float: $20.00\n• Expected cash: $30.00\n• Counted cash: $25.00\n• Difference: -$5.00 (⚠️ Short)',
    '📈 *Day profit*\n• Register total: $10.00\n• Ingredient cost: −$4.00\n• Expenses: $0.00\n• *Net profit: $6.00*',
    '📝 *Notes:* See example.com',
  ]);
});

it('closes the day while disconnected, sends nothing on reconnect, and one of two retries sends', async () => {
  await whatsApp.link();
  await whatsApp.automate(Z_RULE);
  whatsApp.close(428);
  await closeDay();
  whatsApp.fire(5000);
  await idle();
  whatsApp.socket.handlers.connection({ connection: 'open' });
  // Neither the new connection nor five more minutes may send the failed report by themselves.
  whatsApp.fire(300_000);
  await idle();
  expect([storedMessages(), whatsApp.sent]).toMatchObject([
    [{ status: 'failed', error: 'Mirel is not connected to WhatsApp.' }],
    [],
  ]);
  // Both retries start together, and either may win, hence the sorting. The loser gets a 409 and
  // just one text goes out.
  const retries = await Promise.all([retry(1), retry(1)]);
  expect([retries.map(({ status }) => status).sort(), whatsApp.sent.length]).toEqual([[200, 409], 1]);
});

it('fits the limit by cutting the notes first and the payments last', async () => {
  await closeDay({ notes: 'n'.repeat(300) });
  expect(storedMessages()).toEqual([]);
  const closure = one(findClosure(1));
  const whole = formatStoredZReportWhatsAppMessage(closure);
  // One character too few cuts the notes to 237 letters and three dots, 240 characters, and not
  // merely by one.
  expect(formatStoredZReportWhatsAppMessage(closure, whole.length - 1)).toMatch(/\* n{237}\.\.\.$/);

  const methods = Array.from({ length: 400 }, (_, i) => ({
    method: `voucher number ${i} of many`,
    count: 1,
    total_cents: 100,
  }));
  const crowded = formatStoredZReportWhatsAppMessage({ ...closure, payment_methods_json: JSON.stringify(methods) });
  // The text ends with the drawer, so profit and notes were dropped before the payments were cut.
  // The u flag makes each emoji in the class count as one character, not as two halves.
  expect(crowded).toMatch(/• Voucher numbe\.\.\.: \$1\.00 \(1\)\n• \.\.\.\n\n💵[^📈📝]*Exact\)$/u);
  // A payment line takes 29 characters and a line break, so less than 30 left over means that no
  // further line would have fitted.
  expect(crowded.length).toBeGreaterThan(4096 - 30);
  expect(crowded.length).toBeLessThanOrEqual(4096);
});

it('lets only the owner say where the Z report goes', async () => {
  const manager = await shop.as('manager');
  const save = (by: typeof manager, rule: object) =>
    by.put('/api/whatsapp/automation', {
      rules: [
        { ...Z_RULE, ...rule },
        { id: 'winback', enabled: true },
      ],
    });
  expect((await save(shop.owner, { recipientPhone: '12' })).body.reason).toBe('invalid_phone');
  expect((await save(shop.owner, { enabled: true, recipientPhone: '' })).body.reason).toBe('phone_required');
  await whatsApp.automate(Z_RULE);
  // The invalid number also gives owner_required, so the right to change the recipient is judged
  // before the number itself.
  for (const change of [{ recipientPhone: BEK }, { recipientPhone: '12' }, { enabled: false }]) {
    expect(await save(manager, change)).toMatchObject({ status: 403, body: { reason: 'owner_required' } });
  }
  // Sending the same number in its typed form is no change, so the manager may save. The winback
  // rule is switched on, while the report keeps its own template.
  const { rules } = (await save(manager, { templateId: 'feedback' }).ok()).config;
  expect([rules[2].enabled, rules[5]]).toMatchObject([
    true,
    { enabled: true, recipientPhone: AIDA, templateId: 'receipt' },
  ]);
  await denyPermission(shop.owner, manager.id, 'reports.view');
  const recipientIn = async (call: ReturnType<typeof save>) => (await call.ok()).config.rules[5].recipientPhone;
  expect(await recipientIn(manager.get('/api/whatsapp/automation'))).toBe('');
  expect(await recipientIn(manager.put('/api/whatsapp/automation', {}))).toBe('');
  expect(await recipientIn(manager.put('/api/whatsapp/automation', { rules: [] }))).toBe('');
  // The number was blanked only in the manager's answers, and none of those saves wiped the stored
  // one.
  expect(await recipientIn(shop.owner.get('/api/whatsapp/automation'))).toBe(AIDA);
});
