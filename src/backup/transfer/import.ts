/*
 * Replaces or extends the live data with the rows of an export. Control runs from the outline
 * check through the replacement boundary and the maintenance lock to the safety backup, and only
 * then to one synchronous transaction. Inside it the live state is captured, the tables are
 * written, the captured state is merged back and the result is checked. A throw at any of those
 * steps rolls back the whole transaction.
 */
import type { Database } from 'better-sqlite3';
import { announceReplacement, getCurrentSchemaVersion, getDatabase } from '../../db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../db/maintenance/admission.ts';
import { getForeignKeyViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import type { RevokedTokenRow } from '../../db/rows/staff.ts';
import { clearGoogleDriveRestoreBinding } from '../../db/settings/settings-store.ts';
import { sql } from '../../db/sql.ts';
import { retireTempIndexes } from '../../db/temp-index.ts';
import { log } from '../../platform/log.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { completeReplacement, withReplacementBoundary } from '../boundary/replacement.ts';
import { rebuildSearchIndex, rebuildSequences } from '../derived-data.ts';
import { reportFailure } from '../failures.ts';
import { countNewViolations, enforceForeignKeys, enforcesForeignKeys } from '../foreign-keys.ts';
import { validateInventoryLedgerDatabase } from '../ledger/stored-ledger.ts';
import { captureLiveState, mergeLiveState } from '../live-state/live-state.ts';
import { withSafetyBackup } from '../safety-backup.ts';
import { findImportObjection } from './import-checks.ts';
import { type ImportRequest, rowsOf } from './import-request.ts';
import { writeTables } from './import-tables.ts';
import { restoreRedactedUserPlaceholders } from './placeholder-users.ts';

/** Reads an export into the live database, after a safety backup. One transaction makes it all or nothing. */
export async function importDatabase(request: ImportRequest, importerId: string, signal?: AbortSignal) {
  if (!request.isWellFormed) refuse(400, 'Invalid import file format');
  const importUnderLock = (lockSignal: AbortSignal) =>
    importUnlocked(request, importerId, lockSignal).catch((error) => {
      // A `Refusal` keeps its own status and message for the caller; any other error is reported
      // as a failed import.
      throw error instanceof Refusal ? error : reportFailure('[DB Import] Error:', error, 'Import failed');
    });
  return withReplacementBoundary(() => withDatabaseMaintenanceLock(importUnderLock, signal));
}

async function importUnlocked(request: ImportRequest, importerId: string, signal: AbortSignal) {
  const db = getDatabase();
  const { schemaVersion, isVersionMismatch } = request;
  const currentSchemaVersion = getCurrentSchemaVersion();
  if (isVersionMismatch) {
    log.info(
      `[DB Import] Version mismatch: import v${schemaVersion} vs current v${currentSchemaVersion}. Using data-only merge.`,
    );
  }
  // Comes before the backup, so a document with an objection is turned down with nothing written.
  const objection = findImportObjection(db, request);
  if (objection) refuse(400, objection);

  const { backup, placeholderUsersCreated } = await withSafetyBackup(signal, (backup) => {
    // `immediate` takes SQLite's write lock at the start instead of at the first write.
    const write = () => db.transaction(writeDocument).immediate(db, request, importerId, signal);
    // SQLite ignores a change of foreign-key enforcement inside a transaction, so the switch has
    // to surround it.
    return { backup, placeholderUsersCreated: withoutForeignKeys(db, write) };
  });
  // Reached only after the commit, so a failed import does not abort work that waits on
  // `replacementSignal`.
  announceReplacement();
  return {
    success: true,
    message: isVersionMismatch
      ? 'Data imported with schema compatibility (some fields may be missing)'
      : 'Database imported successfully',
    backup,
    schemaVersionMismatch: isVersionMismatch,
    importedSchemaVersion: schemaVersion,
    currentSchemaVersion,
    placeholderUsersCreated,
    ...completeReplacement(),
  };
}

/** Gives the number of placeholder accounts that it made. */
function writeDocument(db: Database, request: ImportRequest, importerId: string, signal: AbortSignal): number {
  // Unlike a restore, an import fails when this table is damaged: it is not meant to repair a database.
  const revocations = sql<RevokedTokenRow>('SELECT token_hash, expires_at, revoked_at FROM revoked_tokens', db).all();
  // Taken before the first write, so that violations the database already had do not count against
  // the document.
  const baseline = getForeignKeyViolationKeys(db);
  // Must be read before `writeTables`, which empties the tables it carries when the import is
  // replacing.
  const liveState = captureLiveState(db, revocations);

  retireTempIndexes(db);
  writeTables(db, request, importerId, signal);
  // With live accounts a and b, and an export of b and c without passwords, only c can get a
  // placeholder.
  const liveIds = new Set(liveState.users.map(({ id }) => id));
  const placeholders = restoreRedactedUserPlaceholders(db, rowsOf(request.tables, 'users'), liveIds);
  if (placeholders > 0) {
    log.info(`[DB Import] Created ${placeholders} inactive placeholder user(s) for redacted exported accounts`);
  }
  mergeLiveState(db, liveState);

  // Both checks run after the merge, so they judge the final rows, and still inside the
  // transaction, so a throw undoes them.
  const problem = validateInventoryLedgerDatabase(db);
  if (problem) throw new Error(`Import would violate the inventory ledger: ${problem}`);
  const violations = countNewViolations(db, baseline);
  if (violations > 0) throw new Error(`Import would introduce ${violations} new foreign-key violation(s)`);
  clearGoogleDriveRestoreBinding(db);
  rebuildSequences(db);
  rebuildSearchIndex(db);
  return placeholders;
}

/** The document may list its tables in any order, so foreign keys are off and are checked once at the end. */
function withoutForeignKeys<T>(db: Database, work: () => T): T {
  // `work` must be synchronous: a promise would be returned unfinished, and enforcement would be
  // restored too early.
  const wasEnforcing = enforcesForeignKeys(db);
  enforceForeignKeys(db, false);
  try {
    return work();
  } finally {
    // Puts back the earlier setting, even after a throw, instead of assuming that it was on.
    enforceForeignKeys(db, wasEnforcing);
  }
}
