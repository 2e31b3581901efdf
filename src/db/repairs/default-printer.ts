import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { currentConnection } from '../connection.ts';
import { sql, sqlValue } from '../sql.ts';
import { now } from '../timestamps.ts';

/** If several printers are the default, keeps the one changed last, but never the placeholder of older builds. */
export function autoRepairDefaultPrinter(): void {
  try {
    const db = currentConnection();
    const [kept, ...others] = sqlValue<string>(
      `SELECT id FROM printers WHERE is_default = 1
       ORDER BY (id IS 'printer-1' AND name IS 'Thermal Printer'), COALESCE(updated_at, created_at, '') DESC,
         COALESCE(created_at, '') DESC, name COLLATE NOCASE, id`,
      db,
    ).all();
    if (kept === undefined || others.length === 0) return;
    sql('UPDATE printers SET is_default = 0, updated_at = ? WHERE is_default = 1 AND id IS NOT ?', db).run(now(), kept);
    log.info(`[DB] auto-repaired default printers; kept ${kept}`);
  } catch (error) {
    log.error('[DB] autoRepairDefaultPrinter failed:', errorMessage(error));
  }
}
