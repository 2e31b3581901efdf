/*
 * Keeps one row per person and shift for staff who work on a shift that someone else opened. The
 * opener has no row, because the shift itself stands for their work. A row without
 * `checked_out_at` means that the person is in. Checking out fills that field, and checking in
 * again clears it after banking the time before the break. Check-ins, sales and later additions
 * all insert through the same statement, which leaves an existing row alone.
 */
import { withTxn } from '../../db/connection.ts';
import type { CashSessionRow } from '../../db/rows/cash.ts';
import type { PayrollAttendanceRow } from '../../db/rows/payroll.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isSafeInteger } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { findAccount } from '../identity/accounts.ts';
import { minutesBetween } from './formulas.ts';
import { requireShift } from './shift-work.ts';

/**
 * 'none' means that a shift is open but the person has no row on it.
 */
type AttendanceState = 'opener' | 'in' | 'out' | 'none';

/** Null while no shift is open. */
export function attendanceState(userId: string): AttendanceState | null {
  const shift = getOpenSession();
  if (!shift) return null;
  if (shift.opened_by === userId) return 'opener';
  const row = findAttendance(shift.id, userId);
  if (!row) return 'none';
  return row.checked_out_at ? 'out' : 'in';
}

export function checkIn(userId: string): AttendanceState {
  const shift = getOpenSession() ?? refuse(409, 'No shift is open', { code: 'NO_OPEN_SHIFT' });
  assertNotOpener(shift, userId);
  // Someone who is already in keeps their row unchanged, so a repeated check-in also answers 'in'.
  checkInToShift(shift.id, userId, now());
  return 'in';
}

export function checkOut(userId: string): AttendanceState {
  const shift = getOpenSession();
  // With no open shift there is no row either, so both cases end in the same 404.
  const row = shift && findAttendance(shift.id, userId);
  if (!row || row.checked_out_at) refuse(404, 'Not checked in on the open shift', { code: 'NOT_CHECKED_IN' });
  // Minutes are not added up here. The running span is counted when pay is calculated, or banked
  // at the next check-in.
  updateRow<PayrollAttendanceRow>('payroll_attendance', row.id, { checked_out_at: now() });
  return 'out';
}

/** Selling on another's shift counts as joining it. It never undoes a check-out. Tells whether the seller was new. */
export function markOnShiftFromSale(userId: string, at: string): boolean {
  const shift = getOpenSession();
  if (!shift || !userId || shift.opened_by === userId) return false;
  return insertAttendance(ownCheckIn(shift.id, userId, at));
}

/** Records after the fact that someone worked the whole of a shift. */
export function addAttendance({ session_id, user_id }: Fields, actorUserId: string): void {
  if (!isSafeInteger(session_id) || typeof user_id !== 'string' || !user_id) {
    refuse(400, 'session_id and user_id are required');
  }
  const shift = requireShift(session_id);
  if (!findAccount(user_id)?.is_active) refuse(404, 'Staff member not found');
  assertNotOpener(shift, user_id);
  // Check-in is set to the shift's opening and no check-out is given, so the paid time runs until
  // the shift closes. `created_by` names the person who made the entry, not the one who worked.
  const row = {
    cash_session_id: shift.id,
    user_id,
    checked_in_at: shift.opened_at,
    created_by: actorUserId,
    created_at: now(),
  };
  if (!insertAttendance(row)) refuse(409, 'Already on this shift', { code: 'ALREADY_ON_SHIFT' });
}

export function deleteAttendance(id: number): void {
  if (sql('DELETE FROM payroll_attendance WHERE id = ?').run(id).changes === 0) refuse(404, 'Not found');
}

/** On return from a break, the minutes worked so far go to `banked_minutes`, so the break is not paid. */
function checkInToShift(sessionId: number, userId: string, at: string): void {
  // The row is read and changed in one transaction, so that the minutes banked belong to the row
  // being updated.
  withTxn(() => {
    const row = findAttendance(sessionId, userId);
    if (!row) insertAttendance(ownCheckIn(sessionId, userId, at));
    else if (row.checked_out_at) {
      // In at 09:00, out at 12:00 and back at 13:00 banks 180 minutes and sets `resumed_at` to
      // 13:00. Leaving at 15:00 then gives 180 + 120 = 300. The next span must start from
      // `resumed_at`, or the first three hours would count twice.
      updateRow<PayrollAttendanceRow>('payroll_attendance', row.id, {
        banked_minutes: row.banked_minutes + minutesBetween(row.resumed_at ?? row.checked_in_at, row.checked_out_at),
        resumed_at: at,
        checked_out_at: null,
      });
    }
  });
}

/**
 * A row for the opener would give them a second line of pay for the same shift.
 */
function assertNotOpener(shift: CashSessionRow, userId: string): void {
  if (shift.opened_by === userId) {
    refuse(409, 'The staff member who opened the shift is already on it', { code: 'SHIFT_OPENER' });
  }
}

function findAttendance(sessionId: number, userId: string): PayrollAttendanceRow | undefined {
  return sql<PayrollAttendanceRow>('SELECT * FROM payroll_attendance WHERE cash_session_id = ? AND user_id = ?').get(
    sessionId,
    userId,
  );
}

function ownCheckIn(sessionId: number, userId: string, at: string) {
  return { cash_session_id: sessionId, user_id: userId, checked_in_at: at, created_by: userId, created_at: at };
}

/** False when the person already has a row on that shift. */
function insertAttendance(row: ReturnType<typeof ownCheckIn>): boolean {
  const insert = sql(`
    INSERT INTO payroll_attendance (cash_session_id, user_id, checked_in_at, created_by, created_at)
    VALUES (@cash_session_id, @user_id, @checked_in_at, @created_by, @created_at)
    ON CONFLICT (cash_session_id, user_id) DO NOTHING`);
  // A conflict changes no row, so the count is 0.
  return insert.run(row).changes > 0;
}
