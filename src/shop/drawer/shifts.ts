/** Opening a shift, and the one that is open. */

import { withReportedTxn } from '../../db/connection.ts';
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { insertRow, one, sqlValue } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { seam } from '../../platform/seam.ts';
import { DAY_MS } from '../../rules/durations.ts';
import type { Fields } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { businessDayWindow } from './business-days.ts';
import { getOpenSession } from './gate.ts';
import { refuseCash, validateShiftCents } from './input.ts';
import { assertDayOpen, hasOpeningFloat, insertCashDrawerMovement } from './movement-store.ts';
import { paymentLines } from './payment-lines.ts';
import { AUTO_CLOSE_NOTE_PREFIX } from './records.ts';
import { sessionExpectedCash } from './shift-totals.ts';

const DEFAULT_STALE_SESSION_DAYS = 7;
const AUTO_CLOSE_NOTE = `${AUTO_CLOSE_NOTE_PREFIX}: stale session, flagged for manager review`;

/** The steps of an opening that end the shift before it or take over from it. They run inside its transaction. */
interface ShiftChangeover {
  closeSessionTxn(session: CashSessionRow, countedCashCents: Minor, closerId: string, notes: string | null): unknown;
  recordShiftHandover(sessionId: number, counts: unknown, actor: { id: string; name: string }): unknown;
  markDrawerCounted(sessionId: number): unknown;
}

export const shiftChangeover = seam<ShiftChangeover>('the shift changeover');

/** The close of a forgotten shift, the new shift, the day's float and the counts commit together or not at all. */
export function openShift(body: Fields, openerId: string): CashSessionRow {
  const float = validateShiftCents(body.opening_float_cents ?? 0, 'opening_float_cents', 'opening_float_invalid');
  const name = sqlValue<string | null>('SELECT name FROM users WHERE id = ?').get(openerId) ?? openerId;

  return withReportedTxn(() => {
    const previous = getOpenSession();
    if (previous && isForgotten(previous))
      shiftChangeover.get().closeSessionTxn(previous, 0, openerId, AUTO_CLOSE_NOTE);
    if (getOpenSession()) refuseCash(409, 'A shift is already open', 'session_already_open');

    const businessDate = currentBusinessDate();
    assertDayOpen(businessDate);
    const id = insertRow<CashSessionRow>('cash_sessions', {
      opened_by: openerId,
      opened_by_name: name,
      opened_at: now(),
      opening_float_cents: float,
      status: 'open',
    });
    mirrorFloat(one(getOpenSession()), businessDate);

    const counts = body.handover_counts ?? null;
    if (counts !== null) shiftChangeover.get().recordShiftHandover(id, counts, { id: openerId, name });
    if (body.opening_cash_counted === true) shiftChangeover.get().markDrawerCounted(id);
    return one(getOpenSession());
  });
}

/** Tills poll this, so it computes the expected cash and none of the takings. */
export function currentShift(): (CashSessionRow & { expected_cash_cents: Minor }) | null {
  const session = getOpenSession();
  return session ? { ...session, expected_cash_cents: sessionExpectedCash(session, now()) } : null;
}

/**
 * An old shift counts as forgotten only if the store has had no recent payment, refund or drawer movement either.
 * Otherwise its drawer must be counted.
 */
function isForgotten(session: CashSessionRow): boolean {
  const days = Math.max(
    1,
    Number.parseInt(getSettingValue('stale_session_days') ?? '', 10) || DEFAULT_STALE_SESSION_DAYS,
  );
  const cutoff = toDbTimestamp(Math.max(0, Date.now() - days * DAY_MS));
  return session.opened_at < cutoff && !hasCashActivitySince(cutoff);
}

function hasCashActivitySince(cutoff: string): boolean {
  const signs = [
    'SELECT 1 FROM bills WHERE paid_at >= ?',
    'SELECT 1 FROM cash_drawer_movements WHERE created_at >= ?',
    'SELECT 1 FROM refunds WHERE created_at >= ?',
    `WITH ${paymentLines('b.payment_details IS NOT NULL')} SELECT 1 FROM payment_lines WHERE line_time >= ?`,
  ];
  return signs.some((sign) => sqlValue<1>(sign).get(cutoff) === 1);
}

/** The day's float is that of its first shift. A later shift starts with money that the day has already counted. */
function mirrorFloat(session: CashSessionRow, businessDate: string): void {
  const earlierShift = sqlValue<1>('SELECT 1 FROM cash_sessions WHERE id != ? AND opened_at >= ? AND opened_at < ?');
  if (earlierShift.get(session.id, ...businessDayWindow(businessDate)) || hasOpeningFloat(businessDate)) return;
  insertCashDrawerMovement(
    {
      businessDate,
      movementType: 'opening_float',
      amountCents: session.opening_float_cents,
      reason: 'Shift opening float',
      createdBy: session.opened_by,
      cashSessionId: session.id,
    },
    session.opened_at,
  );
}
