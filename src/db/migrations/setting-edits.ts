import type { Database } from 'better-sqlite3';
import { now } from '../timestamps.ts';

// The settings store works on the live connection; a step may be running on another.

/** A setting's value; undefined when the row is missing or holds no text. */
export function readSetting(db: Database, key: string): string | undefined {
  const value = db.prepare('SELECT value FROM settings WHERE key = ?').pluck().get(key);
  return typeof value === 'string' ? value : undefined;
}

/** Inserts the settings that have no row yet; a stored value always stays. */
export function seedSettings(db: Database, values: Record<string, string>): void {
  const insert = db.prepare('INSERT OR IGNORE INTO settings (key, value, updated_at) VALUES (?, ?, ?)');
  for (const [key, value] of Object.entries(values)) insert.run(key, value, now());
}

export function overwriteSetting(db: Database, key: string, value: string): void {
  db.prepare(
    `INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
  ).run(key, value, now());
}

/** The setting's value, after storing a new one when it is missing or empty. */
export function ensureSetting(db: Database, key: string, make: () => string): string {
  const stored = readSetting(db, key);
  if (stored) return stored;
  const value = make();
  overwriteSetting(db, key, value);
  return value;
}

export function deleteSettings(db: Database, keys: readonly string[]): void {
  const remove = db.prepare('DELETE FROM settings WHERE key = ?');
  for (const key of keys) remove.run(key);
}
