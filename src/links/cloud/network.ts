import { fetchOutside, readAnswerFields } from '../../platform/outbound-http.ts';
import { PendingWork } from '../../platform/pending-work.ts';
import { withShutdownTimeout } from '../../platform/shutdown-timeout.ts';
import { isPlaceholderHost } from '../../rules/cloud/addresses.ts';
import { CodedError } from '../../rules/errors.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import { assertNoDeletionRunning, link } from './state.ts';

export const REQUEST_TIMEOUT_MS = 8000;
const NETWORK_IDLE_TIMEOUT_MS = 5000;

const cloudNetworkOperations = new PendingWork();

/** A refused account request. Callers tell the refusals apart by `status`. */
export class CloudRequestError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
    this.name = 'CloudRequestError';
  }
}

/** Every request of the link leaves through here. The answer comes back read to its end, whatever its status. */
export async function trackedFetch(url: URL, init: RequestInit, allowDuringDeletion = false): Promise<Response> {
  if (!allowDuringDeletion) assertNoDeletionRunning();
  const response = await cloudNetworkOperations.track(exchange(url, init));
  if (!allowDuringDeletion) assertNoDeletionRunning();
  return response;
}

async function exchange(url: URL, init: RequestInit): Promise<Response> {
  const shutdown = link.shutdownController.signal;
  const response = await fetchOutside(url, {
    ...init,
    signal: init.signal ? AbortSignal.any([init.signal, shutdown]) : shutdown,
    feature: 'Cloud sync',
    timeoutMs: REQUEST_TIMEOUT_MS,
    fetchImpl: isPlaceholderHost(url) ? () => Promise.reject(unreachableServer(url)) : undefined,
  });
  const body = response.body && (await response.arrayBuffer().catch(() => null));
  return new Response(body, { status: response.status, headers: response.headers });
}

/** The error that `fetch` throws for a host name that does not exist. */
export function unreachableServer(url: string | URL): TypeError {
  const cause = new CodedError('ENOTFOUND', `${new URL(url).hostname} does not exist`);
  return new TypeError('fetch failed', { cause });
}

/** Resolves when no request is open, and after five seconds at the latest. */
export async function waitForCloudNetworkIdle(): Promise<void> {
  await withShutdownTimeout(cloudNetworkOperations.idle(), 'Cloud network', undefined, NETWORK_IDLE_TIMEOUT_MS).catch(
    () => {},
  );
}

/** The answer's fields; none when it is not a JSON object. A caller that gave up meanwhile does not get them. */
export async function readAnswer(response: Response, signal?: AbortSignal): Promise<Fields> {
  const answer = await readAnswerFields(response);
  throwIfRequestAborted(signal);
  return answer;
}

/** The service's own error message, or else what failed and with which status. */
export function refusalText(message: unknown, what: string, { status }: Response): string {
  return toText(message || `${what} (${status})`);
}

export function assertAccepted(response: Response, what: string, message?: unknown): void {
  if (!response.ok) throw new Error(refusalText(message, what, response));
}

export function throwIfRequestAborted(signal?: AbortSignal): void {
  if (!signal?.aborted) return;
  throw signal.reason instanceof Error ? signal.reason : new Error('Cloud request cancelled');
}
