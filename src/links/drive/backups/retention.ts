import { type BackupCursor, newestFirst } from '../../../backup/files/pagination.ts';
import { findSurplusCopies, type Soundness } from '../../../backup/soundness.ts';
import { backoffMs } from '../../../rules/backoff.ts';
import { HOUR_MS, MINUTE_MS } from '../../../rules/durations.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { getAuthorizedClient } from '../account/authorization.ts';
import { classifyDriveError, DriveError, isMissingDestinationError, logDriveFailure } from '../errors.ts';
import type { DriveClient, DriveItem } from '../google/client.ts';
import { appProperties, listFilesInDestination, markOf } from '../google/items.ts';
import { retentionFromSettings } from '../preferences.ts';
import { driveQueue } from '../queue.ts';
import { readOwnedDestinations, safeId, store, stored } from '../settings.ts';
import { readJob, writeJob } from './job-record.ts';
import { createdAtOf } from './remote-backups.ts';
import { isRescued, moveToTrash } from './trash.ts';

const RETENTION_RETRY_BASE_MS = 5 * MINUTE_MS;
const RETENTION_RETRY_MAX_MS = HOUR_MS;

interface RemoteCopy extends BackupCursor {
  /** Missing when it could not be checked. */
  readonly soundness?: Soundness;
}

/** These errors would also happen for every other file and folder, so they end the run. */
const ENDING_CODES = ['reauth_required', 'permission_denied', 'cancelled'];

/** The settings that mark a retention run as pending and due now. */
export const RETENTION_OWED = {
  google_drive_retention_status: 'pending',
  google_drive_next_retry_at: '',
  google_drive_last_error_code: 'retention_pending',
} as const;

export function isRetentionPending(): boolean {
  return stored('google_drive_retention_status') === 'pending';
}

export function retryPendingRetention(): Promise<void> {
  return driveQueue.queueOperation(async (signal) => {
    await recordingOutcome(async () => applyRetention(await getAuthorizedClient(signal)));
    const job = readJob();
    if (job?.state === 'retention_pending' && !isRetentionPending()) {
      writeJob({ ...job, state: 'succeeded', error_code: undefined });
    }
  });
}

/** Trims the old backups and records how that went. Only a cancellation is thrown. */
export function trimBackups(drive: DriveClient): Promise<void> {
  return recordingOutcome(() => applyRetention(drive));
}

async function recordingOutcome(retention: () => Promise<void>): Promise<void> {
  const failure = await retention().then(() => undefined, classifyDriveError);
  if (failure?.code === 'cancelled') throw failure;
  if (failure) logDriveFailure('Removing old backups', failure);
  if (failure?.retryable) return scheduleRetentionRetry();
  store({
    google_drive_retention_status: failure ? 'error' : '',
    google_drive_retention_retry_count: '',
    google_drive_next_retry_at: '',
    google_drive_last_error_code: failure?.code ?? '',
  });
}

function scheduleRetentionRetry(): void {
  const count = Number(stored('google_drive_retention_retry_count'));
  const earlier = Number.isInteger(count) && count > 0 ? count : 0;
  const wait = backoffMs({ firstMs: RETENTION_RETRY_BASE_MS, maxMs: RETENTION_RETRY_MAX_MS }, earlier + 1);
  store({
    ...RETENTION_OWED,
    google_drive_retention_retry_count: earlier + 1,
    google_drive_next_retry_at: new Date(Date.now() + wait).toISOString(),
  });
}

/**
 * Trims the automatic backups of this installation, in all its folders together. Manual ones are never touched, nor those
 * that the owner has taken out of the trash.
 */
async function applyRetention(drive: DriveClient): Promise<void> {
  const found: RemoteCopy[] = [];
  let isIncomplete = false;
  for (const folderId of readOwnedDestinations()) {
    const automatic = { ...markOf(drive), mirel_backup_kind: 'automatic', mirel_destination_folder_id: folderId };
    try {
      for await (const file of listFilesInDestination(drive, folderId, automatic)) {
        if (!safeId(file.id) || isRescued(file)) continue;
        found.push({ id: file.id, createdAt: createdAtOf(file), ...soundnessOf(file) });
      }
    } catch (error) {
      if (isMissingDestinationError(error)) continue;
      const { code, retryable } = classifyDriveError(error);
      if (!retryable || ENDING_CODES.includes(code)) throw error;
      isIncomplete = true;
    }
  }
  for (const { id } of findSurplus(found.sort(newestFirst), retentionFromSettings())) await remove(drive, id);
  if (isIncomplete) throw new DriveError('retention_pending', true);
}

/** Whatever is older than the sound backups that are kept goes too. */
function findSurplus(copies: RemoteCopy[], limit: number): RemoteCopy[] {
  const oldestNeeded = copies.filter(({ soundness }) => soundness === 'sound')[limit - 1];
  const needed = oldestNeeded ? copies.slice(0, copies.indexOf(oldestNeeded) + 1) : copies;
  return [...copies.slice(needed.length), ...findSurplusCopies(needed, limit)];
}

function soundnessOf(file: DriveItem): Pick<RemoteCopy, 'soundness'> {
  const { mirel_soundness: finding = 'sound' } = appProperties(file);
  return isOneOf(['sound', 'damaged'], finding) ? { soundness: finding } : {};
}

async function remove(drive: DriveClient, fileId: string): Promise<void> {
  try {
    await moveToTrash(drive, fileId);
  } catch (error) {
    const failure = classifyDriveError(error);
    throw ENDING_CODES.includes(failure.code) ? failure : new DriveError('retention_pending', true, error);
  }
}
