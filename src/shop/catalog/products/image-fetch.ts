/** Fetches a picture from the public internet on behalf of the back office. Nothing of it is stored. */
import { getOfflineModeAbortSignal, isOfflineMode, OfflineModeError } from '../../../platform/offline-mode.ts';
import { boundedSignal } from '../../../platform/outbound-http.ts';
import {
  BODY_TOO_LARGE,
  fetchPinnedHttps,
  HOST_NOT_FOUND,
  type Network,
  type PinnedResponse,
  PUBLIC_INTERNET,
  resolvePublicHostname,
} from '../../../platform/pinned-https.ts';
import { errorCode } from '../../../rules/errors.ts';
import { Refusal } from '../../../rules/refusal.ts';

const MAX_FETCH_BYTES = 10 * 1024 * 1024;
const MAX_REDIRECTS = 5;
const TIME_LIMIT_MS = 15_000;
const USER_AGENT = 'Harbrin-ImageProxy/1.0';

const offline = () => new Refusal(503, 'offline_mode');
const notHttps = () => new Refusal(400, 'Only HTTPS URLs are supported');
const tooLarge = () => new Refusal(413, 'Image too large (max 10 MB)');
const notFetched = () => new Refusal(502, 'Could not fetch the image');

/** The picture as a Base64 data URI. */
export async function fetchImage(url: unknown, cancelled?: AbortSignal, network = PUBLIC_INTERNET): Promise<string> {
  if (typeof url !== 'string' || !url) throw new Refusal(400, 'URL is required');
  assertOnline();
  if (!url.startsWith('https://')) throw notHttps();

  const signal = boundedSignal(TIME_LIMIT_MS, cancelled, getOfflineModeAbortSignal());
  const { status, headers, body } = await followRedirects(url, signal, network);

  if (status < 200 || status > 299) throw notFetched();
  const contentType = headers['content-type'] ?? '';
  if (!contentType.startsWith('image/')) throw new Refusal(400, 'URL does not point to an image');
  if (Number.parseInt(headers['content-length'] ?? '', 10) > MAX_FETCH_BYTES) throw tooLarge();
  return `data:${contentType.replace(/;.*/, '').trim()};base64,${body.toString('base64')}`;
}

/** By hand, so that every hop passes the same checks as the first. */
async function followRedirects(address: string, signal: AbortSignal, network: Network): Promise<PinnedResponse> {
  let url = readUrl(address);
  for (let redirects = 0; ; redirects++) {
    const response = await fetchOnce(url, signal, network);
    if (response.status < 300 || response.status > 399) return response;
    const { location } = response.headers;
    if (!location) throw notFetched();
    if (redirects === MAX_REDIRECTS) throw new Refusal(502, 'Too many redirects');
    url = readUrl(location, url.href);
  }
}

function readUrl(address: string, base?: string): URL {
  if (!URL.canParse(address, base)) throw new Refusal(400, 'Invalid URL');
  const url = new URL(address, base);
  if (url.protocol !== 'https:') throw notHttps();
  if (url.username || url.password) throw new Refusal(400, 'URLs with user credentials are not allowed');
  // The parser drops a port that is the scheme's own.
  if (url.port) throw new Refusal(400, 'Non-standard ports are not allowed');
  return url;
}

async function fetchOnce(url: URL, signal: AbortSignal, network: Network): Promise<PinnedResponse> {
  const address = await resolvePublicHostname(url.hostname, signal, network).catch((error: unknown) => {
    assertNotInterrupted(signal);
    if (errorCode(error) === HOST_NOT_FOUND) throw new Refusal(502, 'Could not resolve hostname');
    throw new Refusal(400, 'URL is not allowed');
  });
  assertOnline();

  const request = { userAgent: USER_AGENT, maxBytes: MAX_FETCH_BYTES, signal };
  const response = await fetchPinnedHttps(url, address, request, network).catch((error: unknown) => {
    assertNotInterrupted(signal);
    throw errorCode(error) === BODY_TOO_LARGE ? tooLarge() : notFetched();
  });
  assertOnline();
  return response;
}

function assertOnline(): void {
  if (isOfflineMode()) throw offline();
}

function assertNotInterrupted(signal: AbortSignal): void {
  assertOnline();
  if (signal.reason instanceof OfflineModeError) throw offline();
  if (signal.aborted) throw new Refusal(504, 'Request timed out');
}
