import { withTxn } from '../../db/connection.ts';
import { upsertSettings } from '../../db/settings/settings-store.ts';
import type { Fields } from '../../rules/fields.ts';

/** Writes all the entries or none. An undefined entry leaves its setting as it is. */
export function saveSettings(entries: Fields): void {
  withTxn(() => upsertSettings(entries));
}

/** The named fields of a request, to be stored as they were sent. */
export function asSent(fields: Fields, keys: readonly string[]): Fields {
  return Object.fromEntries(keys.map((key) => [key, fields[key]]));
}

/** Reads a switch that a client may send as a boolean, a number or a word. An absent one stays absent. */
export function boolFlag(value: unknown): 'true' | 'false' | undefined {
  if (value === undefined) return undefined;
  const on = typeof value === 'string' ? ['1', 'true', 'yes', 'on'].includes(value.toLowerCase()) : Boolean(value);
  return on ? 'true' : 'false';
}
