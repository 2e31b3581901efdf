/** Closing a shift against a counted drawer, and what the till shows before the count. */
import { withReportedTxn } from '../../db/connection.ts';
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { sessionBusinessDate } from '../drawer/business-days.ts';
import { shiftUnpaidBillsInWindow } from '../drawer/close-guards.ts';
import { cashDrawerPolicy, getOpenSession } from '../drawer/gate.ts';
import { refuseCash, validateShiftCents } from '../drawer/input.ts';
import { insertCashDrawerMovement } from '../drawer/movement-store.ts';
import { AUTO_CLOSE_NOTE_PREFIX, CHANGE_USED_REASON, type MovementType } from '../drawer/records.ts';
import { sessionExpectedCash, sessionExpectedCashBreakdown, sessionFinancialTotals } from '../drawer/shift-totals.ts';
import { emit } from '../events.ts';
import type { RequestUser } from '../identity/request-user.ts';
import { MAX_NOTES_LENGTH } from './closure-store.ts';
import { optionalSection } from './optional-section.ts';
import { shiftReconcileFacts } from './shift-facts.ts';
import { closeSessionTxn, lateOfflineSalesOrNull } from './shift-freeze.ts';

const HANDOVER_REASON = 'Shift close handover';

/** Unpaid orders do not hold the close back: they carry over into the next shift. */
export function closeShift(rawId: string, body: Fields, closer: RequestUser) {
  // Text that is no number becomes NaN, so 'abc' and '12.5' get the 400 while '12' passes. Zero
  // and negative ids also pass, and the lookup in requireClosableShift decides about them.
  const id = Number(rawId);
  if (!Number.isInteger(id)) refuseCash(400, 'Invalid session id', 'session_id_invalid');
  // The count and the handover setting are checked before the transaction opens, so a refusal here
  // comes before any movement is booked.
  const counted = validateShiftCents(body.counted_cash_cents, 'counted_cash_cents', 'counted_cash_invalid');
  const { handover_at_close } = cashDrawerPolicy();
  // With the setting off, a till may leave the field out or send 0. Anything else, null included,
  // is refused rather than dropped unnoticed.
  if (!handover_at_close && body.handover_cents !== undefined && body.handover_cents !== 0) {
    refuseCash(400, 'Handover at close is not enabled', 'handover_not_enabled');
  }

  // The status check, the drawer movements and the freeze share one transaction, which
  // closeSessionTxn expects its caller to have opened.
  return withReportedTxn(() => {
    const session = requireClosableShift(id, closer);
    // Read before the movements below are booked, so it is compared with the full count, handover
    // money included.
    const expected = sessionExpectedCash(session, now());
    // An equal or higher count passes without a question. With 50000 expected and 49500 counted,
    // the till gets a 409 that names the 50000 and must repeat the request with a literal true to
    // go on.
    if (counted < expected && body.confirm_shortage !== true) {
      refuse(409, 'The counted cash is less than expected', {
        code: 'counted_below_expected',
        expected_cash_cents: expected,
      });
    }

    // More cash went out than came in, so the difference was taken from the drawer's change money.
    if (expected < 0) moveCash(session, 'pay_in', -expected, CHANGE_USED_REASON, closer);
    // The store works the handover out itself, whatever amount the till sent.
    const handover_cents = handover_at_close ? Math.max(0, counted - session.opening_float_cents) : 0;
    // Both movements must be booked before closeSessionTxn, which lists the shift's movements for
    // its own figures. A count of 48000 over a float of 10000 drops 38000; a count below the float
    // drops nothing.
    if (handover_cents > 0) moveCash(session, 'safe_drop', handover_cents, HANDOVER_REASON, closer);

    // Only what stays in the drawer is frozen as counted: 48000 less a drop of 38000 leaves 10000.
    const result = closeSessionTxn(session, counted - handover_cents, closer.userId, typedNote(body.notes));
    emit('shiftClosed', { sessionId: id, closureId: result.closure_id });
    // The counted cash in this result is the amount after the handover, so handover_cents must be
    // added to get back to what was typed.
    return { ...result, handover_cents };
  });
}

/** Each section is read on its own, so that one failure hides neither the unpaid orders nor the others. */
export function closePreview() {
  const session = getOpenSession() ?? refuse(404, 'No open shift', { display_code: 'session_unavailable' });
  // One end time for every section, so that the figures describe the same span and can be
  // compared.
  const end = now();
  // The name only goes into the log line. A section that fails reaches the till as null.
  const section = <Value>(name: string, read: () => Value) =>
    optionalSection(`[CashSessions] Shift ${session.id} ${name} preview failed:`, null, read);

  // Not wrapped in a section: an error here ends the whole preview.
  const unpaid_in_shift = shiftUnpaidBillsInWindow(session.opened_at, end);
  const sales = section('takings', () => salesOf(session, end));
  // The reconcile section builds on this value, so when it is null that section is not attempted
  // and is null too.
  const expected_cash = section('expected cash', () => sessionExpectedCashBreakdown(session, end));
  return {
    session_id: session.id,
    opened_by_name: session.opened_by_name,
    opened_at: session.opened_at,
    unpaid_in_shift,
    sales,
    expected_cash,
    reconcile: expected_cash && section('check-by-check', () => shiftReconcileFacts(session, end, expected_cash)),
    would_block_close: false,
  };
}

/**
 * Late offline sales catch their own errors, so a failure there empties that one field and keeps
 * the other takings.
 */
function salesOf(session: CashSessionRow, end: string) {
  const totals = sessionFinancialTotals(session, end);
  return {
    bill_count: totals.billCount,
    gross_collected_cents: totals.grossCollectedCents,
    refunded_cents: totals.refundedCents,
    payment_methods: totals.paymentMethods,
    late_offline: lateOfflineSalesOrNull(session.id),
  };
}

/**
 * Must run inside the transaction that closes the shift. The status check turns a repeated close
 * into a 409 instead of a second closure, and the owner rule binds only cashiers: other roles may
 * close a shift that someone else opened.
 */
function requireClosableShift(id: number, closer: RequestUser): CashSessionRow {
  const session = sql<CashSessionRow>('SELECT * FROM cash_sessions WHERE id = ?').get(id);
  if (!session) refuseCash(404, 'Shift not found', 'session_unavailable');
  if (session.status !== 'open') refuseCash(409, 'Shift is already closed', 'session_already_closed');
  if (closer.role === 'cashier' && session.opened_by !== closer.userId) {
    refuseCash(403, 'Cashiers can only close their own shift', 'session_owner_required');
  }
  return session;
}

/**
 * The direction lies in the movement type, and the callers pass positive amounts, which is why
 * closeShift negates a negative expected figure. The business date is derived from the shift being
 * closed.
 */
function moveCash(
  session: CashSessionRow,
  movementType: MovementType,
  amountCents: Minor,
  reason: string,
  closer: RequestUser,
): void {
  insertCashDrawerMovement({
    businessDate: sessionBusinessDate(session),
    movementType,
    amountCents,
    reason,
    createdBy: closer.userId,
    cashSessionId: session.id,
  });
}

/** The system's own note means that nobody counted the drawer, so a typed note must not start with the same text. */
function typedNote(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const note = raw.slice(0, MAX_NOTES_LENGTH);
  // Spaces and letter case are ignored in the comparison, so a near copy of the system's text is
  // caught as well. The note itself keeps both and only gets a dash in front.
  return note.trimStart().toLowerCase().startsWith(AUTO_CLOSE_NOTE_PREFIX.toLowerCase()) ? `— ${note}` : note;
}
