import { DAY_MS, MINUTE_MS } from './durations.ts';
import { trimmedText } from './fields.ts';
import { memoize } from './regional/formatters.ts';
import { isValidTimeZone } from './regional/time-zones.ts';

/**
 * Which business day an instant belongs to, and which span of time a business day covers. Instants are compared, never
 * clock readings: around a daylight-saving change some readings are skipped and others occur twice.
 */

/** Two stored timestamps. A row belongs to the day when start <= its time < end. */
export type DayWindow = [start: string, end: string];

const MIDNIGHT = '00:00';
const LAST_STORABLE_TIME = Date.UTC(9999, 11, 31, 23, 59, 59);

/** The number of passes decides on which side of a skipped or doubled hour a day starts, so it must never change. */
const WALL_TIME_PASSES = 3;

/** "00:00" to "11:59"; anything else counts as midnight. */
export function normalizeBusinessDayStartTime(startTime: unknown): string {
  const text = trimmedText(startTime);
  return /^(0\d|1[01]):[0-5]\d$/.test(text) ? text : MIDNIGHT;
}

interface InstantInStore {
  instant: Date | number;
  timezone: string;
  startTime?: string;
}

/** The business date, "YYYY-MM-DD". An unknown zone counts as UTC. */
export function businessDateForInstant({ instant, timezone, startTime }: InstantInStore): string {
  const start = normalizeBusinessDayStartTime(startTime);
  const time = Number(instant);
  const date = calendarDate(wallTimeAt(time, timezone));
  if (start === MIDNIGHT) return date;
  return time >= instantOfWallTime(wallTimeOf(date, start), timezone) ? date : addCalendarDays(date, -1);
}

export function localDateInTimezone(instant: Date | number, timezone: string, startTime = MIDNIGHT): string {
  return businessDateForInstant({ instant, timezone, startTime });
}

/**
 * The window of one date, which ends exactly where the next one starts. Any time of day is accepted as the start, so
 * this also finds the instant at which the store's clock reads a given time.
 */
export function dayBoundsInTimezone(date: string, timezone: string, startTime = MIDNIGHT): DayWindow {
  const start = wallTimeOf(date, startTime);
  return [boundAt(instantOfWallTime(start, timezone)), boundAt(instantOfWallTime(start + DAY_MS, timezone))];
}

export function utcDayBounds(date: string, startTime = MIDNIGHT): DayWindow {
  const start = wallTimeOf(date, startTime);
  return [boundAt(start), boundAt(start + DAY_MS)];
}

/** Timestamps are compared as text, and one of the year 10000 would sort before all others. */
function boundAt(time: number): string {
  return sqlTimestamp(Math.min(time, LAST_STORABLE_TIME));
}

export function addCalendarDays(date: string, days: number): string {
  return calendarDate(wallTimeOf(date, MIDNIGHT) + days * DAY_MS);
}

/** UTC, "YYYY-MM-DD HH:MM:SS". The fraction is cut, never rounded. */
export function sqlTimestamp(time: number): string {
  return new Date(time).toISOString().replace('T', ' ').slice(0, -'.000Z'.length);
}

// A wall time is a reading of a zone's clock, held as the instant at which a UTC clock reads the same.

function calendarDate(wallTime: number): string {
  return sqlTimestamp(wallTime).slice(0, 10);
}

function wallTimeOf(date: string, timeOfDay: string): number {
  const [year = Number.NaN, month = Number.NaN, day = Number.NaN] = date.split('-').map(Number);
  return Date.UTC(year, month - 1, day) + dayStartOffsetMs(timeOfDay);
}

function dayStartOffsetMs(timeOfDay: string): number {
  const match = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(timeOfDay.trim());
  return match ? (Number(match[1]) * 60 + Number(match[2])) * MINUTE_MS : 0;
}

function instantOfWallTime(wallTime: number, timezone: string): number {
  let guess = wallTime;
  for (let pass = 0; pass < WALL_TIME_PASSES; pass++) {
    const offset = wallTimeAt(guess, timezone) - guess;
    if (wallTime - offset === guess) break;
    guess = wallTime - offset;
  }
  // Where the clock skips midnight, the day starts once it has jumped, and not in the last hour of the day before.
  const reading = wallTimeAt(guess, timezone);
  return calendarDate(reading) < calendarDate(wallTime) ? guess + (wallTime - reading) : guess;
}

const clockOf = memoize(
  (timeZone: string) =>
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    }),
);

/** What the zone's clock reads at an instant, in whole seconds. */
export function wallTimeAt(time: number, timezone: string): number {
  if (!isValidTimeZone(timezone)) return time;
  const parts = clockOf(timezone).formatToParts(time);
  const read = (type: Intl.DateTimeFormatPartTypes) => Number(parts.find((part) => part.type === type)?.value);
  return Date.UTC(read('year'), read('month') - 1, read('day'), read('hour'), read('minute'), read('second'));
}

/** Reads the stored form as UTC and anything else as ISO 8601. Gives an invalid date for what cannot be read. */
export function parseSqlTimestamp(text: string | null | undefined): Date {
  if (!text) return new Date(Number.NaN);
  return new Date(/^\d{4}-\d{2}-\d{2} /.test(text) ? `${text.replace(' ', 'T')}Z` : text);
}

/** Exactly "YYYY-MM-DD", whether or not the calendar has such a day. */
export function hasDateForm(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}

/** Exactly "YYYY-MM-DD", and a day that the calendar has. */
export function isValidBusinessDate(value: unknown): value is string {
  if (!hasDateForm(value)) return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && calendarDate(time) === value;
}

/** Negative when `to` is the earlier date. */
export function daysBetween(from: string, to: string): number {
  return Math.round((Date.parse(to) - Date.parse(from)) / DAY_MS);
}
