/*
 * Checks a correction to a shift's paid minutes, then stores it or deletes the one in place.
 */
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import { requireWholeNumber } from './input.ts';
import { requireShift } from './shift-work.ts';

const MAX_PAID_MINUTES = 24 * 60;
const MAX_NOTE_LENGTH = 200;

/** Sets the minutes that a shift's opener is paid for. Null returns the shift to its measured minutes. */
export function correctPaidMinutes(sessionId: number, body: Fields, actorUserId: string) {
  // Only an explicit null clears the correction; a missing field is refused. Zero is a real
  // correction and pays no minutes, so later code must test for null, not for a falsy value.
  const minutes =
    body.paid_minutes === null
      ? null
      : requireWholeNumber(
          body.paid_minutes,
          0,
          MAX_PAID_MINUTES,
          `paid_minutes must be null or 0..${MAX_PAID_MINUTES}`,
        );
  requireShift(sessionId);
  if (minutes === null) {
    sql('DELETE FROM payroll_shift_adjustments WHERE cash_session_id = ?').run(sessionId);
  } else {
    // A long note is cut, not refused, and a blank one is stored as null.
    const note = trimmedText(body.note).slice(0, MAX_NOTE_LENGTH) || null;
    sql(`
      INSERT OR REPLACE INTO payroll_shift_adjustments (cash_session_id, paid_minutes, note, updated_by, updated_at)
      VALUES (?, ?, ?, ?, ?)`).run(sessionId, minutes, note, actorUserId, now());
  }
  return { session_id: sessionId, paid_minutes: minutes };
}
