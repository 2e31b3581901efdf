import type { Database } from 'better-sqlite3';
import { envFlag } from '../../platform/environment.ts';
import { log } from '../../platform/log.ts';
import { getCurrentSchemaVersion } from '../connection.ts';
import { type BackupDestination, syncBackupBeforeMigration } from './pre-migration-backup.ts';
import { LATEST_SCHEMA_VERSION, MIGRATIONS } from './registry.ts';
import { tableSql } from './schema-edits.ts';
import { withoutStepLog } from './step-log.ts';

const RUNTIME_KDS_INDEX_MIN_SCHEMA_VERSION = 121;

/** Objects that the runner keeps in place outside the steps. A file that lacks one does not deviate from the schema. */
export const RUNTIME_ENSURED_SCHEMA_OBJECTS: ReadonlySet<string> = new Set(['index:idx_order_items_active_kds']);

/** The database was written by a newer build. `appVersion` is a schema version, not a release number. */
export class SchemaVersionMismatchError extends Error {
  override readonly name = 'SchemaVersionMismatchError';
  readonly dbVersion: number;
  readonly appVersion: number;

  constructor(dbVersion: number, appVersion: number) {
    super(
      `Database schema (v${dbVersion}) is newer than this app version supports (v${appVersion}). ` +
        'This usually means another device or a previous update already upgraded this database. ' +
        'Please update Pellic to the latest version before continuing.',
    );
    this.dbVersion = dbVersion;
    this.appVersion = appVersion;
  }
}

/**
 * Brings the shop's database to this build's version, after a durable backup when there is anything to do.
 * Foreign keys must be off: steps rebuild tables, and the pragma cannot be switched inside their transactions.
 */
export function runMigrations(db: Database, destination: BackupDestination): void {
  const target = LATEST_SCHEMA_VERSION;
  const current = supportedVersion(db, target);
  if (current === target) {
    ensureRuntimeIndexes(db, target);
    log.info(`[DB] Schema up to date (v${current})`);
    return;
  }
  log.info(`[DB] Schema: v${current} → v${target}`);
  log.info(`[DB] Triggering auto-backup before migrating v${current} → v${target}...`);
  syncBackupBeforeMigration(db, current, target, destination);
  applyPending(db, current, target, envFlag('HARBRIN_TEST_VERBOSE'));
}

/** Runs the same steps on a throwaway database, up to any version, without a backup or any log line. */
export function migrateReference(db: Database, target = LATEST_SCHEMA_VERSION): void {
  withoutStepLog(() => applyPending(db, supportedVersion(db, target), target, false));
}

/** The database's schema version. Throws when it is above the target. */
export function supportedVersion(db: Database, target = LATEST_SCHEMA_VERSION): number {
  const current = getCurrentSchemaVersion(db);
  if (current > target) throw new SchemaVersionMismatchError(current, target);
  return current;
}

/** One transaction per step, so a failure late in a long upgrade keeps the earlier work and the next start resumes. */
function applyPending(db: Database, current: number, target: number, verbose: boolean): void {
  for (const { version, name, up } of MIGRATIONS) {
    if (version <= current) continue;
    if (version > target) break;
    if (verbose) log.info(`[DB] Applying migration v${version}: ${name}`);
    db.transaction(() => {
      up(db);
      db.pragma(`user_version = ${version}`);
    })();
    if (verbose) log.info(`[DB] Migration v${version} complete`);
  }
  ensureRuntimeIndexes(db, target);
}

function ensureRuntimeIndexes(db: Database, target: number): void {
  if (target < RUNTIME_KDS_INDEX_MIN_SCHEMA_VERSION || db.readonly || !tableSql(db, 'order_items')) return;
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_order_items_active_kds ON order_items (status, order_id)
      WHERE status IN ('pending', 'preparing', 'ready')`);
}
