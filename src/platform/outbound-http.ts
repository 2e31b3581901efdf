import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { type Fields, fieldsOf, parseJson } from '../rules/fields.ts';
import { assertOnlineAllowed, getOfflineModeAbortSignal, OfflineModeError } from './offline-mode.ts';

/**
 * For a host with addresses of both families, Node gives up each but the last after 250 ms. That is too soon for a distant
 * host over a slow line, and the last one often leads nowhere. This holds for every connection of the process.
 */
setDefaultAutoSelectFamilyAttemptTimeout(2500);

export interface OutboundRequest extends RequestInit {
  /** Names the feature in the offline-mode refusal. */
  readonly feature: string;
  /** Bounds the whole exchange, the reading of the answer's body included. */
  readonly timeoutMs: number;
  /** Replaces the platform's HTTP client. */
  readonly fetchImpl?: typeof fetch;
}

/**
 * `fetch` for every request that leaves the shop. Offline mode refuses or aborts it, and it always has a time limit.
 */
export async function fetchOutside(url: string | URL, request: OutboundRequest): Promise<Response> {
  const { feature, timeoutMs, signal, fetchImpl = fetch, ...init } = request;
  assertOnlineAllowed(feature);
  const offline = getOfflineModeAbortSignal();
  try {
    return await fetchImpl(url, { ...init, signal: boundedSignal(timeoutMs, offline, signal) });
  } catch (error) {
    throw offline.aborted ? new OfflineModeError(feature) : error;
  }
}

/**
 * Aborts with a "TimeoutError" after the time, or as soon as one of the sources does.
 * On Node 20, `AbortSignal.any` lets a time-out signal be collected before it fires; the timer here holds on to it.
 */
export function boundedSignal(timeoutMs: number, ...sources: (AbortSignal | null | undefined)[]): AbortSignal {
  const timeout = new AbortController();
  const expire = () => timeout.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'));
  setTimeout(expire, timeoutMs).unref();
  return AbortSignal.any([timeout.signal, ...sources.filter((source) => source instanceof AbortSignal)]);
}

/** The answer's body, or null once it grows past the limit; the rest is then never downloaded. */
export async function readBodyUpTo(response: Response, maxBytes: number): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The fields of a JSON answer; none when the body is anything else, or breaks off. */
export async function readAnswerFields(response: Response): Promise<Fields> {
  return fieldsOf(parseJson(await response.text().catch(() => '')));
}
