import { isOneOf } from '../../../rules/fields.ts';
import { getAuthorizedClient } from '../account/authorization.ts';
import { resolveDestinationForUpload } from '../destinations.ts';
import {
  classifyDriveError,
  createDriveShutdownError,
  DriveError,
  fail,
  isMissingDestinationError,
  logDriveFailure,
} from '../errors.ts';
import { driveQueue } from '../queue.ts';
import { store } from '../settings.ts';
import { type BackupKind, type DriveJob, readJob, writeJob } from './job-record.ts';
import { PAUSING_CODES, type PendingUpload, readPendingUpload, storePendingUpload } from './pending-upload.ts';
import { isRetentionPending, RETENTION_OWED, trimBackups } from './retention.ts';
import { checkSnapshot, removeUploadedSnapshot, snapshotFromPending, takeSnapshot } from './snapshot.ts';
import { removeStagingFile } from './staging.ts';
import { uploadSnapshot } from './upload.ts';

type Report = (progress: Omit<DriveJob, 'id' | 'operation' | 'kind' | 'updated_at'>) => void;

/**
 * One backup: snapshot, upload, retention. Every step is recorded as it ends, so that the next run goes on from there.
 * A failure is recorded and not thrown, unless it is a cancellation or a conflict.
 */
export async function runBackup(signal: AbortSignal, requested: BackupKind, jobId?: string): Promise<void> {
  store({
    google_drive_last_attempt_at: new Date().toISOString(),
    google_drive_last_error_code: '',
    google_drive_next_retry_at: '',
  });
  const earlier = readPendingUpload();
  const kind = earlier?.kind ?? requested;
  const reportOutcome = reporterFor(jobId ?? unfinishedJobId(), kind);
  const reportProgress = reporterFor(jobId, kind);

  try {
    if (kind === 'automatic' && requested === 'manual') fail('conflict');
    if (!earlier) reportProgress({ state: 'snapshot_created' });
    const taken = earlier ? await snapshotFromPending(earlier, signal) : await takeSnapshot(kind, signal);
    const snapshot = await checkSnapshot(taken, signal);
    const total_bytes = snapshot.byte_count;
    const onProgress = (bytes_sent: number) => {
      // A job that was cancelled meanwhile must not be marked as running again.
      driveQueue.throwIfStopping(signal);
      reportProgress({ state: 'uploading', bytes_sent, total_bytes });
    };
    onProgress(0);

    const drive = await getAuthorizedClient(signal);
    const destination_folder_id = await resolveDestinationForUpload(drive);
    const pending = { ...snapshot, destination_folder_id, attempt_count: snapshot.attempt_count + 1 };
    storePendingUpload(pending);
    const remote_id = await uploadSnapshot(drive, pending, onProgress);
    driveQueue.throwIfStopping(signal);

    const uploaded = { remote_id, bytes_sent: total_bytes, total_bytes };
    recordSuccess(pending);
    reportOutcome({ state: 'retention_pending', ...uploaded });
    await removeUploadedSnapshot(pending);
    await trimBackups(drive);
    reportOutcome({ state: isRetentionPending() ? 'retention_pending' : 'succeeded', ...uploaded });
  } catch (error) {
    const failure = classifyBackupFailure(error);
    logDriveFailure('Backup', failure);
    // The job's record is left unchanged, so that the next start resumes it.
    if (failure.code === 'cancelled' && driveQueue.stopping) throw createDriveShutdownError('Google Drive backup');
    reportOutcome({ state: recordBackupFailure(failure), error_code: failure.code });
    if (failure.code === 'cancelled' || failure.code === 'conflict') throw failure;
  }
}

/** Decides what becomes of the pending upload, and gives the state in which that leaves the job. */
export function recordBackupFailure({ code, retryable }: DriveError): DriveJob['state'] {
  const pending = readPendingUpload();
  const willRetry = retryable || (code === 'cancelled' && pending !== undefined);
  if (pending) {
    if (code === 'local_file_missing') dropPendingUpload(pending);
    else if (isOneOf(PAUSING_CODES, code)) storePendingUpload(pending, null);
    else if (willRetry) storePendingUpload(pending);
    else store({ google_drive_next_retry_at: '' });
  }
  store({ google_drive_last_backup_status: 'error', google_drive_last_error_code: code });
  if (willRetry) return 'offline_pending';
  return code === 'cancelled' ? 'cancelled' : 'failed';
}

function classifyBackupFailure(error: unknown): DriveError {
  if (isMissingDestinationError(error)) return new DriveError('destination_required', false, error);
  const failure = classifyDriveError(error);
  // Once stored, "reauth_required" locks the link until a new sign-in. A refusal that may pass must not do that.
  return failure.code === 'reauth_required' && failure.retryable ? new DriveError('unknown', true, error) : failure;
}

function recordSuccess({ kind, destination_folder_id, backup_created_at }: PendingUpload): void {
  const time = new Date().toISOString();
  store({
    ...RETENTION_OWED,
    google_drive_retention_retry_count: '',
    google_drive_destination_folder_id: destination_folder_id,
    google_drive_folder_id: destination_folder_id,
    google_drive_last_backup_at: time,
    google_drive_last_success_at: time,
    // An upload may have waited for weeks. The next backup is then due at once.
    google_drive_last_automatic_backup_at: kind === 'automatic' ? backup_created_at : undefined,
    google_drive_last_success_kind: kind,
    google_drive_last_backup_status: 'success',
    google_drive_pending_upload: '',
  });
}

function dropPendingUpload({ local_path }: PendingUpload): void {
  store({ google_drive_pending_upload: '' });
  removeStagingFile(local_path);
}

/** A scheduled run carries on a job that was left waiting. */
function unfinishedJobId(): string | undefined {
  const job = readJob();
  const isWaiting = job?.operation === 'backup' && isOneOf(['offline_pending', 'retention_pending'], job.state);
  return isWaiting ? job.id : undefined;
}

function reporterFor(id: string | undefined, kind: BackupKind): Report {
  return (progress) => {
    if (id) writeJob({ id, operation: 'backup', kind, ...progress });
  };
}
