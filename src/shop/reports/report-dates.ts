/** How reports read their dates. Some are lenient and some strict, route by route, and the screens rely on which. */
import {
  currentBusinessDate,
  requireTenantTimezone,
  tenantBusinessDayStartTime,
} from '../../db/settings/business-day.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { addCalendarDays, daysBetween, isValidBusinessDate, localDateInTimezone } from '../../rules/business-date.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { businessDayWindow } from '../drawer/business-days.ts';

/** The upper bound of an open-ended window. */
export const END_OF_TIME = '9999-12-31 23:59:59';

/** Business dates, both included. */
export interface DateRange {
  readonly startDate: string;
  readonly endDate: string;
}

export class DateRangeRefusal extends Refusal {
  constructor(validation_code: 'invalid_format' | 'reversed_range' | 'date_and_range_conflict', message: string) {
    super(400, message, {}, { facts: { validation_code } });
  }
}

/** Lenient: whatever is not a calendar date becomes the fallback. */
export function reportDate(value: unknown, fallback: string): string {
  return isValidBusinessDate(value) ? value : fallback;
}

/** Every value that is sent, even an empty one, must be a date. The error message starts with `names`. */
export function strictDate(value: unknown, names: string): string | undefined {
  if (value === undefined || isValidBusinessDate(value)) return value;
  throw new DateRangeRefusal('invalid_format', `${names} must use YYYY-MM-DD format`);
}

export function strictRangeDates({ start_date, end_date }: Fields): [start?: string, end?: string] {
  const names = 'start_date and end_date';
  return [strictDate(start_date, names), strictDate(end_date, names)];
}

export function orderedRange(startDate: string, endDate: string): DateRange {
  if (startDate > endDate) throw new DateRangeRefusal('reversed_range', 'start_date must be on or before end_date');
  return { startDate, endDate };
}

/** For the routes that call their dates `from` and `to`. */
export function fromToRange(from: string, to: string): DateRange {
  return from > to ? refuse(400, 'from must not be after to') : { startDate: from, endDate: to };
}

/** Each end that is missing or malformed is today. */
export function lenientRange({ start_date, end_date }: Fields): DateRange {
  const today = currentBusinessDate();
  return orderedRange(reportDate(start_date, today), reportDate(end_date, today));
}

/** A single date means that one day. Null without any date. */
export function strictRange(query: Fields): DateRange | null {
  const [start, end] = strictRangeDates(query);
  const either = start ?? end;
  return either ? orderedRange(either, end ?? either) : null;
}

/** The range's bounds as the statements of reports bind them. */
export function boundsOf({ startDate, endDate }: DateRange): Bounds {
  const [start, end] = businessDayWindow(startDate, endDate);
  return { start, end };
}

export function dayBounds(date: string): Bounds {
  return boundsOf({ startDate: date, endDate: date });
}

/** Stored timestamps: a row counts when `start` <= its time < `end`. */
export interface Bounds {
  readonly start: string;
  readonly end: string;
}

export interface ReportDay extends Bounds {
  readonly date: string;
}

export function periodDayCount({ startDate, endDate }: DateRange): number {
  return daysBetween(startDate, endDate) + 1;
}

export function daysOf(range: DateRange): ReportDay[] {
  const dates = Array.from({ length: periodDayCount(range) }, (_, index) => addCalendarDays(range.startDate, index));
  return dates.map((date) => ({ date, ...dayBounds(date) }));
}

/** Gives the business date of stored timestamps. Given them in order, it asks the time zone only once a day. */
export function businessDateReader(): (stored: string) => string {
  const [timezone, startTime] = [requireTenantTimezone(), tenantBusinessDayStartTime()];
  let day = { date: '', start: 0, end: 0 };
  return (stored) => {
    const time = Number(parseDbTimestamp(stored));
    if (time >= day.start && time < day.end) return day.date;
    const date = localDateInTimezone(time, timezone, startTime);
    const { start, end } = dayBounds(date);
    day = { date, start: Number(parseDbTimestamp(start)), end: Number(parseDbTimestamp(end)) };
    return date;
  };
}

/** The range as it is written in an export's file name. */
export function periodSlug({ startDate, endDate }: DateRange): string {
  return startDate === endDate ? startDate : `${startDate}_to_${endDate}`;
}

/** The index of the first of the ascending items that passes the test, or their number when none does. */
export function firstIndexWhere<T>(items: readonly T[], passes: (item: T) => boolean): number {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    const item = items[middle];
    if (item !== undefined && passes(item)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Which of these ascending, contiguous days holds the timestamp. */
export function dayHolding<Day extends Bounds>(days: readonly Day[], time: string): Day | undefined {
  const day = days[firstIndexWhere(days, ({ end }) => time < end)];
  return day && time >= day.start ? day : undefined;
}
