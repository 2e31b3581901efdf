import type { Database } from 'better-sqlite3';
import { log } from '../platform/log.ts';
import { errorMessage } from '../rules/errors.ts';
import { currentConnection, isDatabaseOpen } from './connection.ts';
import { sql, sqlValue } from './sql.ts';

export type DbHealth = { ok: true } | { ok: false; error: string };

const LOGGED_VIOLATIONS = 5;

/** The result of the integrity check, kept for each connection. */
const integrityErrors = new WeakMap<Database, string>();

export function getDbHealth(): DbHealth {
  if (!isDatabaseOpen()) return { ok: false, error: 'Database not initialized' };
  const issues = integrityErrors.get(currentConnection());
  return issues === undefined ? { ok: true } : { ok: false, error: `Database integrity error: ${issues}` };
}

/** Never throws: a shop can go on selling from a damaged file, and needs the register running to restore a backup. */
export function runStartupIntegrityCheck(): void {
  const db = currentConnection();
  try {
    checkIntegrity(db);
    checkForeignKeys(db);
  } catch (error) {
    log.error('[DB] Startup integrity check failed:', errorMessage(error));
  }
}

function checkIntegrity(db: Database): void {
  let issues: string[];
  try {
    issues = sqlValue<string>('PRAGMA integrity_check', db)
      .all()
      .filter((row) => row !== 'ok');
  } catch (error) {
    // This is how SQLite reports a page that is too damaged to be described.
    integrityErrors.set(db, errorMessage(error));
    throw error;
  }
  if (issues.length === 0) {
    log.info('[DB] integrity_check: ok');
    return;
  }
  log.error('[DB] ⚠ integrity_check reported issues:', issues.join('; '));
  integrityErrors.set(db, issues.join('; '));
}

function checkForeignKeys(db: Database): void {
  const violations = sql<object>('PRAGMA foreign_key_check', db).all();
  if (violations.length === 0) log.info('[DB] foreign_key_check: clean');
  else log.error(`[DB] ⚠ ${violations.length} foreign-key violation(s):`, violations.slice(0, LOGGED_VIOLATIONS));
}
