/*
 * Gathers the figures of an open shift up to one closing time, stores them as a closure and then
 * marks the shift closed with a link to it. Cash movements that belong to the close must be booked
 * beforehand, because the movements are read here once and feed both the aggregates and the
 * expected cash. The late offline sales are an extra that may be null without stopping the close;
 * the preview reads them through the same helper.
 */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Minor } from '../../rules/money.ts';
import { lateOfflineSales } from '../billing/offline-sales.ts';
import { computePeriodAggregates } from '../drawer/aggregates.ts';
import { sessionBusinessDate } from '../drawer/business-days.ts';
import { listCashDrawerMovementsForSession } from '../drawer/movement-store.ts';
import { listBillsSettledByShift } from '../drawer/shift-ownership.ts';
import { sessionExpectedCash, sessionFinancialTotals } from '../drawer/shift-totals.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { insertClosure, type LateOfflineSales } from './closure-store.ts';
import { optionalSection } from './optional-section.ts';

/**
 * Freezes an open shift into its Z, inside the caller's transaction. The caller has checked the shift's status and the
 * closer's rights. Taxes are those of the bills that the shift settled; every other figure follows what the shift owns.
 */
export function closeSessionTxn(
  session: CashSessionRow,
  countedCashCents: Minor,
  closerId: string,
  notes: string | null,
) {
  // Serves as end of the period, closing time and creation time, so no record can fall between two
  // clock readings.
  const closedAt = now();
  const movements = listCashDrawerMovementsForSession(session.id, session.opened_at, closedAt, {
    includeVoided: false,
  });
  // The later spread wins: where both sources have a field of the same name, the shift's own
  // totals replace the aggregate.
  const figures = {
    ...computePeriodAggregates(
      session.opened_at,
      closedAt,
      movements,
      session.opening_float_cents,
      listBillsSettledByShift(session, closedAt),
    ),
    ...sessionFinancialTotals(session, closedAt),
  };
  const cash = {
    expected_cash_cents: sessionExpectedCash(session, closedAt, movements),
    counted_cash_cents: countedCashCents,
  };
  const late_offline = lateOfflineSalesOrNull(session.id);

  // Inserted first because the shift's row needs the new id. Missing late sales are stored as
  // null, not as JSON text.
  const closure_id = insertClosure(
    {
      scope: 'session',
      business_date: sessionBusinessDate(session),
      period_start: session.opened_at,
      period_end: closedAt,
      ...cash,
      closed_by: closerId,
      notes,
      created_at: closedAt,
      late_offline_json: late_offline && JSON.stringify(late_offline),
    },
    figures,
  );
  updateRow<CashSessionRow>('cash_sessions', session.id, {
    status: 'closed',
    closed_at: closedAt,
    closed_by: closerId,
    closure_id,
  });
  // A negative variance is a shortage: 9900 counted against 10000 expected gives -100.
  return {
    closure_id,
    variance_cents: countedCashCents - cash.expected_cash_cents,
    ...cash,
    bill_count: figures.billCount,
    gross_collected_cents: figures.grossCollectedCents,
    refunded_cents: figures.refundedCents,
    payment_methods: figures.paymentMethods,
    late_offline,
  };
}

export function lateOfflineSalesOrNull(sessionId: number): LateOfflineSales | null {
  return optionalSection(`[CashSessions] Shift ${sessionId} late offline sales failed:`, null, () =>
    lateOfflineSales(sessionId, getTenantMinorUnitFactor()),
  );
}
