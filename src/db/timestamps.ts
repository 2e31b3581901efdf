/** An instant as the database stores it: UTC, "YYYY-MM-DD HH:MM:SS", the form of SQLite's own CURRENT_TIMESTAMP. */
export function toDbTimestamp(instant: Date | number): string {
  return new Date(instant).toISOString().slice(0, 19).replace('T', ' ');
}

export function now(): string {
  return toDbTimestamp(Date.now());
}

/** Reads the stored form as UTC and anything else as ISO 8601. Gives an invalid date for what cannot be read. */
export function parseDbTimestamp(text: string | null | undefined): Date {
  if (!text) return new Date(Number.NaN);
  return new Date(/^\d{4}-\d{2}-\d{2} /.test(text) ? `${text.replace(' ', 'T')}Z` : text);
}

export function utcTodayDate(): string {
  return now().slice(0, 10);
}
