import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { classifyDriveError, DriveError, fail, isMissingDestinationError, MissingDestinationError } from '../errors.ts';
import type { DriveClient, DriveItem } from '../google/client.ts';
import { holdsProperties, listFilesInDestination, markOf } from '../google/items.ts';
import { uploadResumably } from '../google/resumable-upload.ts';
import { resolveRemoteFileName } from '../names.ts';
import { driveQueue } from '../queue.ts';
import { safeId } from '../settings.ts';
import type { PendingUpload } from './pending-upload.ts';
import { BACKUP_MIME_TYPE } from './remote-backups.ts';

const PAUSES_BETWEEN_ATTEMPTS_MS = [250, 500];

type Progress = (bytesSent: number) => void;

/** Returns the Drive file's id. To avoid duplicates, it looks for the file before uploading and after each failure. */
export async function uploadSnapshot(
  drive: DriveClient,
  pending: PendingUpload,
  onProgress: Progress,
): Promise<string> {
  const earlier = await findMatchingUploads(drive, pending);
  if (earlier.length > 0) return onlyMatch(drive, earlier, pending) ?? fail('duplicate_upload');

  for (let attempt = 0; ; attempt += 1) {
    driveQueue.throwIfStopping(drive.signal);
    try {
      const id = await send(drive, pending, onProgress);
      if (id) return id;
      throw new DriveError('upload_failed', true, 'Drive named no id for the file');
    } catch (error) {
      const uploaded = await findUploadedFile(drive, pending);
      if (uploaded) return uploaded;
      const pause = PAUSES_BETWEEN_ATTEMPTS_MS[attempt];
      if (pause === undefined || !classifyDriveError(error).retryable) throw error;
      await delay(pause, undefined, { signal: drive.signal });
    }
  }
}

function send(drive: DriveClient, pending: PendingUpload, onProgress: Progress): Promise<string | undefined> {
  return uploadResumably(drive, {
    metadata: {
      name: resolveRemoteFileName(pending.backup_created_at, pending.kind),
      parents: [pending.destination_folder_id],
      mimeType: BACKUP_MIME_TYPE,
      appProperties: {
        ...identifyingProperties(drive, pending),
        mirel_payload_version: 'sqlite-full-v1',
        mirel_backup_created_at: pending.backup_created_at,
        // Absent from a sound backup, and from all that earlier versions uploaded.
        ...(pending.soundness !== 'sound' && { mirel_soundness: pending.soundness ?? 'unknown' }),
      },
    },
    fields: 'id,appProperties,size,createdTime,name,parents,trashed,mimeType',
    size: pending.byte_count,
    read: (start, end) => buffer(createReadStream(pending.local_path, { start, end: end - 1 })),
    onProgress,
  });
}

function identifyingProperties(drive: DriveClient, pending: PendingUpload) {
  return {
    ...markOf(drive),
    mirel_backup_run_id: pending.run_id,
    mirel_backup_kind: pending.kind,
    mirel_schema_version: String(pending.schema_version),
    mirel_app_version: pending.app_version,
    mirel_byte_count: String(pending.byte_count),
    mirel_sha256: pending.sha256,
    mirel_destination_folder_id: pending.destination_folder_id,
  };
}

async function findUploadedFile(drive: DriveClient, pending: PendingUpload): Promise<string | undefined> {
  try {
    return onlyMatch(drive, await findMatchingUploads(drive, pending), pending);
  } catch (error) {
    if (isMissingDestinationError(error)) throw new MissingDestinationError(error);
    return undefined;
  }
}

/** Two are enough to know that there is more than one. */
async function findMatchingUploads(drive: DriveClient, pending: PendingUpload): Promise<DriveItem[]> {
  const ofThisRun = { mirel_installation_id: drive.marker, mirel_backup_run_id: pending.run_id };
  const files = [];
  for await (const file of listFilesInDestination(drive, pending.destination_folder_id, ofThisRun, 2)) files.push(file);
  return files;
}

function onlyMatch(drive: DriveClient, [file, another]: DriveItem[], pending: PendingUpload): string | undefined {
  return file && !another && safeId(file.id) && remoteMatchesSnapshot(drive, file, pending) ? file.id : undefined;
}

function remoteMatchesSnapshot(drive: DriveClient, file: DriveItem, pending: PendingUpload): boolean {
  const hasSameSize = !file.size || file.size === String(pending.byte_count);
  return hasSameSize && holdsProperties(file, identifyingProperties(drive, pending));
}
