/** The store's Z: once for each business date. Every total is worked out here; the till sends only what it counted. */
import { withReportedTxn, withTxn } from '../../db/connection.ts';
import { one } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { seam } from '../../platform/seam.ts';
import { errorMessage } from '../../rules/errors.ts';
import type { Fields } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { computeDayAggregates, expectedCashFromAggregates } from '../drawer/aggregates.ts';
import { businessDayWindow } from '../drawer/business-days.ts';
import { refuseCash, validateBusinessDate, validateCents } from '../drawer/input.ts';
import {
  activeOpeningFloatCents,
  assertDayOpen,
  dayAlreadyClosed,
  insertCashDrawerMovement,
} from '../drawer/movement-store.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { emit } from '../events.ts';
import { liveDayProfit } from '../reports/day-profit.ts';
import { findClosure, insertClosure, MAX_NOTES_LENGTH } from './closure-store.ts';
import { zReportView } from './closure-views.ts';
import { blockingOpenShift } from './live-day.ts';
import { optionalSection } from './optional-section.ts';

/**
 * Queues the automatic Z message inside the close's transaction, so that a committed close has at most one and a close
 * that rolls back has none. Null when no message is due.
 */
export const zReportClaim = seam<(closureId: number) => { readonly messageId: number } | null>(
  'the automatic Z-report message',
);

interface DayCount {
  readonly businessDate: string;
  readonly floatCents: Minor;
  readonly countedCents: Minor;
  readonly notes: string | null;
}

export function closeDay(body: Fields, closerId: string) {
  const count = readDayCount(body);
  assertNoBlockingShift(count.businessDate);

  return withReportedTxn(() => {
    assertDayOpen(count.businessDate);
    settleOpeningFloat(count, closerId);
    const { closureId, profit } = freezeDay(count, closerId);
    const claim = optionalSection('[CashClosures] Automatic Z-report claim skipped after error:', null, () =>
      withTxn(() => zReportClaim.get()(closureId)),
    );
    emit('dayClosed', { closureId, claimedMessageId: claim?.messageId ?? null });
    return zReportView(one(findClosure(closureId)), profit);
  });
}

function readDayCount(body: Fields): DayCount {
  const count = {
    businessDate: validateBusinessDate(body.business_date),
    floatCents: validateCents(body.opening_float_cents, 'opening_float_cents'),
    countedCents: validateCents(body.counted_cash_cents, 'counted_cash_cents'),
    notes: typeof body.notes === 'string' ? body.notes : null,
  };
  if (count.notes && count.notes.length > MAX_NOTES_LENGTH) refuseCash(400, 'notes is too long', 'notes_too_long');
  return count;
}

function assertNoBlockingShift(businessDate: string): void {
  const shift = blockingOpenShift(businessDate);
  if (!shift) return;
  refuse(
    409,
    `Close open shift #${shift.id} (${shift.opened_by_name}) before closing business day ${businessDate}`,
    { blocking_shift: shift },
    { displayCode: 'open_shift_blocks_day_close' },
  );
}

/** If the day has a recorded float, the close must give the same amount. Otherwise the given float is recorded now. */
function settleOpeningFloat({ businessDate, floatCents }: DayCount, closerId: string): void {
  const recorded = activeOpeningFloatCents(businessDate);
  if (recorded === floatCents) return;
  if (recorded !== null) {
    refuseCash(409, 'The opening float already recorded for this day does not match', 'opening_float_mismatch');
  }
  insertCashDrawerMovement({
    businessDate,
    movementType: 'opening_float',
    amountCents: floatCents,
    reason: 'Opening float',
    createdBy: closerId,
    cashSessionId: NO_CASH_SESSION_ID,
  });
}

function freezeDay({ businessDate, countedCents, notes }: DayCount, closerId: string) {
  const [period_start, period_end] = businessDayWindow(businessDate);
  const figures = computeDayAggregates(businessDate);
  const profit = liveDayProfit(businessDate, figures.netCollectedCents);
  try {
    const closureId = insertClosure(
      {
        scope: 'day',
        business_date: businessDate,
        period_start,
        period_end,
        expected_cash_cents: expectedCashFromAggregates(figures),
        counted_cash_cents: countedCents,
        closed_by: closerId,
        notes,
        created_at: now(),
        day_profit_json: JSON.stringify(profit),
      },
      figures,
    );
    return { closureId, profit };
  } catch (error) {
    // Another program closed the day in the meantime. A duplicate Z number is a different error and is rethrown.
    if (errorMessage(error).includes('UNIQUE constraint failed: cash_closures.business_date')) throw dayAlreadyClosed();
    throw error;
  }
}
