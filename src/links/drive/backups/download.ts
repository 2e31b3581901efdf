import { open } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { requireRoom } from '../../../backup/files/disk.ts';
import { getBackupMetadata } from '../../../backup/files/stamp.ts';
import { classifyDriveError, DriveError, fail, ProviderError } from '../errors.ts';
import { type DriveClient, renewingToken } from '../google/client.ts';
import { appProperties, FILE_FIELDS } from '../google/items.ts';
import { streamingFetch } from '../google/transport.ts';
import { readOwnedDestinations } from '../settings.ts';
import { type RemoteBackup, toRemoteBackup } from './remote-backups.ts';
import { hashFile, stagingFolder } from './staging.ts';

/** The backup with this id, if it is this installation's own and one that it can restore. */
export async function getRemoteFile(drive: DriveClient, fileId: string): Promise<RemoteBackup> {
  const { data: file } = await drive.files.get({ fileId, fields: FILE_FIELDS }).catch((error) => {
    const failure = classifyDriveError(error);
    throw failure.code !== 'unknown' || failure.retryable
      ? failure
      : new DriveError('restore_validation_failed', false, error);
  });
  const isOurs = !file.trashed && appProperties(file).mirel_installation_id === drive.marker;
  const backup = isOurs ? toRemoteBackup(file) : undefined;
  if (!backup || !readOwnedDestinations().includes(backup.destination_folder_id)) {
    failValidation('The file is not a backup of this installation');
  }
  if (!backup.compatible)
    failValidation(
      `The backup is of version ${backup.app_version}, schema v${backup.schema_version}, which this version cannot restore`,
    );
  return backup;
}

/** Fails unless what arrives is the very file that the backup describes. The caller removes it either way. */
export async function downloadRemoteFile(
  drive: DriveClient,
  backup: RemoteBackup,
  path: string,
  onProgress: (bytes: number) => void,
): Promise<void> {
  await requireRoom(stagingFolder(), backup.bytes).catch((error) => fail('restore_failed', error));
  const file = await open(path, 'wx', 0o600);
  try {
    let received = 0;
    for await (const chunk of await requestContent(drive, backup.id)) {
      received += chunk.length;
      if (received > backup.bytes) failValidation('The download is longer than recorded');
      await file.appendFile(chunk);
      onProgress(received);
    }
  } finally {
    await file.close();
  }

  const { sha256, byte_count } = await hashFile(path);
  if (sha256 !== backup.sha256 || byte_count !== backup.bytes)
    failValidation('The download has another size or digest than recorded');
  const { schemaVersion, appVersion } = getBackupMetadata(path);
  if (schemaVersion !== backup.schema_version || appVersion !== backup.app_version)
    failValidation('The download is stamped with other versions than recorded');
}

function failValidation(reason: string): never {
  fail('restore_validation_failed', reason);
}

async function requestContent(drive: DriveClient, fileId: string): Promise<AsyncIterable<Uint8Array>> {
  const { status, data } = await drive.files.get(
    { fileId, alt: 'media' },
    // The library garbles the body of a refusal that it was asked to stream.
    {
      responseType: 'stream',
      fetchImplementation: renewingToken(streamingFetch(drive.signal), () => drive.oauth),
      validateStatus: () => true,
    },
  );
  if (status !== 200) throw new ProviderError('Google Drive download failed', { status, data: await text(data) });
  return data;
}
