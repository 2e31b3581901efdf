import { withAuthorizedClient } from './account/authorization.ts';
import {
  classifyDriveError,
  DriveError,
  fail,
  getGoogleDriveErrorCode,
  isMissingDestinationError,
  MissingDestinationError,
} from './errors.ts';
import type { DriveClient, DriveItem } from './google/client.ts';
import {
  acceptsChildren,
  appProperties,
  FOLDER_MIME_TYPE,
  hasProperties,
  LIVE_FOLDERS,
  MENU_FOLDER_KIND,
  markOf,
  quoted,
} from './google/items.ts';
import { resolveBackupFolderName } from './names.ts';
import { currentDestinationId, readOwnedDestinations, safeId, store } from './settings.ts';

const DRIVE_BACKUP_FOLDER_NAME = 'Harbrin Backups';
const FOLDER_FIELDS = 'id,name,mimeType,trashed,capabilities,appProperties';

/** A folder that takes this installation's backups. */
export interface Destination {
  readonly id: string;
  readonly name: string;
}

export async function setDestination(folderId: unknown): Promise<void> {
  if (!safeId(folderId)) fail('destination_invalid');
  await withAuthorizedClient(async (drive) => makeCurrent(await validateDestination(drive, folderId)));
}

/** Makes a new folder only when this installation has none. */
export function createDestination(): Promise<void> {
  return withAuthorizedClient(async (drive) => makeCurrent(await findOrCreateAppFolder(drive)));
}

export function listDestinations(): Promise<(Destination & { current: boolean })[]> {
  return withAuthorizedClient(async (drive) => {
    const listed = [];
    for (const id of readOwnedDestinations()) {
      const folder = await usableDestination(drive, id);
      if (folder) listed.push({ ...folder, current: id === currentDestinationId() });
    }
    return listed;
  });
}

export async function resolveDestinationForUpload(drive: DriveClient): Promise<string> {
  const current = currentDestinationId();
  if ((await usableDestination(drive, current))?.id === current) return current;
  const folder = await findOrCreateAppFolder(drive);
  makeCurrent(folder);
  return folder.id;
}

/** For a sign-in, which stores nothing until it has succeeded. */
export async function chooseDestination(drive: DriveClient): Promise<Destination> {
  for (const id of readOwnedDestinations()) {
    const folder = await usableDestination(drive, id);
    if (folder) return folder;
  }
  return findOrCreateAppFolder(drive);
}

/** The settings that make a folder current and remember the ones before it. */
export function destinationSettings({ id, name }: Destination) {
  return {
    google_drive_owned_destinations: [...new Set([id, ...readOwnedDestinations()])],
    google_drive_destination_folder_id: id,
    google_drive_destination_folder_name: name,
    google_drive_folder_id: id,
    google_drive_last_error_code: '',
  };
}

/** Whether a failure only rules out one folder, so that the others are still worth trying. */
export function isUnusableDestination(error: unknown): boolean {
  return isMissingDestinationError(error) || getGoogleDriveErrorCode(error) === 'destination_invalid';
}

function makeCurrent(folder: Destination): void {
  store(destinationSettings(folder));
}

async function usableDestination(drive: DriveClient, folderId: string): Promise<Destination | undefined> {
  try {
    return await validateDestination(drive, folderId);
  } catch (error) {
    if (isUnusableDestination(error)) return undefined;
    throw error;
  }
}

async function validateDestination(drive: DriveClient, folderId: string): Promise<Destination> {
  if (!safeId(folderId)) fail('destination_invalid');
  const { data: folder } = await drive.files.get({ fileId: folderId, fields: FOLDER_FIELDS }).catch((error) => {
    throw validationFailure(error);
  });
  if (folder.trashed) throw new MissingDestinationError('The folder is in the trash');
  const isOwned =
    appProperties(folder).mirel_installation_id === drive.marker || readOwnedDestinations().includes(folderId);
  if (!safeId(folder.id) || folder.mimeType !== FOLDER_MIME_TYPE || !acceptsChildren(folder) || !isOwned) {
    fail('destination_invalid');
  }
  return { id: folder.id, name: folder.name || DRIVE_BACKUP_FOLDER_NAME };
}

/** This is an operation's first request, so it is also where a withdrawn grant, a rate limit or a cancellation shows. */
function validationFailure(error: unknown): DriveError {
  if (isMissingDestinationError(error)) return new MissingDestinationError(error);
  const failure = classifyDriveError(error);
  const speaksForItself = ['permission_denied', 'reauth_required', 'quota_exceeded', 'cancelled'].includes(
    failure.code,
  );
  return failure.retryable || speaksForItself ? failure : new DriveError('destination_required', false, error);
}

async function findOrCreateAppFolder(drive: DriveClient): Promise<Destination> {
  return (await findExistingAppFolder(drive).catch(() => undefined)) ?? createAppFolder(drive);
}

async function findExistingAppFolder(drive: DriveClient): Promise<Destination | undefined> {
  const name = resolveBackupFolderName();
  async function search(condition: string): Promise<DriveItem[]> {
    const q = `${LIVE_FOLDERS} and ${condition}`;
    const { data } = await drive.files.list({ q, pageSize: 10, fields: `files(${FOLDER_FIELDS})` });
    return (data.files ?? []).filter((folder) => safeId(folder.id) && acceptsChildren(folder));
  }
  const marked = await search(hasProperties({ mirel_installation_id: drive.marker }));
  const folder =
    marked.find((candidate) => appProperties(candidate).mirel_destination_kind !== MENU_FOLDER_KIND) ??
    (await search(`name = ${quoted(name)}`))[0];
  return folder?.id ? { id: folder.id, name: folder.name || name } : undefined;
}

async function createAppFolder(drive: DriveClient): Promise<Destination> {
  const requestBody = {
    name: resolveBackupFolderName(),
    mimeType: FOLDER_MIME_TYPE,
    appProperties: { ...markOf(drive), mirel_destination_kind: 'harbrin' },
  };
  const { data: folder } = await drive.files.create({ requestBody, fields: FOLDER_FIELDS }).catch((error) => {
    const failure = classifyDriveError(error);
    throw failure.code === 'unknown' && !failure.retryable
      ? new DriveError('destination_required', false, error)
      : failure;
  });
  if (!safeId(folder.id)) fail('destination_required', 'Drive named no id for the new folder');
  return { id: folder.id, name: folder.name || DRIVE_BACKUP_FOLDER_NAME };
}
