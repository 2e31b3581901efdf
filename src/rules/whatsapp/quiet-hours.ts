import { addCalendarDays, dayBoundsInTimezone, localDateInTimezone, sqlTimestamp } from '../business-date.ts';
import { trimmedText } from '../fields.ts';

export const DEFAULT_QUIET_START = '22:00';
export const DEFAULT_QUIET_END = '09:00';

const TIME_OF_DAY = /^([01]\d|2[0-3]):[0-5]\d$/;

export function normalizeTimeHhMm(value: unknown, fallback: string): string {
  const text = trimmedText(value);
  return TIME_OF_DAY.test(text) ? text : fallback;
}

/** The window includes its start and not its end, and runs over midnight when it starts later than it ends. */
export function isTimeWithinQuietHours(current: string, start: unknown, end: unknown): boolean {
  if (!TIME_OF_DAY.test(current)) return false;
  const from = normalizeTimeHhMm(start, DEFAULT_QUIET_START);
  const until = normalizeTimeHhMm(end, DEFAULT_QUIET_END);
  return from <= until ? current >= from && current < until : current >= from || current < until;
}

/** The first moment after the instant at which the zone's clock reads this time, as a stored timestamp. */
export function nextTimeOfDay(timeOfDay: string, instant: number, timezone: string): string {
  const on = (date: string) => dayBoundsInTimezone(date, timezone, timeOfDay)[0];
  const today = localDateInTimezone(instant, timezone);
  return on(today) > sqlTimestamp(instant) ? on(today) : on(addCalendarDays(today, 1));
}
