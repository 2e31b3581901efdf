import { fail } from '../errors.ts';
import type { DriveClient, DriveItem } from '../google/client.ts';
import {
  acceptsChildren,
  FOLDER_MIME_TYPE,
  hasProperties,
  holdsProperties,
  LIVE_FOLDERS,
  MENU_FOLDER_KIND,
  markOf,
} from '../google/items.ts';
import { resolveMenuFolderName } from '../names.ts';
import { safeId, store, stored } from '../settings.ts';

/** The menu is public, so it has a folder of its own, away from the backups. */
export async function resolveQrMenuFolder(drive: DriveClient): Promise<string> {
  const known = stored('google_drive_menu_folder_id');
  if (safeId(known) && (await isStillUsable(drive, known).catch(() => false))) return known;
  const id = (await findFolder(drive)) ?? (await createFolder(drive));
  store({ google_drive_menu_folder_id: id });
  return id;
}

async function isStillUsable(drive: DriveClient, fileId: string): Promise<boolean> {
  const { data } = await drive.files.get({ fileId, fields: 'id,mimeType,trashed,appProperties,capabilities' });
  return !data.trashed && data.mimeType === FOLDER_MIME_TYPE && takesTheMenu(drive, data);
}

async function findFolder(drive: DriveClient): Promise<string | undefined> {
  const { data } = await drive.files.list({
    q: `${LIVE_FOLDERS} and ${hasProperties({ mirel_installation_id: drive.marker })}`,
    fields: 'files(id,appProperties,capabilities)',
    pageSize: 20,
  });
  const id = data.files?.find((folder) => takesTheMenu(drive, folder))?.id;
  return safeId(id) ? id : undefined;
}

async function createFolder(drive: DriveClient): Promise<string> {
  const appProperties = { ...markOf(drive), mirel_destination_kind: MENU_FOLDER_KIND };
  const requestBody = { name: resolveMenuFolderName(), mimeType: FOLDER_MIME_TYPE, appProperties };
  const { data } = await drive.files.create({ requestBody, fields: 'id' });
  return safeId(data.id) ? data.id : fail('destination_required');
}

function takesTheMenu({ marker }: DriveClient, folder: DriveItem): boolean {
  const ours = { mirel_installation_id: marker, mirel_destination_kind: MENU_FOLDER_KIND };
  return holdsProperties(folder, ours) && acceptsChildren(folder);
}
