/*
 * Fetches one text from the feed under a time limit and a size limit. Offline mode is asked about
 * again after the transfer, on success and on failure, so a switch made meanwhile takes effect.
 */
import { assertOnlineAllowed } from '../../../platform/offline-mode.ts';
import { fetchOutside, readBodyUpTo } from '../../../platform/outbound-http.ts';

const REQUEST_TIMEOUT_MS = 15_000;

export interface FeedOptions {
  signal?: AbortSignal;
  /** Replaces the platform's HTTP client. */
  fetchImpl?: typeof fetch;
  /** Replaces the trusted signing key. */
  publicKey?: string;
}

interface Download {
  feature: 'Tax pack catalog' | 'Tax pack download';
  maxBytes: number;
  accept?: string;
}

/** Downloads a text, and stops as soon as it exceeds its size limit. */
export async function fetchText(url: string | URL, download: Download, options: FeedOptions): Promise<string> {
  const { feature, maxBytes, accept = 'application/json' } = download;
  const response = await fetchOutside(url, {
    feature,
    timeoutMs: REQUEST_TIMEOUT_MS,
    signal: options.signal,
    fetchImpl: options.fetchImpl,
    headers: { 'User-Agent': 'Harbrin-Tax-Pack-Manager', Accept: accept },
  });
  try {
    if (!response.ok) throw new Error(`Download failed with HTTP ${response.status}`);
    // A missing header counts as 0 and an unreadable one as NaN. Neither exceeds the limit, so the
    // counted read decides.
    const declaredBytes = Number(response.headers.get('content-length'));
    const body = declaredBytes > maxBytes ? null : await readBodyUpTo(response, maxBytes);
    if (!body) throw new Error('Downloaded artifact exceeds the size limit');
    assertOnlineAllowed(feature);
    return body.toString('utf8');
  } catch (error) {
    // Releases the unread body. A failing cancel is ignored so that it cannot hide the original
    // error.
    await response.body?.cancel().catch(() => {});
    assertOnlineAllowed(feature);
    throw error;
  }
}
