import { log } from '../platform/log.ts';
import { seam } from '../platform/seam.ts';
import { errorMessage } from '../rules/errors.ts';

/** What a check found in a copy of the database. A copy that has not been checked has none. */
export type Soundness = 'sound' | 'damaged';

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
