import { parseSqlTimestamp, sqlTimestamp, wallTimeAt } from '../rules/business-date.ts';

/** An instant as the database stores it: UTC, "YYYY-MM-DD HH:MM:SS", the form of SQLite's own CURRENT_TIMESTAMP. */
export function toDbTimestamp(instant: Date | number): string {
  return sqlTimestamp(Number(instant));
}

export function now(): string {
  return toDbTimestamp(Date.now());
}

/** Reads the stored form as UTC and anything else as ISO 8601. Gives an invalid date for what cannot be read. */
export function parseDbTimestamp(text: string | null | undefined): Date {
  return parseSqlTimestamp(text);
}

/** A stored timestamp converted to the store's local time, in the same format. Empty when it cannot be read. */
export function storeLocalTimestamp(stored: string | null, timezone: string): string {
  const time = parseDbTimestamp(stored).getTime();
  return Number.isNaN(time) ? '' : sqlTimestamp(wallTimeAt(time, timezone));
}

export function utcTodayDate(): string {
  return now().slice(0, 10);
}

/** The start of a window that ends now, in the stored form. */
export function ago(ms: number): string {
  return toDbTimestamp(Date.now() - ms);
}
