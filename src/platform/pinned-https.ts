/** HTTPS to an address that someone typed: the host's addresses are checked first, and the socket goes to one of those. */
import { Resolver } from 'node:dns/promises';
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { type RequestOptions, request } from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { CodedError, errorCode } from '../rules/errors.ts';
import { isBlockedSsrfTarget } from './ip-addresses.ts';

export const HOST_NOT_FOUND = 'ENOTFOUND';
export const BODY_TOO_LARGE = 'ERR_BODY_TOO_LARGE';

/** The network access that a fetch uses. Only code can replace it: no setting relaxes the block list. */
export interface Network {
  createResolver(): {
    resolve4(host: string): Promise<string[]>;
    resolve6(host: string): Promise<string[]>;
    cancel(): void;
  };
  isBlocked(address: string): boolean;
  readonly connection?: Pick<RequestOptions, 'ca' | 'port'>;
}

export const PUBLIC_INTERNET: Network = { createResolver: () => new Resolver(), isBlocked: isBlockedSsrfTarget };

export interface PinnedRequest {
  readonly userAgent: string;
  readonly maxBytes: number;
  readonly signal: AbortSignal;
}

export interface PinnedResponse {
  readonly status: number;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
}

/** An address of the host, IPv4 first. One blocked address refuses the whole host. */
export async function resolvePublicHostname(hostname: string, signal: AbortSignal, network: Network): Promise<string> {
  const host = hostname.replace(/^\[|\]$/g, '');
  const addresses = isIP(host) ? [host] : await queryAddresses(host, signal, network);
  const [first] = addresses;
  if (first === undefined) throw new CodedError(HOST_NOT_FOUND, `${host} has no address`);
  if (addresses.some((address) => network.isBlocked(address))) throw new Error(`${host} is not a public host`);
  return first;
}

async function queryAddresses(host: string, signal: AbortSignal, network: Network): Promise<string[]> {
  signal.throwIfAborted();
  const resolver = network.createResolver();
  const cancel = () => resolver.cancel();
  signal.addEventListener('abort', cancel);
  const answers = await Promise.allSettled([resolver.resolve4(host), resolver.resolve6(host)]);
  signal.removeEventListener('abort', cancel);
  signal.throwIfAborted();

  const addresses = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
  if (addresses.length > 0) return addresses;
  for (const answer of answers) {
    if (answer.status === 'rejected' && !meansNoRecords(answer.reason)) throw answer.reason;
  }
  return [];
}

function meansNoRecords(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'ENODATA' || code === HOST_NOT_FOUND;
}

/**
 * One GET, following no redirect. The certificate is checked against the URL's host name, but the socket goes to
 * `address`, whatever the name resolves to by now.
 */
export async function fetchPinnedHttps(
  url: URL,
  address: string,
  { userAgent, maxBytes, signal }: PinnedRequest,
  network: Network,
): Promise<PinnedResponse> {
  signal.throwIfAborted();
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    // No agent, because a pooled socket is found by host name and may lead to another address.
    const options = { ...network.connection, agent: false, lookup: pinnedTo(address), signal };
    request(url, { ...options, headers: { 'User-Agent': userAgent } }, resolve)
      .on('error', reject)
      .end();
  });

  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response) {
    size += chunk.length;
    if (size > maxBytes) throw new CodedError(BODY_TOO_LARGE, `The answer is longer than ${maxBytes} bytes`);
    chunks.push(chunk);
  }
  // A body without a declared length ends with the connection, so an abort can look like its end.
  signal.throwIfAborted();
  return { status: response.statusCode ?? 502, headers: response.headers, body: Buffer.concat(chunks) };
}

function pinnedTo(address: string): LookupFunction {
  const family = isIP(address);
  // Answers asynchronously, like a real lookup, so that the error listeners exist before a connection can fail.
  return (_hostname, { all }, found) =>
    setImmediate(() => (all ? found(null, [{ address, family }]) : found(null, address, family)));
}
