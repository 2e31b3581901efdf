import type { Database } from 'better-sqlite3';
import { errorCode, errorMessage } from '../rules/errors.ts';
import { openSqlite } from './sqlite.ts';
import { assertWritable, StartupError } from './startup-error.ts';

/** Kept for the life of the process: a garbage-collected connection would release its lock. */
const heldLocks: Database[] = [];

/**
 * Takes an operating-system lock on the file, so that even a killed process leaves none behind.
 * Node has no portable file lock of its own; an exclusive SQLite transaction is one.
 */
export function acquireFileLock(path: string): boolean {
  // SQLite opens a file that it may not write to as read-only, and then reports success without the exclusive lock.
  assertWritable(path);
  let lock: Database | undefined;
  try {
    lock = openSqlite(path, { timeout: 0 });
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock?.close();
    if (errorCode(error) === 'SQLITE_BUSY') return false;
    if (error instanceof StartupError) throw error;
    throw new StartupError(
      `Cannot use the lock file ${path} (${errorMessage(error)}). It holds no data: make sure that no register runs on this folder, delete the file, and start again.`,
      { cause: error },
    );
  }
  heldLocks.push(lock);
  return true;
}
