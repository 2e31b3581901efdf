import { sql } from '../../src/db/sql.ts';

/** The whole settings table, key to value. */
export function storedSettings(): Record<string, string | null> {
  const rows = sql<{ key: string; value: string | null }>('SELECT key, value FROM settings').all();
  return Object.fromEntries(rows.map(({ key, value }) => [key, value]));
}

/** The reply to a request, and the settings whose values it changed. */
export async function changesBy<Reply>(request: () => Promise<Reply>) {
  const before = storedSettings();
  const reply = await request();
  const changed = Object.fromEntries(Object.entries(storedSettings()).filter(([key, value]) => before[key] !== value));
  return { reply, changed };
}
