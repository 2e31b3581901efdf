/*
 * Turns the query of a loyalty report into one pair of period bounds and hands them to the
 * customer summaries, merging stamp and scan figures into one reply.
 */
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import type { Fields } from '../../rules/fields.ts';
import { getLoyaltyBonusSummary } from '../customers/bonus-summary.ts';
import { getScanSummary } from '../customers/scans.ts';
import { getStampPeriodSummary } from '../customers/stamps/summary.ts';
import { type Bounds, boundsOf, orderedRange, strictRange } from './report-dates.ts';

function loyaltyReportBounds(query: Fields): Bounds {
  const today = currentBusinessDate();
  // Without a range in the query, the report covers the current business day alone.
  return boundsOf(strictRange(query) ?? orderedRange(today, today));
}

export function stampCardReport(query: Fields) {
  const { start, end } = loyaltyReportBounds(query);
  return { ...getStampPeriodSummary(start, end), ...getScanSummary(start, end) };
}

export function loyaltyBonusReport(query: Fields) {
  const { start, end } = loyaltyReportBounds(query);
  return getLoyaltyBonusSummary(start, end);
}
