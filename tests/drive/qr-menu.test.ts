import { expect, it } from 'vitest';
import { DRIVE, google, refused, useDriveShop } from './linked-shop.ts';

const { shop, connect } = useDriveShop({
  host: { printToPdf: async ({ pageSize }) => Buffer.from(`%PDF-${pageSize}`) },
});

const MENU = `${DRIVE}/qr-menu`;
const FIFTEEN_MIB = 15 * 1024 * 1024;
const PREFERENCES = {
  template: 'standard',
  pageSize: 'Letter',
  includeDescriptions: false,
  includeModifiers: true,
  includePhotos: true,
  includeOutOfStock: false,
  includeInactive: false,
  includeHidden: false,
};

const upload = (content = '%PDF-1', changes = {}) =>
  shop.owner.post(`${MENU}/upload`, {
    mimeType: 'application/pdf',
    fileName: 'a.PDF',
    data: btoa(content),
    ...changes,
  });
const generate = (body: object) => shop.owner.post(`${MENU}/generate`, body);
const share = (enabled: unknown) => shop.owner.put(`${MENU}/sharing`, { enabled });
const pngWidth = (dataUrl: string) => Buffer.from(dataUrl.replace(/.*,/, ''), 'base64').readUInt32BE(16);

it('publishes into a folder of its own, and keeps the link when the menu changes', async () => {
  await connect().ok();
  const first = await generate({ html: '<p>Tea</p>', pageSize: 'Letter', preferences: PREFERENCES }).ok();
  const file = google.item(first.file_id);
  expect(first).toMatchObject({ sharing_enabled: true, source: 'generated', generator_prefs: PREFERENCES });
  expect(first.web_view_link).toBe(`https://drive.google.com/file/d/${file.id}/view`);
  expect([first.qr_data_url, first.qr_download_data_url].map(pngWidth)).toEqual([512, 1024]);
  expect(file.name).toMatch(/^Corner Café - Menu \([0-9a-f]{6}\)\.pdf$/);
  expect(`${file.content}`).toBe('%PDF-Letter');
  expect(google.item(`${file.parents}`).name).toBe('corner_caf_harbrin_menu');

  await shop.set({ business_name: 'Tea/Room' });
  const second = await upload('%PDF-'.padEnd(FIFTEEN_MIB)).ok();
  expect(second).toMatchObject({ file_id: file.id, source: 'uploaded', generator_prefs: PREFERENCES });
  expect(file.name).toBe(first.file_name.replace('Corner Café', 'Tea Room'));
  expect(file.content?.length).toBe(FIFTEEN_MIB);
  expect(file.permissions).toMatchObject([{ type: 'anyone', role: 'reader' }]);
});

it('withdraws every public permission, and shares nothing that lies among the backups', async () => {
  expect(await share(true)).toMatchObject(refused(404, 'menu_not_published'));
  const { destination_folder_id } = await connect().ok();
  const file = google.item((await upload().ok()).file_id);
  file.permissions.push({ id: 'w', type: 'anyone', role: 'writer' }, { id: 'o', type: 'user', role: 'owner' });
  expect(await share(false).ok()).toMatchObject({ published: true, sharing_enabled: false });
  file.parents = [destination_folder_id];
  expect(await share(true)).toMatchObject(refused(409, 'menu_file_invalid'));
  expect(await upload()).toMatchObject(refused(409, 'menu_file_invalid'));
  expect(file.permissions).toMatchObject([{ id: 'o' }]);
});

it('refuses bad input before it asks for a sign-in', async () => {
  const invalid = refused(400, 'menu_pdf_invalid');
  const tooLarge = refused(413, 'menu_pdf_too_large');
  const badPreferences = refused(400, 'preferences_invalid');
  expect(await upload('%PDF')).toMatchObject(invalid);
  expect(await upload('%PDF-', { mimeType: 'text/plain' })).toMatchObject(invalid);
  expect(await generate({ html: '' })).toMatchObject(invalid);
  expect(await upload('%PDF-'.padEnd(FIFTEEN_MIB + 1))).toMatchObject(tooLarge);
  expect(await generate({ html: 'é'.repeat(FIFTEEN_MIB / 2 + 1) })).toMatchObject(tooLarge);
  expect(await share('true')).toMatchObject(badPreferences);
  expect(await generate({ html: 'x', preferences: [] })).toMatchObject(badPreferences);
  const save = (changes: object) => shop.owner.put(`${MENU}/preferences`, { ...PREFERENCES, ...changes });
  expect(await save({ includeHidden: undefined })).toMatchObject(badPreferences);
  expect((await save({ extra: 1 }).ok()).generator_prefs).toEqual(PREFERENCES);
  expect(await upload()).toMatchObject(refused(409, 'not_connected'));
});
