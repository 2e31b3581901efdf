import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { type Backoff, backoffMs } from '../../../rules/backoff.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import {
  classifyDriveError,
  DriveError,
  fail,
  isMissingDestinationError,
  isOutOfSpace,
  MissingDestinationError,
} from '../errors.ts';
import type { DriveClient, DriveItem } from '../google/client.ts';
import { holdsProperties, listFilesInDestination, markOf } from '../google/items.ts';
import { type UploadSession, uploadResumably } from '../google/resumable-upload.ts';
import { resolveRemoteFileName } from '../names.ts';
import { driveQueue } from '../queue.ts';
import { safeId } from '../settings.ts';
import type { PendingUpload } from './pending-upload.ts';
import { BACKUP_MIME_TYPE } from './remote-backups.ts';
import { emptyTrash } from './trash.ts';

const PAUSE_BETWEEN_ATTEMPTS: Backoff = { firstMs: 250, maxMs: MINUTE_MS };
const MAX_ATTEMPTS = 3;
/** Once bytes have arrived, some minutes without a line are worth waiting for. */
const MAX_ATTEMPTS_UNDER_WAY = 12;

type Progress = (bytesSent: number) => void;

/** The upload that the last run could not finish. The next one goes on with it, unless the process has ended. */
let unfinished: { readonly target: string; readonly session: UploadSession } | undefined;

/** Returns the Drive file's id. To avoid duplicates, it looks for the file before uploading and after each failure. */
export async function uploadSnapshot(
  drive: DriveClient,
  pending: PendingUpload,
  onProgress: Progress,
): Promise<string> {
  const earlier = await findMatchingUploads(drive, pending);
  if (earlier.length > 0) return onlyMatch(drive, earlier, pending) ?? fail('duplicate_upload');

  const moreRoom = emptyTrash(drive, pending);
  let arrived = 0;
  let failures = 0;
  const countProgress = (bytesSent: number) => {
    if (bytesSent > arrived) failures = 0;
    arrived = Math.max(arrived, bytesSent);
    onProgress(bytesSent);
  };
  for (;;) {
    driveQueue.throwIfStopping(drive.signal);
    try {
      const id = await send(drive, pending, countProgress);
      if (id) return id;
      throw new DriveError('upload_failed', true, 'Drive named no id for the file');
    } catch (error) {
      if (isOutOfSpace(error) && !(await moreRoom.next()).done) continue;
      const uploaded = await findUploadedFile(drive, pending);
      if (uploaded) return uploaded;
      failures += 1;
      const isLast = failures >= (arrived > 0 ? MAX_ATTEMPTS_UNDER_WAY : MAX_ATTEMPTS);
      if (isLast || !classifyDriveError(error).retryable) throw error;
      await delay(backoffMs(PAUSE_BETWEEN_ATTEMPTS, failures), undefined, { signal: drive.signal });
    }
  }
}

function send(drive: DriveClient, pending: PendingUpload, onProgress: Progress): Promise<string | undefined> {
  const upload = {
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
    read: (start: number, end: number) => buffer(createReadStream(pending.local_path, { start, end: end - 1 })),
    onProgress,
  };
  return uploadResumably(drive, upload, sessionOf(pending));
}

function sessionOf({ run_id, destination_folder_id }: PendingUpload): UploadSession {
  const target = `${destination_folder_id}/${run_id}`;
  if (unfinished?.target !== target) unfinished = { target, session: {} };
  return unfinished.session;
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
