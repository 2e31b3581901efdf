/*
 * Decides how a backup is restored and passes it to the matching routine. restoreBackup stages a
 * copy of the source, lets restoreStaged work on that copy, and discards it whatever the outcome.
 * restoreStaged reads the two versions that the copy carries, captures the live state, and
 * compares versions to choose between a direct and a data-only restore. Refusals are returned on
 * the same attempt record, which gains the backup's version once that is known.
 */
import { getCurrentSchemaVersion, getDatabase } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { readDatabaseFile } from '../../db/replacement/file-health.ts';
import { log } from '../../platform/log.ts';
import { parseCanonicalSchemaVersion } from '../../rules/backup-names.ts';
import { reasonOf } from '../failures.ts';
import { readStamp } from '../files/stamp.ts';
import { captureLiveState } from '../live-state/live-state.ts';
import { captureRestoreOutboxState } from '../live-state/outboxes.ts';
import { dataOnlyRestore } from './data-only.ts';
import { directRestore } from './direct.ts';
import { notRestored, type RestoreAttempt, type RestoreResult } from './result.ts';
import { materializeRestoreSource, type StagedSource } from './staging.ts';

interface SourceVersions {
  /** Undefined without a stamp; 0 for one that is malformed. */
  readonly stamp: number | undefined;
  /**
   * The version found in the SQLite file itself. The choice of restore goes by this one; a stamp
   * only has to agree with it.
   */
  readonly header: number;
}

/**
 * Replaces the shop's data with a backup's: the whole file when the schema versions agree, and otherwise the tables and
 * columns that both have. The caller holds the maintenance lock, inside the replacement boundary. A backup that is
 * refused gives a failed result; a swap that went wrong is undone and throws.
 */
export function restoreBackup(sourcePath: string, forceDirect = false, signal?: AbortSignal): RestoreResult {
  throwIfDatabaseMaintenanceAborted(signal);
  log.info('[DB] restoreBackup: Starting restore from:', sourcePath);
  const unread: RestoreAttempt = {
    mode: forceDirect ? 'direct' : 'data_only',
    backupSchemaVersion: 0,
    currentSchemaVersion: getCurrentSchemaVersion(),
  };

  let staged: StagedSource;
  try {
    staged = materializeRestoreSource(sourcePath);
  } catch (error) {
    // Only a failure to stage the source becomes a result here. An abort, or an error thrown
    // during the restore itself, travels on to the caller.
    return notRestored(unread, reasonOf(error, 'Invalid restore source'));
  }
  try {
    return restoreStaged(staged.path, unread, signal);
  } finally {
    staged.discard();
  }
}

function restoreStaged(path: string, unread: RestoreAttempt, signal?: AbortSignal): RestoreResult {
  const versions = readVersions(path);
  if (!versions) return notRestored(unread, 'Restore source is not a readable Mirel database file');
  const { stamp, header } = versions;
  const current = unread.currentSchemaVersion;
  // A missing stamp and a malformed one both fall back to the header: no stamp with header 12 is
  // reported as 12. Stamp 11 with header 12 is reported as 11 and refused below.
  const attempt = { ...unread, backupSchemaVersion: stamp || header };

  const db = getDatabase();
  // Captured while the live database is still in place, because a direct restore closes it and
  // replaces its file before merging this state back.
  const liveState = { ...captureLiveState(db), outboxes: captureRestoreOutboxState(db) };
  log.info(`[DB] Backup schema version: ${attempt.backupSchemaVersion}, SQLite: ${header}, Current: ${current}`);

  // A backup without a stamp passes on its header alone. The test for 0 is needed of its own: a
  // malformed stamp would otherwise agree with a header of 0.
  if (stamp !== undefined && (stamp === 0 || stamp !== header)) {
    return notRestored(attempt, 'Backup schema metadata does not match the SQLite header');
  }
  // With a live schema of 12, a forced restore of version 13 stops here. Version 11 goes on to
  // directRestore, whose validation demands equal versions.
  if (attempt.mode === 'direct' && header > current) {
    return notRestored(
      attempt,
      `Direct restore rejected: backup schema v${header} is newer than supported schema v${current}`,
    );
  }
  // Equal versions make an unforced restore direct as well, so the mode is set anew for the result
  // to report what was done.
  if (attempt.mode === 'direct' || header === current) {
    return directRestore(path, { ...attempt, mode: 'direct' }, liveState, signal);
  }
  log.info('[DB] restoreBackup: Data-only restore (schema version mismatch)');
  return dataOnlyRestore(path, attempt, liveState, signal);
}

function readVersions(path: string): SourceVersions | undefined {
  try {
    return readDatabaseFile(path, (db) => {
      const stamped = readStamp(db).get('schema_version');
      const stamp = stamped === undefined ? undefined : (parseCanonicalSchemaVersion(stamped) ?? 0);
      return { stamp, header: getCurrentSchemaVersion(db) };
    });
  } catch {
    return undefined;
  }
}
