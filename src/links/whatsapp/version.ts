/*
 * Finds the WhatsApp Web version to claim when connecting. It tries a page at a configured origin
 * first, and asks the client library only if that gives nothing. One signal, joined from the
 * start's and offline mode's, cancels both ways.
 */
import { envText } from '../../platform/environment.ts';
import { getOfflineModeAbortSignal } from '../../platform/offline-mode.ts';
import { fetchOutside } from '../../platform/outbound-http.ts';
import { loadClientLibrary, type WebVersion } from './client.ts';
import { abortable } from './work.ts';

const VERSION_FETCH_TIMEOUT_MS = 5000;

/** WhatsApp turns away a client that claims too old a version. Never fails: undefined leaves it to the library. */
export async function resolveWaWebVersion(startSignal: AbortSignal): Promise<WebVersion | undefined> {
  const signal = AbortSignal.any([startSignal, getOfflineModeAbortSignal()]);
  try {
    // A failed page must not end the search, so its error is swallowed here and the library still
    // gets its turn.
    const listed = await readVersionPage(signal).catch(() => undefined);
    if (listed) return listed;
    const library = await abortable(loadClientLibrary, signal);
    return await abortable(() => library.latestVersion(signal), signal);
  } catch {
    return undefined;
  }
}

async function readVersionPage(signal: AbortSignal): Promise<WebVersion | undefined> {
  const origin = envText('MIREL_WHATSAPP_VERSION_URL');
  if (!origin) return undefined;
  const url = new URL('/whatsapp-versions/', origin);
  if (url.protocol !== 'https:') return undefined;
  const page = await fetchOutside(url, { feature: 'WhatsApp', timeoutMs: VERSION_FETCH_TIMEOUT_MS, signal });
  // The first match counts: '2.3000.1234' gives [2, 3000, 1234].
  const revision = page.ok ? /2\.3000\.(\d+)/.exec(await page.text())?.[1] : undefined;
  return revision ? [2, 3000, Number(revision)] : undefined;
}
