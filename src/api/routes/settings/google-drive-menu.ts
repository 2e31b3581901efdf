import { fail } from '../../../links/drive/errors.ts';
import { saveQrMenuGeneratorPrefs } from '../../../links/drive/qr-menu/generator-prefs.ts';
import { PDF_MIME_TYPE, publishQrMenuPdf, setQrMenuSharing } from '../../../links/drive/qr-menu/publication.ts';
import { getQrMenuStatus } from '../../../links/drive/qr-menu/status.ts';
import { MAX_PDF_HTML_BYTES, renderHtmlToPdfBuffer } from '../../../printers/html-to-pdf.ts';
import { requireAnyPermission } from '../../http/permission-guards.ts';
import { type ApiRequest, bodyOf } from '../../http/request.ts';
import { router } from '../../http/router.ts';
import { DRIVE_FAILURES, queued } from './google-drive.ts';

/** Whoever manages the menu may publish it, without needing the permission for backups. */
const requireQrMenuPermission = requireAnyPermission('catalog.manage', 'google-drive.manage');

export const googleDriveMenuRoutes = router(
  [
    ['GET', '/google-drive/qr-menu', requireQrMenuPermission, getQrMenuStatus],
    ['PUT', '/google-drive/qr-menu/preferences', requireQrMenuPermission, putPreferences],
    ['POST', '/google-drive/qr-menu/generate', requireQrMenuPermission, queued(postGenerated)],
    ['POST', '/google-drive/qr-menu/upload', requireQrMenuPermission, queued(postUploaded)],
    ['PUT', '/google-drive/qr-menu/sharing', requireQrMenuPermission, queued(putSharing)],
  ],
  { failures: DRIVE_FAILURES },
);

function putPreferences(req: ApiRequest) {
  saveQrMenuGeneratorPrefs(bodyOf(req));
  return getQrMenuStatus();
}

async function postGenerated(req: ApiRequest) {
  const { html, pageSize, preferences } = bodyOf(req);
  if (typeof html !== 'string' || !html) fail('menu_pdf_invalid');
  if (Buffer.byteLength(html) > MAX_PDF_HTML_BYTES) fail('menu_pdf_too_large');
  const pdf = await renderHtmlToPdfBuffer({ html, pageSize: pageSize === 'Letter' ? 'Letter' : 'A4' });
  await publishQrMenuPdf(pdf, 'generated', preferences);
  return getQrMenuStatus();
}

async function postUploaded(req: ApiRequest) {
  const { mimeType, fileName, data } = bodyOf(req);
  const isNamedPdf = typeof fileName === 'string' && /\.pdf$/i.test(fileName);
  if (mimeType !== PDF_MIME_TYPE || !isNamedPdf || typeof data !== 'string') fail('menu_pdf_invalid');
  await publishQrMenuPdf(Buffer.from(data, 'base64'), 'uploaded');
  return getQrMenuStatus();
}

async function putSharing(req: ApiRequest) {
  const { enabled } = bodyOf(req);
  if (typeof enabled !== 'boolean') fail('preferences_invalid');
  await setQrMenuSharing(enabled);
  return getQrMenuStatus();
}
