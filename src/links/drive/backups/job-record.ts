import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readRestoreIntent, writeJsonDurably } from '../../../backup/boundary/intent.ts';
import { ignoringFailure } from '../../../backup/failures.ts';
import { getDatabaseReplacementJournal } from '../../../db/replacement/journal.ts';
import { now } from '../../../db/timestamps.ts';
import { host } from '../../../platform/host.ts';
import { fieldsOf, parseJson } from '../../../rules/fields.ts';
import type { DriveErrorCode } from '../errors.ts';
import { safeId, store, stored } from '../settings.ts';

export const BACKUP_KINDS = ['automatic', 'manual'] as const;
export type BackupKind = (typeof BACKUP_KINDS)[number];

/** The current or last job, which the screen polls. A new one replaces it. */
export interface DriveJob {
  readonly id: string;
  readonly operation: 'backup' | 'restore';
  readonly kind?: BackupKind;
  readonly state:
    | 'queued'
    | 'snapshot_created'
    | 'uploading'
    | 'retention_pending'
    | 'restoring'
    | 'offline_pending'
    | 'succeeded'
    | 'failed'
    | 'cancelled';
  readonly bytes_sent?: number;
  readonly total_bytes?: number;
  readonly remote_id?: string;
  readonly error_code?: DriveErrorCode;
  readonly updated_at: string;
}

export function readJob(): DriveJob | undefined {
  return parseJob(stored('google_drive_job'));
}

export function writeJob(job: Omit<DriveJob, 'updated_at'>): void {
  store({ google_drive_job: { ...job, updated_at: now() } });
}

export function getJob(id: string): DriveJob | undefined {
  return [readJob(), readRestoreOutcome()].find((job) => job?.id === id);
}

/** A restore replaces the database that holds its job record, so its outcome is read from files on disk. */
export function readRestoreOutcome(): DriveJob | undefined {
  return readRestoreJobResult() ?? readCommittedRestoreJobResult();
}

export function persistRestoreJobResult(job: DriveJob): void {
  writeJsonDurably(resultPath(), job, 'Could not durably record restore job result');
}

export function clearRestoreJobResult(): void {
  ignoringFailure(() => rmSync(resultPath(), { force: true }));
}

function readRestoreJobResult(): DriveJob | undefined {
  try {
    return parseJob(readFileSync(resultPath(), 'utf8'));
  } catch {
    return undefined;
  }
}

function readCommittedRestoreJobResult(): DriveJob | undefined {
  const { job_id: id } = readRestoreIntent();
  if (!safeId(id) || getDatabaseReplacementJournal()?.phase !== 'committed') return undefined;
  return { id, operation: 'restore', state: 'succeeded', updated_at: new Date().toISOString() };
}

function parseJob(text: string): DriveJob | undefined {
  const job = parseJson(text);
  return isJob(job) ? job : undefined;
}

function isJob(value: unknown): value is DriveJob {
  const { id, operation, state } = fieldsOf(value);
  return [id, operation, state].every((member) => typeof member === 'string');
}

function resultPath(): string {
  return join(host().dataDir, 'google-drive-restore-result.json');
}
