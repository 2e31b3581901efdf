import { replacementBoundary } from '../../../backup/boundary/boundary.ts';
import { clearAuthenticationCaches } from '../../../backup/boundary/replacement.ts';
import { restoreBackup } from '../../../backup/restore/restore.ts';
import { getCurrentSchemaVersion } from '../../../db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../../db/maintenance/admission.ts';
import { now } from '../../../db/timestamps.ts';
import { log } from '../../../platform/log.ts';
import { getAuthorizedClient } from '../account/authorization.ts';
import { classifyDriveError, createDriveShutdownError, fail, logDriveFailure } from '../errors.ts';
import { driveQueue } from '../queue.ts';
import { store } from '../settings.ts';
import { downloadRemoteFile, getRemoteFile } from './download.ts';
import { clearRestoreJobResult, type DriveJob, persistRestoreJobResult, writeJob } from './job-record.ts';
import { newStagingPath, removeDownloadStagingFileWithRetry } from './staging.ts';

interface RestoreRequest {
  readonly fileId: string;
  /** The digest that the screen showed, if it sent one. */
  readonly expectedSha256: unknown;
}

/** Fetches a backup and replaces the database with it. Nothing is touched until the download has passed every check. */
export async function runRestore(signal: AbortSignal, id: string, request: RestoreRequest): Promise<void> {
  const job = { id, operation: 'restore' } as const;
  let staged: string | undefined;
  try {
    writeJob({ ...job, state: 'restoring' });
    const drive = await getAuthorizedClient(signal);
    const backup = await getRemoteFile(drive, request.fileId);
    if (request.expectedSha256 && request.expectedSha256 !== backup.sha256)
      fail('restore_validation_failed', 'The backup has another digest than the request names');
    staged = newStagingPath('download');
    await downloadRemoteFile(drive, backup, staged, (bytes_sent) => {
      driveQueue.throwIfStopping(signal);
      writeJob({ ...job, state: 'restoring', bytes_sent, total_bytes: backup.bytes });
    });
    await replaceDatabase(staged, backup.schema_version === getCurrentSchemaVersion(), id, signal);
  } catch (error) {
    const failure = classifyDriveError(error);
    const { code } = failure;
    logDriveFailure('Restore', failure);
    writeJob({ ...job, state: code === 'cancelled' ? 'cancelled' : 'failed', error_code: code });
    if (code === 'cancelled' && driveQueue.stopping) throw createDriveShutdownError('Google Drive restore');
  } finally {
    if (staged) await removeDownloadStagingFileWithRetry(staged);
  }
}

/** Throws only as long as nothing has been committed. */
async function replaceDatabase(path: string, forceDirect: boolean, jobId: string, signal: AbortSignal): Promise<void> {
  await replacementBoundary.beginDatabaseRestoreInvalidation(jobId);
  let isBoundaryOpen = true;
  try {
    await withDatabaseMaintenanceLock((lockSignal) => {
      const result = restoreBackup(path, forceDirect, lockSignal);
      if (!result.success) fail('restore_failed', result.error);
      isBoundaryOpen = replacementBoundary.completeDatabaseRestore().cleanupPending;
      clearAuthenticationCaches();
      recordCommittedRestore(jobId, isBoundaryOpen || result.cleanupPending === true);
    }, signal);
  } finally {
    if (isBoundaryOpen) closeBoundary();
  }
}

/** Never throws: a restore that was committed is not reported as a failure. */
function recordCommittedRestore(id: string, isCleanupPending: boolean): void {
  const job: DriveJob = { id, operation: 'restore', state: 'succeeded', updated_at: now() };
  if (isCleanupPending) keepResultOnDisk(job);
  try {
    store({ google_drive_pending_upload: '', google_drive_job: job });
    clearRestoreJobResult();
  } catch {
    keepResultOnDisk(job);
  }
}

function keepResultOnDisk(job: DriveJob): void {
  try {
    persistRestoreJobResult(job);
  } catch (error) {
    log.error('[Google Drive] Committed restore job persistence failed:', error);
  }
}

function closeBoundary(): void {
  try {
    replacementBoundary.clearDatabaseRestoreInvalidation();
  } catch (error) {
    log.error('[Google Drive] Restore invalidation cleanup failed:', error);
  }
}
