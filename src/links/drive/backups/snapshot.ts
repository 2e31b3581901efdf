import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { isManagedBackupFile } from '../../../backup/files/catalogue.ts';
import { createBackup } from '../../../backup/files/create.ts';
import { removeQuietly } from '../../../backup/files/disk.ts';
import { getBackupMetadata } from '../../../backup/files/stamp.ts';
import { findSoundness } from '../../../backup/soundness.ts';
import { companionsOf, isRegularFile, pathEntryExists } from '../../../db/replacement/files.ts';
import { log } from '../../../platform/log.ts';
import { boundedSignal } from '../../../platform/outbound-http.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { createDriveShutdownError, fail } from '../errors.ts';
import { resolveRemoteFileName } from '../names.ts';
import { driveQueue } from '../queue.ts';
import { currentDestinationId, safeId } from '../settings.ts';
import type { BackupKind } from './job-record.ts';
import { type PendingUpload, storePendingUpload } from './pending-upload.ts';
import { hashFile, isStagingFile, newStagingPath, removeStagingFile, stagingFolder } from './staging.ts';

const GOOGLE_DRIVE_SNAPSHOT_TIMEOUT_MS = 30 * MINUTE_MS;

/** Copies the live database into the staging folder and records it as pending. A failure leaves neither. */
export async function takeSnapshot(kind: BackupKind, signal: AbortSignal): Promise<PendingUpload> {
  const path = newStagingPath('upload');
  try {
    await copyDatabase(path, signal);
    const { schemaVersion, appVersion, backupCreatedAt } = getBackupMetadata(path);
    if (schemaVersion === null || !appVersion || !backupCreatedAt) fail('local_snapshot_failed');
    const destination = currentDestinationId();
    const pending: PendingUpload = {
      run_id: randomUUID(),
      kind,
      local_path: path,
      ...(await hashBackupFile(path)),
      schema_version: schemaVersion,
      app_version: appVersion,
      backup_created_at: backupCreatedAt,
      destination_folder_id: safeId(destination) ? destination : '',
      attempt_count: 0,
      next_retry_at: null,
    };
    storePendingUpload(pending);
    return pending;
  } catch (error) {
    removeStagingFile(path);
    throw error;
  }
}

/** Fails with "local_file_missing" unless the file is still exactly the one that was recorded. */
export async function snapshotFromPending(pending: PendingUpload, signal: AbortSignal): Promise<PendingUpload> {
  driveQueue.throwIfStopping(signal);
  const { sha256, byte_count } = await hashBackupFile(pending.local_path);
  const { schemaVersion, appVersion, backupCreatedAt } = getBackupMetadata(pending.local_path);
  const hasSameBytes = sha256 === pending.sha256 && byte_count === pending.byte_count;
  const hasSameStamps = schemaVersion === pending.schema_version && appVersion === pending.app_version;
  if (!hasSameBytes || !hasSameStamps || !backupCreatedAt) fail('local_file_missing');
  return { ...pending, backup_created_at: backupCreatedAt };
}

/** Once for each snapshot. One that cannot be checked is sent all the same. */
export async function checkSnapshot(pending: PendingUpload, signal: AbortSignal): Promise<PendingUpload> {
  if (pending.soundness) return pending;
  const soundness = await findSoundness(pending.local_path, signal);
  driveQueue.throwIfStopping(signal);
  if (soundness === 'damaged') {
    const name = resolveRemoteFileName(pending.backup_created_at, pending.kind);
    log.error(`[Google Drive] ${name} is damaged, so no sound backup is removed for it`);
  }
  const checked = { ...pending, soundness };
  storePendingUpload(checked);
  return checked;
}

/** Deleting a large file takes a while, and must not block the tills. A managed backup is not deleted. */
export async function removeUploadedSnapshot({ local_path }: PendingUpload): Promise<void> {
  if (isStagingFile(local_path, 'upload')) await removeQuietly(local_path, ...companionsOf(local_path));
}

async function copyDatabase(path: string, signal: AbortSignal): Promise<void> {
  const bounded = boundedSignal(GOOGLE_DRIVE_SNAPSHOT_TIMEOUT_MS, signal);
  try {
    await createBackup(path, bounded, { stagingDirectory: stagingFolder() });
    bounded.throwIfAborted();
  } catch (error) {
    if (bounded.aborted) throw createDriveShutdownError('Google Drive local backup', !signal.aborted);
    // The disk may be full, for example.
    fail('local_snapshot_failed', error);
  }
}

async function hashBackupFile(path: string) {
  const isOurs = isManagedBackupFile(path) || isStagingFile(path, 'upload');
  if (!isOurs || !isRegularFile(path) || companionsOf(path).some(pathEntryExists)) fail('local_file_missing');
  const before = statSync(path);
  const digest = await hashFile(path);
  const after = statSync(path);
  const heldStill = before.size === after.size && before.mtimeMs === after.mtimeMs && digest.byte_count === after.size;
  return heldStill ? digest : fail('local_file_missing');
}
