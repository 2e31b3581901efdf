import { bumpSettingsRevision, currentConnection } from '../connection.ts';
import { hasTable } from '../tables.ts';

const WATCHED_TABLES = ['settings', 'users'];
const WATCHED_EVENTS = { ai: 'INSERT', au: 'UPDATE', ad: 'DELETE' };

/** Raises the settings revision for every changed row, whoever writes it. TEMP triggers never reach the file. */
export function registerSettingsRevisionTriggers(db = currentConnection()): void {
  try {
    db.function('mirel_bump_settings_revision', () => {
      bumpSettingsRevision();
      return 0;
    });
  } catch {
    // The connection already has the function and is using it.
  }
  for (const table of WATCHED_TABLES.filter((name) => hasTable(db, name))) {
    for (const [suffix, event] of Object.entries(WATCHED_EVENTS)) {
      db.exec(
        `CREATE TEMP TRIGGER IF NOT EXISTS trg_${table}_revision_${suffix} AFTER ${event} ON main.${table}
         BEGIN SELECT mirel_bump_settings_revision(); END`,
      );
    }
  }
}
