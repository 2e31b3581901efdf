import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { syncFile } from '../../platform/atomic-file.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import { errorMessage } from '../../rules/errors.ts';
import { stampBackupFile } from '../backup-stamp.ts';
import { removeDatabaseFiles, requireFolderSynced, writeWhole } from '../replacement/files.ts';

export interface BackupDestination {
  /** The managed backups folder; created when missing. */
  backupDir: string;
  /** The release number stamped into the backup. */
  appVersion: string;
}

/** Writes a restorable copy of the database and flushes it to disk. On a failure it throws and leaves no file. */
export function syncBackupBeforeMigration(
  db: Database,
  from: number,
  to: number,
  { backupDir, appVersion }: BackupDestination,
): void {
  const path = join(backupDir, `mirel-backup-${fileNameTime(new Date())}-pre-v${from}-to-v${to}.db`);
  try {
    mkdirSync(backupDir, { recursive: true });
    writeWhole(path, (unfinished) => {
      // SQLite makes the copy: opening and closing the live file from outside would drop this process's locks on it.
      if (existsSync(db.name)) db.prepare('VACUUM INTO ?').run(unfinished);
      else writeFileSync(unfinished, '');
      stampBackupFile(unfinished, from, appVersion);
      syncFile(unfinished);
    });
    requireFolderSynced(backupDir, 'Could not durably persist pre-migration backup');
  } catch (cause) {
    const reason = errorMessage(cause);
    log.error('[DB] Auto-backup before migration failed:', reason);
    removeDatabaseFiles(path);
    throw new Error(`Pre-migration backup failed; refusing to migrate the database: ${reason}`, { cause });
  }
  log.info(`[DB] Auto-backup before migrating v${from} → v${to} created at ${path}`);
}
