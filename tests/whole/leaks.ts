/*
 * Searches a reply for stack frames, SQL and engine messages, password hashes and two known
 * secrets, and names each find.
 */
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { PASSWORD } from '../support/shop.ts';

const INSIDES = [
  /\bat .+:\d+:\d+|node_modules|node:internal/,
  /SQLITE_|SqliteError|constraint failed|can only bind|no such (column|table)|\b(SELECT .+ FROM|INSERT INTO|UPDATE \w+ SET)\b/,
  /is not a function|is not iterable|Cannot (read|convert|destructure)|Maximum call stack/,
  /\$2[aby]\$\d\d\$/,
];

/** What an answer shows of the register's insides and secrets. */
export function leaksIn(text: string): string[] {
  // A secret without a value is dropped, as every text includes the empty string.
  const secrets = [PASSWORD, getSettingValue('jwt_secret')].filter((secret) => secret && text.includes(secret));
  return [...INSIDES.flatMap((pattern) => text.match(pattern)?.[0] ?? []), ...secrets].map((leak) => `shows "${leak}"`);
}
