/*
 * Turns an error from the start-up or the restore command into advice for the owner. It tries
 * errors that carry their own wording first, then paths that cannot be used, then SQLite and disk
 * codes along the chain of causes. When nothing matches, the callers fall back to the error
 * itself.
 */
import { SchemaVersionMismatchError } from '../db/migrations/runner.ts';
import { getBackupDir, getDbPath } from '../db/paths.ts';
import { StartupError } from '../platform/startup-error.ts';
import { errorCode, errorMessage } from '../rules/errors.ts';
import { fieldsOf, isOneOf, toText } from '../rules/fields.ts';

const UNUSABLE_PATH_CODES = ['EACCES', 'EPERM', 'EROFS', 'EEXIST', 'ENOTDIR'];

/** One line for a failure that the owner can fix. Undefined for any other, which is reported with its stack. */
export function explainStartupFailure(error: unknown): string | undefined {
  if (error instanceof StartupError) return error.message;
  if (error instanceof SchemaVersionMismatchError || errorCode(error) === 'ERR_DATABASE_MISSING') return toText(error);
  const { path } = fieldsOf(error);
  // Tested before the causes, because such an error names the path that failed, which need not be
  // the database's.
  if (typeof path === 'string' && isOneOf(UNUSABLE_PATH_CODES, errorCode(error))) {
    return `Cannot use ${path} (${errorCode(error)}). Move away what is in its place, or give this user the right to write there, and start again.`;
  }
  // The advice comes from the first cause with a known code, but the message shown stays that of
  // the outermost error.
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const advice = adviceFor(errorCode(cause) ?? '');
    if (advice) return `Cannot open the database ${getDbPath()} (${errorMessage(error)}). ${advice}`;
  }
  return undefined;
}

/** SQLite's codes may carry a suffix, as in "SQLITE_READONLY_DIRECTORY". */
function adviceFor(code: string): string | undefined {
  if (/^SQLITE_(NOTADB|CORRUPT)/.test(code)) {
    return `It is damaged. Move it away with its -wal, -shm and -journal files and any mirel-*-recovery-* files in ${getBackupDir()}, copy a backup to this path (from that folder or the daily backups), and start again.`;
  }
  if (/^SQLITE_(READONLY|CANTOPEN|PERM)/.test(code)) {
    return 'Give this user the right to read and write the file and its folder, and start again.';
  }
  // SQLITE_IOERR_WRITE matches by its prefix; ENOSPC, a file system code, must match whole.
  if (/^SQLITE_(FULL|IOERR)|^ENOSPC$/.test(code)) return 'Check the disk and its free space, and start again.';
  if (/^SQLITE_BUSY/.test(code)) return 'Close the other program that uses it, and start again.';
  return undefined;
}
