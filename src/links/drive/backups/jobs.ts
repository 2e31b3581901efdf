import { randomUUID } from 'node:crypto';
import { replacementBoundary } from '../../../backup/boundary/boundary.ts';
import { ignoringFailure } from '../../../backup/failures.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { classifyDriveError, DriveError, fail, logDriveFailure } from '../errors.ts';
import { isWarningAcknowledged } from '../preferences.ts';
import { driveQueue } from '../queue.ts';
import { isRevocationUnconfirmed, safeId, store, stored } from '../settings.ts';
import { recordBackupFailure, runBackup } from './backup-run.ts';
import { type DriveJob, readJob, readRestoreOutcome, writeJob } from './job-record.ts';
import { isTime, PAUSING_CODES, readPendingUpload, storePendingUpload } from './pending-upload.ts';
import { runRestore } from './restore-run.ts';
import { isRetentionPending, RETENTION_OWED } from './retention.ts';

/** Backups and restores that the owner asks for. They outlive the request, and one runs at a time. */

export const DRIVE_RESTORE_CONFIRMATION = 'EMCWVLG JQVHGN UNSOI IZHDSR';

const CANCELLABLE_STATES = ['queued', 'snapshot_created', 'uploading', 'restoring'];

export function startBackupJob(): void {
  requireFreeLink();
  if (!isWarningAcknowledged()) fail('warning_acknowledgement_required');
  if (readPendingUpload()?.kind === 'automatic') fail('conflict');
  startJob({ operation: 'backup', kind: 'manual' }, (signal, jobId) => runBackup(signal, 'manual', jobId));
}

export function startRestoreJob(fileId: unknown, expectedSha256: unknown): void {
  if (!safeId(fileId)) fail('restore_validation_failed');
  requireFreeLink();
  startJob({ operation: 'restore' }, (signal, jobId) => runRestore(signal, jobId, { fileId, expectedSha256 }));
}

/** A snapshot that has been taken stays, and the schedule sends it later. */
export function cancelJob(jobId: string): void {
  const job = readJob();
  if (job?.id !== jobId) fail('unknown');
  if (!CANCELLABLE_STATES.includes(job.state)) fail('conflict');
  const wasRunning = driveQueue.abortJob(jobId) && job.state !== 'queued';
  const keepsSnapshot = wasRunning && job.operation === 'backup' && readPendingUpload() !== undefined;
  const state = keepsSnapshot ? recordBackupFailure(new DriveError('cancelled')) : 'cancelled';
  writeJob({ ...job, state, error_code: 'cancelled' });
}

/** Settles the job that the last run of the process left unfinished. */
export function reconcilePersistedJob(): void {
  const job = readJob();
  if (!job || ![...CANCELLABLE_STATES, 'retention_pending'].includes(job.state)) return;
  if (job.operation === 'restore') {
    const outcome = readRestoreOutcome();
    writeJob(outcome?.id === job.id ? outcome : { ...job, state: 'failed', error_code: 'restore_failed' });
  } else if (job.state !== 'retention_pending') {
    writeJob({ ...job, ...reconcileUpload() });
  } else if (!isRetentionPending()) {
    store(RETENTION_OWED);
  }
}

function reconcileUpload(): Pick<DriveJob, 'state' | 'error_code'> {
  const pending = readPendingUpload();
  if (!pending) return { state: 'failed', error_code: 'unknown' };
  const lastError = stored('google_drive_last_error_code');
  if (isOneOf(PAUSING_CODES, lastError)) {
    storePendingUpload(pending, null);
    return { state: 'failed', error_code: lastError };
  }
  const retryAt = pending.next_retry_at || stored('google_drive_next_retry_at');
  storePendingUpload(pending, isTime(retryAt) ? retryAt : undefined);
  return { state: 'offline_pending', error_code: 'unknown' };
}

function requireFreeLink(): void {
  if (replacementBoundary.restoreInvalidationActive()) fail('conflict');
  if (isRevocationUnconfirmed()) fail('not_connected');
  if (driveQueue.isBusy) fail('conflict');
}

function startJob(
  subject: Pick<DriveJob, 'operation' | 'kind'>,
  run: (signal: AbortSignal, jobId: string) => Promise<void>,
): void {
  const jobId = randomUUID();
  writeJob({ id: jobId, ...subject, state: 'queued' });
  driveQueue
    .queueOperation((signal) => run(signal, jobId), { jobId })
    .catch((error) => ignoringFailure(() => finalizeQueuedJob(jobId, error)));
}

/** For a job that the queue refused to run. A job that ran has recorded its own outcome. */
function finalizeQueuedJob(jobId: string, error: unknown): void {
  const job = readJob();
  if (job?.id !== jobId || job.state !== 'queued') return;
  const failure = classifyDriveError(error);
  const { code } = failure;
  logDriveFailure(job.operation === 'backup' ? 'Backup' : 'Restore', failure);
  writeJob({ ...job, state: code === 'cancelled' ? 'cancelled' : 'failed', error_code: code });
}
