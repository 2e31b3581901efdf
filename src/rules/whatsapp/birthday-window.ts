import { dayBoundsInTimezone, localDateInTimezone, parseSqlTimestamp } from '../business-date.ts';
import { DAY_MS } from '../durations.ts';

const BIRTHDAY_CATCH_UP_DAYS = 2;
const BIRTHDAY_GIFT_MIN_AGE_MS = 30 * DAY_MS;

/** The birthdays ("MM-DD") that may be greeted now, each with the date on which it was celebrated. */
export function celebratedDates(instant: number, timezone: string): Map<string, string> {
  const dates = new Map<string, string>();
  for (let daysAgo = 0; daysAgo <= BIRTHDAY_CATCH_UP_DAYS; daysAgo++) {
    const date = localDateInTimezone(instant - daysAgo * DAY_MS, timezone);
    dates.set(date.slice(5), date);
    if (date.endsWith('02-28') && !isLeapYear(Number(date.slice(0, 4)))) dates.set('02-29', date);
  }
  return dates;
}

function isLeapYear(year: number): boolean {
  return (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0;
}

/** A profile made, or a birthday entered, shortly before the day cannot claim a gift. */
export function isBirthdayGiftEligible(
  createdAt: string | null,
  birthdaySetAt: string | null,
  celebratedDate: string,
  timezone: string,
): boolean {
  const [dayStart] = dayBoundsInTimezone(celebratedDate, timezone);
  const cutoff = parseSqlTimestamp(dayStart).getTime() - BIRTHDAY_GIFT_MIN_AGE_MS;
  return [createdAt, birthdaySetAt || createdAt].every((time) => parseSqlTimestamp(time).getTime() <= cutoff);
}
