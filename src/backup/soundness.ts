import { getCurrentSchemaVersion } from '../db/connection.ts';
import { readDatabaseFile } from '../db/replacement/file-health.ts';
import { log } from '../platform/log.ts';
import { seam } from '../platform/seam.ts';
import { errorCode, errorMessage } from '../rules/errors.ts';
import { toText } from '../rules/fields.ts';

/** What a check found in a copy of the database. A copy that has not been checked has none. */
export type Soundness = 'sound' | 'damaged';

/**
 * The copies to remove, of a list that begins with the newest: it keeps the newest sound ones and as many unchecked ones,
 * and of the damaged ones, for the latest sales, only the newest. So no sound copy gives way to another kind.
 */
export function findSurplusCopies<T extends { readonly soundness?: Soundness }>(copies: T[], limit: number): T[] {
  const found = (soundness?: Soundness) => copies.filter((copy) => copy.soundness === soundness);
  return [...found('sound').slice(limit), ...found('damaged').slice(1), ...found().slice(limit)];
}

/** Whether a database file is undamaged. That takes reading all of it, so it never happens on the event loop. */
export const fileCheck = seam<(path: string, signal: AbortSignal) => Promise<boolean>>('the check of backups');

/** Never fails: undefined when the check is cancelled or cannot be run. */
export async function findSoundness(path: string, signal: AbortSignal): Promise<Soundness | undefined> {
  try {
    return (await fileCheck.get()(path, signal)) ? 'sound' : 'damaged';
  } catch (error) {
    if (!signal.aborted) log.warn(`[DB] Could not check ${path} for damage: ${errorMessage(error)}`);
    return undefined;
  }
}

/**
 * The check itself, for a reader process. It fails when the file cannot be examined, for instance because another program
 * has locked it: a copy must not be taken for a damaged one then.
 */
export function isUndamagedCopy(path: string): boolean {
  try {
    // To SQLite, an emptied file is a database without tables, and in order.
    return readDatabaseFile(
      path,
      (db) => getCurrentSchemaVersion(db) > 0 && db.pragma('main.integrity_check', { simple: true }) === 'ok',
    );
  } catch (error) {
    // The last is how SQLite reports a full-text table that it cannot open.
    if (/^SQLITE_(CORRUPT|NOTADB|ERROR)/.test(toText(errorCode(error)))) return false;
    throw error;
  }
}
