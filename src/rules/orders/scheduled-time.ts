/**
 * Staff give a kitchen time as a reading of the store's clock; it is kept as an instant, so that a later change of the
 * store's zone changes how it is shown and never when it falls due.
 */
import { parseSqlTimestamp, sqlTimestamp, wallTimeAt } from '../business-date.ts';
import { MINUTE_MS } from '../durations.ts';
import { trimmedText } from '../fields.ts';
import { dateFormatter } from '../regional/formatters.ts';
import { isValidTimeZone } from '../regional/time-zones.ts';

export type ScheduledTimeFault =
  | 'INVALID_TIMEZONE'
  | 'INVALID_FORMAT'
  | 'INVALID_CALENDAR_DATE'
  | 'DST_NONEXISTENT_TIME'
  | 'DST_AMBIGUOUS_TIME'
  | 'PAST_SCHEDULED_TIME';

type ParsedScheduledTime =
  { ok: true; isoUtc: string; instantMs: number } | { ok: false; code: ScheduledTimeFault; message: string };

type Instant = Date | string | null | undefined;

const QUARTER_HOUR_MS = 15 * MINUTE_MS;
/** No zone is further from UTC than this. */
const OFFSET_REACH_MS = 16 * 60 * MINUTE_MS;
const SUGGESTION_GRID_MS = 5 * MINUTE_MS;
const SUGGESTION_TRIES = 12;

const WALL_CLOCK = /^(\d{4})-(\d{2})-(\d{2})[T ](\d{2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3}))?)?$/;

const DISPLAY_FIELDS = { year: 'numeric', month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/** The one future instant at which the zone's clock reads `input`. Never throws. */
export function parseScheduledForInput(input: unknown, timezone: unknown, nowMs = Date.now()): ParsedScheduledTime {
  const zone = trimmedText(timezone);
  if (!isValidTimeZone(zone)) return fault('INVALID_TIMEZONE', 'Store timezone is not configured or is invalid.');

  const text = trimmedText(input);
  if (!text) {
    return fault('INVALID_FORMAT', 'Scheduled kitchen release time must be a valid date and time (YYYY-MM-DDTHH:MM).');
  }
  const match = WALL_CLOCK.exec(text);
  if (!match) {
    return fault(
      'INVALID_FORMAT',
      'Scheduled kitchen release time must be formatted as YYYY-MM-DDTHH:MM in the store timezone.',
    );
  }

  const [, year, month, day, hour, minute, second = '00', fraction = ''] = match;
  const reading = `${year}-${month}-${day} ${hour}:${minute}:${second}`;
  const wallTime = Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour), Number(minute), Number(second));
  // A field that is out of range rolls over into the next one, and so reads back differently.
  if (sqlTimestamp(wallTime) !== reading) {
    return fault('INVALID_CALENDAR_DATE', 'Scheduled kitchen release date or time is not a valid calendar date.');
  }

  const label = reading.replace(/:00$/, '');
  const [instant, repeated] = instantsReading(wallTime, zone);
  if (instant === undefined) {
    return fault(
      'DST_NONEXISTENT_TIME',
      `Selected time (${label}) does not exist in store timezone ${zone} because clocks spring forward for daylight saving time. Choose a valid time before or after the transition.`,
    );
  }
  if (repeated !== undefined) {
    return fault(
      'DST_AMBIGUOUS_TIME',
      `Selected time (${label}) occurs twice in store timezone ${zone} when clocks fall back from daylight saving time. Choose an unambiguous time outside the repeated hour.`,
    );
  }

  const instantMs = instant + Number(fraction.padEnd(3, '0'));
  if (instantMs <= nowMs) {
    return fault(
      'PAST_SCHEDULED_TIME',
      'Scheduled kitchen release time must be in the future. Place an unscheduled order or use Release now for immediate kitchen preparation.',
    );
  }
  return { ok: true, isoUtc: new Date(instantMs).toISOString(), instantMs };
}

/**
 * "YYYY-MM-DDTHH:MM" on the zone's clock; empty for an unreadable instant or an unknown zone.
 * Exported for the screens.
 */
export function formatInstantForDateTimeInput(instant: Instant, timezone: unknown): string {
  const time = readInstant(instant);
  const zone = trimmedText(timezone);
  if (Number.isNaN(time) || !isValidTimeZone(zone)) return '';
  return sqlTimestamp(wallTimeAt(time, zone)).slice(0, -':00'.length).replace(' ', 'T');
}

/** Without a locale or a zone, the platform's own are used. Exported for the screens. */
export function formatScheduledInstantForDisplay(instant: Instant, timezone?: string, locale?: string): string {
  const time = readInstant(instant);
  if (Number.isNaN(time)) return '';
  const options = { ...DISPLAY_FIELDS, timeZone: timezone || undefined };
  try {
    return (locale ? dateFormatter(locale, options) : new Intl.DateTimeFormat(undefined, options)).format(time);
  } catch {
    return formatInstantForDateTimeInput(instant, timezone).replace('T', ' ');
  }
}

/**
 * A round time a little ahead that the parser accepts: it steps past an hour that the clocks repeat.
 * Exported for the screens.
 */
export function suggestFutureScheduleWallClock(timezone: unknown, nowMs = Date.now(), minutesAhead = 30): string {
  const earliest = nowMs + Math.max(SUGGESTION_GRID_MS, minutesAhead * MINUTE_MS);
  const first = Math.ceil(earliest / SUGGESTION_GRID_MS) * SUGGESTION_GRID_MS;
  for (let tries = 0; ; tries++) {
    const text = formatInstantForDateTimeInput(new Date(first + tries * QUARTER_HOUR_MS), timezone);
    if (!text || tries === SUGGESTION_TRIES || parseScheduledForInput(text, timezone, nowMs).ok) return text;
  }
}

/** Tries every offset that the zone has around the wall time: none fits a skipped hour, and two fit a repeated one. */
function instantsReading(wallTime: number, zone: string): number[] {
  const offsets = new Set<number>();
  for (let probe = wallTime - OFFSET_REACH_MS; probe <= wallTime + OFFSET_REACH_MS; probe += QUARTER_HOUR_MS) {
    offsets.add(wallTimeAt(probe, zone) - probe);
  }
  return [...offsets].map((offset) => wallTime - offset).filter((instant) => wallTimeAt(instant, zone) === wallTime);
}

function readInstant(instant: Instant): number {
  return (instant instanceof Date ? instant : parseSqlTimestamp(instant?.trim())).getTime();
}

function fault(code: ScheduledTimeFault, message: string): ParsedScheduledTime {
  return { ok: false, code, message };
}
