import { sql, sqlValue } from '../../db/sql.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';

const MARKER_KEY = 'currency_reset_pending';

/** What a change of currency leaves for the setup that follows it: the menu was kept, so nothing is to be seeded. */
export interface PendingCurrencyReset {
  country: string;
  currency: string;
  timezone: string;
}

export function getPendingCurrencyReset(): PendingCurrencyReset | null {
  const { country, currency, timezone } = fieldsOf(parseJson(readMarker()));
  const complete = typeof country === 'string' && typeof currency === 'string' && typeof timezone === 'string';
  return complete ? { country, currency, timezone } : null;
}

export function markPendingCurrencyReset({ country, currency, timezone }: PendingCurrencyReset): void {
  sql('CREATE TABLE IF NOT EXISTS _mirel_meta (key TEXT PRIMARY KEY, value TEXT)').run();
  const marker = JSON.stringify({ country, currency, timezone });
  sql('INSERT OR REPLACE INTO _mirel_meta (key, value) VALUES (?, ?)').run(MARKER_KEY, marker);
}

export function clearPendingCurrencyReset(): void {
  sql('DELETE FROM _mirel_meta WHERE key = ?').run(MARKER_KEY);
}

/** Most databases do not even have the table. */
function readMarker(): unknown {
  return unlessUnreadable(() => sqlValue('SELECT value FROM _mirel_meta WHERE key = ?').get(MARKER_KEY));
}
