import { randomBytes } from 'node:crypto';
import { now } from '../../../db/timestamps.ts';
import { getAuthorizedClient, withAuthorizedClient } from '../account/authorization.ts';
import { fail } from '../errors.ts';
import type { DriveClient } from '../google/client.ts';
import { holdsProperties, markOf } from '../google/items.ts';
import { uploadResumably } from '../google/resumable-upload.ts';
import { resolveMenuFileName } from '../names.ts';
import { driveQueue } from '../queue.ts';
import { readOwnedDestinations, safeId, store, stored } from '../settings.ts';
import { resolveQrMenuFolder } from './folder.ts';
import { normalizeQrMenuGeneratorPrefs } from './generator-prefs.ts';
import { type MENU_SOURCES, viewLinkOf } from './status.ts';

export const PDF_MIME_TYPE = 'application/pdf';

const MAX_QR_MENU_PDF_BYTES = 15 * 1024 * 1024;
const MENU_FILE_KIND = { mirel_file_kind: 'public_menu_pdf' };

/** Every publication replaces the content of the same Drive file, so that the printed QR codes stay good. */
export async function publishQrMenuPdf(pdf: Buffer, source: (typeof MENU_SOURCES)[number], preferences?: unknown) {
  if (pdf.toString('latin1', 0, 5) !== '%PDF-') fail('menu_pdf_invalid');
  if (pdf.length > MAX_QR_MENU_PDF_BYTES) fail('menu_pdf_too_large');
  const prefs = preferences === undefined ? undefined : normalizeQrMenuGeneratorPrefs(preferences);

  await withAuthorizedClient(async (drive) => {
    const folderId = await resolveQrMenuFolder(drive);
    const shortId = menuShortId();
    const name = resolveMenuFileName(shortId);
    const fileId = await writeMenuFile(drive, folderId, name, pdf);
    store({
      google_drive_menu_folder_id: folderId,
      google_drive_menu_file_id: fileId,
      google_drive_menu_short_id: shortId,
      google_drive_menu_sharing_enabled: 'false',
      google_drive_menu_file_name: name,
      google_drive_menu_web_view_link: viewLinkOf(fileId),
    });
    await ensureQrMenuPublicPermission(drive, fileId);
    store({
      google_drive_menu_sharing_enabled: 'true',
      google_drive_menu_source: source,
      google_drive_menu_updated_at: now(),
      google_drive_menu_generator_prefs: prefs,
    });
  });
}

export function setQrMenuSharing(enabled: boolean): Promise<void> {
  return driveQueue.queueOperation(async (signal) => {
    const fileId = stored('google_drive_menu_file_id');
    if (!safeId(fileId)) fail('menu_not_published');
    const drive = await getAuthorizedClient(signal);
    await (enabled ? ensureQrMenuPublicPermission : withdrawPublicAccess)(drive, fileId);
    store({ google_drive_menu_sharing_enabled: String(enabled) });
  });
}

function menuShortId(): string {
  const known = stored('google_drive_menu_short_id');
  return /^[a-z0-9]{6}$/.test(known) ? known : randomBytes(3).toString('hex');
}

/** A stored file that is no longer valid is not replaced by a new one: the link must never change unnoticed. */
async function writeMenuFile(drive: DriveClient, folderId: string, name: string, pdf: Buffer): Promise<string> {
  const fileId = stored('google_drive_menu_file_id') || undefined;
  if (fileId) await validateQrMenuFile(drive, fileId);
  const appProperties = { ...markOf(drive), ...MENU_FILE_KIND };
  const writtenId = await uploadResumably(drive, {
    fileId,
    metadata: { name, mimeType: PDF_MIME_TYPE, appProperties, parents: fileId ? undefined : [folderId] },
    fields: 'id',
    size: pdf.length,
    read: (start, end) => pdf.subarray(start, end),
  });
  return fileId ?? writtenId ?? fail('upload_failed');
}

async function ensureQrMenuPublicPermission(drive: DriveClient, fileId: string): Promise<void> {
  if ((await publicPermissionsOf(drive, fileId)).some(({ role }) => role === 'reader')) return;
  await drive.permissions.create({ fileId, requestBody: { type: 'anyone', role: 'reader' }, fields: 'id,type,role' });
}

async function withdrawPublicAccess(drive: DriveClient, fileId: string): Promise<void> {
  for (const { id } of await publicPermissionsOf(drive, fileId)) {
    if (id) await drive.permissions.delete({ fileId, permissionId: id });
  }
}

async function publicPermissionsOf(drive: DriveClient, fileId: string) {
  await validateQrMenuFile(drive, fileId);
  const { data } = await drive.permissions.list({ fileId, fields: 'permissions(id,type,role)' });
  return (data.permissions ?? []).filter(({ type }) => type === 'anyone');
}

/** The file will be made public, so this check keeps a wrong id from exposing a backup. */
async function validateQrMenuFile(drive: DriveClient, fileId: string): Promise<void> {
  if (!safeId(fileId)) fail('menu_file_invalid');
  const { data: file } = await drive.files
    .get({ fileId, fields: 'id,mimeType,parents,trashed,appProperties' })
    .catch(() => fail('menu_file_invalid'));
  const backupFolders = [...readOwnedDestinations(), stored('google_drive_folder_id')];
  const isOurs = holdsProperties(file, { ...MENU_FILE_KIND, mirel_installation_id: drive.marker });
  const liesWithBackups = file.parents?.some((parent) => backupFolders.includes(parent));
  if (file.trashed || file.mimeType !== PDF_MIME_TYPE || !isOurs || liesWithBackups) fail('menu_file_invalid');
}
