import { type BackupCursor, newestFirst } from '../../../backup/files/pagination.ts';
import { log } from '../../../platform/log.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { isMissingDestinationError } from '../errors.ts';
import type { DriveClient, DriveItem } from '../google/client.ts';
import { appProperties, holdsProperties, listTrashedFiles, markOf } from '../google/items.ts';
import { safeId } from '../settings.ts';
import { type PendingUpload, storePendingUpload } from './pending-upload.ts';
import { createdAtOf } from './remote-backups.ts';

/** Retention moves old backups to the trash. Google deletes them after 30 days, and counts them until then. */

/** Tells these backups from those that the owner has put there. */
const TRASHED_BY_RETENTION = { mirel_trashed_by: 'retention' };

/** For a backup that is not in the trash: the owner has taken it out again, and the mark is still on it. */
export function isRescued(file: DriveItem): boolean {
  return holdsProperties(file, TRASHED_BY_RETENTION);
}

export async function moveToTrash(drive: DriveClient, fileId: string): Promise<void> {
  const requestBody = { trashed: true, appProperties: TRASHED_BY_RETENTION };
  await drive.files.update({ fileId, requestBody, fields: 'id,trashed' });
}

/**
 * Makes room for an upload: deletes for good what retention has trashed, one backup at each step and the oldest first. A
 * sound backup does not go for one that is not. Google may count a deleted file for a while longer, so at most as much goes
 * each day as the upload needs.
 */
export async function* emptyTrash(drive: DriveClient, upload: PendingUpload): AsyncGenerator<void, void> {
  if (Math.abs(Date.now() - Date.parse(upload.room_made_at ?? '')) < DAY_MS) return;
  const trashed: (BackupCursor & { bytes: number })[] = [];
  for await (const file of listTrashedFiles(drive, { ...markOf(drive), ...TRASHED_BY_RETENTION })) {
    const isExpendable = upload.soundness === 'sound' || appProperties(file).mirel_soundness;
    // The owner may have taken it out of the trash a moment ago.
    if (!safeId(file.id) || !file.trashed || !isExpendable) continue;
    trashed.push({ id: file.id, createdAt: createdAtOf(file), bytes: Number(file.size ?? 0) });
  }
  let missing = upload.byte_count;
  for (const { id, createdAt, bytes } of trashed.sort(newestFirst).reverse()) {
    if (missing <= 0) break;
    await drive.files.delete({ fileId: id }).catch((error) => {
      if (!isMissingDestinationError(error)) throw error;
    });
    log.info(`[Google Drive] The account is full, so the trashed backup of ${createdAt} was deleted for good`);
    missing -= bytes;
    yield;
  }
  storePendingUpload({ ...upload, room_made_at: new Date().toISOString() });
}
