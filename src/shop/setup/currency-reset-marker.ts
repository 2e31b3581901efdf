import { sql, sqlValue } from '../../db/sql.ts';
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

export function clearPendingCurrencyReset(): void {
  sql('DELETE FROM _mirel_meta WHERE key = ?').run(MARKER_KEY);
}

/** Most databases do not even have the table. */
function readMarker(): unknown {
  try {
    return sqlValue('SELECT value FROM _mirel_meta WHERE key = ?').get(MARKER_KEY);
  } catch {
    return undefined;
  }
}
