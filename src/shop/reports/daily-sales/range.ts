/*
 * Turns the date fields of an export request into a start and an end date, or refuses them with
 * status 400. The checks run from presence to validity to length, so that days are counted only
 * between two valid dates.
 */
import { isValidBusinessDate } from '../../../rules/business-date.ts';
import { type Fields, trimmedText } from '../../../rules/fields.ts';
import { Refusal } from '../../../rules/refusal.ts';
import { type DateRange, periodDayCount } from '../report-dates.ts';

/**
 * Both ends count, so a range of one day has length 1. A range of 93 days passes and one of 94 is
 * refused.
 */
const DAILY_SALES_EXPORT_MAX_RANGE_DAYS = 93;

export class DailySalesExportValidationError extends Refusal {
  override readonly name = 'DailySalesExportValidationError';

  constructor(message: string) {
    super(400, message);
  }
}

/**
 * The return type `never` tells the compiler that nothing after the call runs, so the callers need
 * no `return`.
 */
function reject(message: string): never {
  throw new DailySalesExportValidationError(message);
}

/** One `date`, or `from` and `to`. A member counts as given even when it is null or empty. */
export function resolveDailySalesExportRange({ date, from, to }: Fields, today: string): DateRange {
  // Only a missing member counts as absent. A `from` of null with no `to` therefore leads to the
  // range checks and is refused there, instead of falling back to today.
  if (from === undefined && to === undefined) {
    const day = date === undefined ? today : trimmedText(date);
    if (!isValidBusinessDate(day)) reject('Invalid date; expected a valid YYYY-MM-DD calendar date');
    return { startDate: day, endDate: day };
  }
  if (date !== undefined) reject('Specify either date or from/to date range, not both');

  const range = { startDate: trimmedText(from), endDate: trimmedText(to) };
  const ends = [range.startDate, range.endDate];
  if (ends.includes('')) reject('Both from and to dates (YYYY-MM-DD) are required for a range export');
  if (!ends.every(isValidBusinessDate)) reject('Invalid from or to date; expected valid YYYY-MM-DD calendar dates');
  // A start after the end gives a count below 1, which is how the wrong order is detected.
  const days = periodDayCount(range);
  if (days < 1) reject('Invalid date range: to date must be on or after from date');
  if (days > DAILY_SALES_EXPORT_MAX_RANGE_DAYS) {
    reject(`Date range exceeds maximum of ${DAILY_SALES_EXPORT_MAX_RANGE_DAYS} days (requested ${days} days)`);
  }
  return range;
}
