import { accessSync, constants } from 'node:fs';
import { errorCode } from '../rules/errors.ts';

/** A failure that the owner can fix. Its message is one line that names the path and says what to do. */
export class StartupError extends Error {}

/** Passes when nothing is at the path yet. */
export function assertWritable(path: string): void {
  try {
    accessSync(path, constants.R_OK | constants.W_OK);
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return;
    throw new StartupError(
      `Cannot write to ${path} (${errorCode(cause)}). Give this user the right to read and write it, and start again.`,
      { cause },
    );
  }
}
