import Database from 'better-sqlite3';
import { errorCode } from '../rules/errors.ts';

/** Referenced for the life of the process: a collected connection would give its lock up. */
const heldLocks: Database.Database[] = [];

/**
 * Takes an operating-system lock on the file, so that even a killed process leaves none behind.
 * Node has no portable file lock of its own; an exclusive SQLite transaction is one.
 */
export function acquireFileLock(path: string): boolean {
  const lock = new Database(path, { timeout: 0 });
  try {
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if (errorCode(error) === 'SQLITE_BUSY') return false;
    throw error;
  }
  heldLocks.push(lock);
  return true;
}
