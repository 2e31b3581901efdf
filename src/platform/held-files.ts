import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../rules/errors.ts';
import { isOneOf } from '../rules/fields.ts';

/**
 * Windows refuses to rename or delete a file while another program has it open. A virus scanner or a cloud folder lets go
 * within seconds, so such changes are tried again.
 */

const FIRST_PAUSE_MS = 25;
const PATIENCE_MS = 4000;
/** Nothing ever wakes who waits on it. */
const SLEEP = new Int32Array(new SharedArrayBuffer(4));

/** How much longer to wait. Changes that belong together share one, so that their waits do not add up. */
export interface Patience {
  leftMs: number;
}

export function newPatience(leftMs = PATIENCE_MS): Patience {
  return { leftMs };
}

/** The whole register waits, so this is only for what must not be left half done. */
export function patiently(change: () => void, patience = newPatience()): void {
  for (let tries = 1; ; tries++) {
    try {
      change();
      return;
    } catch (error) {
      Atomics.wait(SLEEP, 0, 0, nextPause(error, tries, patience));
    }
  }
}

/** The same without holding up the register. */
export async function onceFree(change: () => Promise<void>): Promise<void> {
  const patience = newPatience();
  for (let tries = 1; ; tries++) {
    try {
      return await change();
    } catch (error) {
      await delay(nextPause(error, tries, patience));
    }
  }
}

/** Throws the error when waiting does not help, or no longer. */
function nextPause(error: unknown, tries: number, patience: Patience): number {
  const mayPass = process.platform === 'win32' && isOneOf(['EBUSY', 'EPERM', 'EACCES'], errorCode(error));
  if (!mayPass || patience.leftMs <= 0) throw error;
  const pause = FIRST_PAUSE_MS * tries;
  patience.leftMs -= pause;
  return pause;
}
