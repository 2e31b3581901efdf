import type { WebContents } from 'electron';
import { host } from '../../platform/host.ts';
import { getLocalIP } from '../../platform/lan-addresses.ts';
import { log } from '../../platform/log.ts';
import { getServerPort } from '../../platform/ports.ts';
import { isAllowedLocalWindowUrl, isSafeExternalUrl } from '../../rules/allowed-urls.ts';
import { errorMessage } from '../../rules/errors.ts';
import { getPopupWindowOptions } from './options.ts';

const isLocal = (url: string) => isAllowedLocalWindowUrl(url, getServerPort(), getLocalIP());

/** The page may go to, and open, local pages only. Other web addresses go to the system's browser. */
export function confineToLocalPages(page: WebContents): void {
  page.on('will-navigate', (event, url) => {
    if (isLocal(url)) return;
    event.preventDefault();
    if (isSafeExternalUrl(url)) void openInBrowser(url);
    else log.warn('[Mirel] Blocked unsafe navigation URL:', url);
  });

  page.setWindowOpenHandler(({ url }) => {
    const isBlank = url === '' || url === 'about:blank';
    if (isLocal(url)) return { action: 'allow', overrideBrowserWindowOptions: getPopupWindowOptions(isBlank) };
    if (isSafeExternalUrl(url)) void openInBrowser(url);
    else log.warn('[Mirel] Blocked unsafe external URL scheme:', url);
    return { action: 'deny' };
  });
}

async function openInBrowser(url: string): Promise<void> {
  try {
    await host().openExternal(url);
  } catch (error) {
    log.warn('[Mirel] Failed to open external URL:', errorMessage(error));
  }
}
