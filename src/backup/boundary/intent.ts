import { randomBytes } from 'node:crypto';
import { lstatSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getDatabase } from '../../db/connection.ts';
import { requireFolderSynced } from '../../db/replacement/files.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { patiently } from '../../platform/held-files.ts';
import { host } from '../../platform/host.ts';
import { fieldsOf, parseJson, textOrUndefined } from '../../rules/fields.ts';
import { ignoringFailure } from '../failures.ts';

/** The record on disk that a replacement is under way, so that a crash cannot leave Drive bound to another database. */
export interface RestoreInvalidationIntent {
  /** Of the Drive restore that opened the boundary. */
  job_id?: string;
  /** The account that the database was bound to, if it could be read. */
  database_account_subject?: string | null;
}

function intentPath(): string {
  return join(host().dataDir, 'google-drive-restore.pending');
}

/** Also true when the file cannot be checked. */
export function restoreIntentExists(): boolean {
  try {
    return lstatSync(intentPath(), { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/** As much of it as can be read. */
export function readRestoreIntent(): RestoreInvalidationIntent {
  try {
    const { job_id, database_account_subject: subject } = fieldsOf(parseJson(readFileSync(intentPath(), 'utf8')));
    return {
      job_id: textOrUndefined(job_id),
      database_account_subject: subject === null || typeof subject === 'string' ? subject : undefined,
    };
  } catch {
    return {};
  }
}

export function writeRestoreIntent(jobId?: string): void {
  const { known, value } = databaseAccountSubject();
  const intent = { phase: 'prepared', job_id: jobId, database_account_subject: known ? value : undefined };
  writeJsonDurably(intentPath(), intent, 'Could not durably record restore invalidation intent');
}

export function removeRestoreIntent(): void {
  patiently(() => rmSync(intentPath(), { force: true }));
  requireFolderSynced(host().dataDir, 'Could not durably clear restore invalidation intent');
}

/** The Google account that the live database is bound to; not known while the database cannot be read. */
export function databaseAccountSubject(): { known: boolean; value: string | null } {
  try {
    const subject = getSettingValue('google_drive_account_subject', getDatabase());
    return { known: true, value: subject?.trim() ? subject : null };
  } catch {
    return { known: false, value: null };
  }
}

/** Writes the file atomically. Throws the `notDurable` message when a power cut could still lose the write. */
export function writeJsonDurably(path: string, content: object, notDurable: string): void {
  const temporary = `${path}.tmp-${randomBytes(4).toString('hex')}`;
  try {
    writeFileSync(temporary, JSON.stringify(content), { mode: 0o600, flag: 'wx', flush: true });
    patiently(() => renameSync(temporary, path));
  } catch (error) {
    ignoringFailure(() => rmSync(temporary, { force: true }));
    throw error;
  }
  requireFolderSynced(dirname(path), notDurable);
}
