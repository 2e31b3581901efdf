import { fieldsOf } from '../../../rules/fields.ts';
import { fail } from '../errors.ts';
import { safeId } from '../settings.ts';
import type { DriveClient, DriveItem } from './client.ts';

/** Files and folders on Drive: how this installation marks its own, and asks for them again. */

const MARKER_VERSION = '1';
export const FOLDER_MIME_TYPE = 'application/vnd.google-apps.folder';
export const MENU_FOLDER_KIND = 'harbrin_menu';
export const LIVE_FOLDERS = `mimeType = '${FOLDER_MIME_TYPE}' and trashed = false`;
export const FILE_FIELDS = 'id,name,createdTime,size,mimeType,parents,trashed,appProperties';

const MAX_PAGE_SIZE = 1000;

type Properties = Readonly<Record<string, string>>;

export function markOf({ marker }: DriveClient): Properties {
  return { mirel_marker_version: MARKER_VERSION, mirel_installation_id: marker };
}

export function appProperties(item: DriveItem): Partial<Properties> {
  const properties: Record<string, string> = {};
  for (const [key, value] of Object.entries(fieldsOf(item.appProperties))) {
    if (typeof value === 'string') properties[key] = value;
  }
  return properties;
}

export function holdsProperties(item: DriveItem, wanted: Properties): boolean {
  const held = appProperties(item);
  return Object.entries(wanted).every(([key, value]) => held[key] === value);
}

export function acceptsChildren(folder: DriveItem): boolean {
  return folder.capabilities?.canAddChildren !== false;
}

/** A text in Drive's query language. */
export function quoted(text: string): string {
  return `'${text.replace(/[\\']/g, '\\$&')}'`;
}

export function hasProperties(wanted: Properties): string {
  return Object.entries(wanted)
    .map(([key, value]) => `appProperties has { key=${quoted(key)} and value=${quoted(value)} }`)
    .join(' and ');
}

/** The folder's files with these properties, newest first. */
export function listFilesInDestination(
  drive: DriveClient,
  folderId: string,
  wanted: Properties,
  limit?: number,
): AsyncGenerator<DriveItem> {
  if (!safeId(folderId)) fail('destination_invalid');
  return listFiles(drive, `${quoted(folderId)} in parents and trashed=false`, wanted, limit);
}

export function listTrashedFiles(drive: DriveClient, wanted: Properties): AsyncGenerator<DriveItem> {
  return listFiles(drive, 'trashed=true', wanted);
}

/** The results of Drive's filter are checked again here. */
async function* listFiles(
  drive: DriveClient,
  place: string,
  wanted: Properties,
  limit = Number.POSITIVE_INFINITY,
): AsyncGenerator<DriveItem> {
  let left = limit;
  let pageToken: string | undefined;
  do {
    const { data } = await drive.files.list({
      q: `${place} and ${hasProperties(wanted)}`,
      spaces: 'drive',
      orderBy: 'createdTime desc',
      fields: `nextPageToken,files(${FILE_FIELDS})`,
      pageSize: Math.min(MAX_PAGE_SIZE, left),
      pageToken,
    });
    const page = (data.files ?? []).slice(0, left);
    yield* page.filter((file) => holdsProperties(file, wanted));
    left -= page.length;
    pageToken = data.nextPageToken || undefined;
  } while (pageToken && left > 0);
}
