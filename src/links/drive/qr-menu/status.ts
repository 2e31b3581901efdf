import { qrPrintDataUrl } from '../../../platform/qr-code.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { googleEndpoints } from '../google/endpoints.ts';
import { safeId, stored } from '../settings.ts';
import { getSignInStatus } from '../status.ts';
import { qrMenuGeneratorPrefs } from './generator-prefs.ts';

export const MENU_SOURCES = ['generated', 'uploaded'] as const;

/** Asks Drive nothing, so it works while disconnected. */
export async function getQrMenuStatus() {
  const { configured, connected } = getSignInStatus();
  const storedId = stored('google_drive_menu_file_id');
  const fileId = safeId(storedId) ? storedId : null;
  const link = fileId && viewLinkOf(fileId);
  const source = stored('google_drive_menu_source');
  const generator_prefs = qrMenuGeneratorPrefs();
  return {
    configured,
    connected,
    published: fileId !== null,
    file_id: fileId,
    file_name: stored('google_drive_menu_file_name') || null,
    web_view_link: link,
    sharing_enabled: stored('google_drive_menu_sharing_enabled') === 'true',
    source: isOneOf(MENU_SOURCES, source) ? source : null,
    updated_at: stored('google_drive_menu_updated_at') || null,
    qr_data_url: link && (await qrPrintDataUrl(link, { width: 512, margin: 2 })),
    qr_download_data_url: link && (await qrPrintDataUrl(link, { width: 1024, margin: 3 })),
    generator_prefs,
  };
}

export function viewLinkOf(fileId: string): string {
  return `${googleEndpoints.get().viewer}/file/d/${encodeURIComponent(fileId)}/view`;
}
