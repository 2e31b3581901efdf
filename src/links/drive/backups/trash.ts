import { type BackupCursor, newestFirst } from '../../../backup/files/pagination.ts';
import { log } from '../../../platform/log.ts';
import { isMissingDestinationError } from '../errors.ts';
import type { DriveClient } from '../google/client.ts';
import { appProperties, listTrashedFiles, markOf } from '../google/items.ts';
import { safeId } from '../settings.ts';
import type { PendingUpload } from './pending-upload.ts';
import { createdAtOf } from './remote-backups.ts';

/** Retention moves old backups to the trash. Google deletes them after 30 days, and counts them until then. */

/** Tells these backups from those that the owner has put there. */
const TRASHED_BY_RETENTION = { mirel_trashed_by: 'retention' };

export async function moveToTrash(drive: DriveClient, fileId: string): Promise<void> {
  const requestBody = { trashed: true, appProperties: TRASHED_BY_RETENTION };
  await drive.files.update({ fileId, requestBody, fields: 'id,trashed' });
}

/**
 * Makes room for an upload: deletes for good what retention has trashed, one backup at each step and the oldest first. A
 * sound backup does not go for one that is not.
 */
export async function* emptyTrash(drive: DriveClient, { soundness }: PendingUpload): AsyncGenerator<void, void> {
  const trashed: BackupCursor[] = [];
  for await (const file of listTrashedFiles(drive, { ...markOf(drive), ...TRASHED_BY_RETENTION })) {
    const isExpendable = soundness === 'sound' || appProperties(file).mirel_soundness;
    // The owner may have taken it out of the trash a moment ago.
    if (safeId(file.id) && file.trashed && isExpendable) trashed.push({ id: file.id, createdAt: createdAtOf(file) });
  }
  for (const { id, createdAt } of trashed.sort(newestFirst).reverse()) {
    await drive.files.delete({ fileId: id }).catch((error) => {
      if (!isMissingDestinationError(error)) throw error;
    });
    log.info(`[Google Drive] The account is full, so the trashed backup of ${createdAt} was deleted for good`);
    yield;
  }
}
