import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import type { RequestHandler } from 'express';
import { isLoopbackAddress, normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { LOCAL_HOST_NAMES } from '../../rules/allowed-urls.ts';
import type { ApiRequest } from './request.ts';

/**
 * Only a proxy on this machine may report the client. Express then takes the right-most `x-forwarded-for` entry that is
 * not loopback. The entries to the left of it come from the client and cannot be trusted.
 */
export const TRUSTED_PROXY = 'loopback';

const FORWARDING_HEADERS = [
  'forwarded',
  'x-forwarded-for',
  'x-forwarded-host',
  'x-real-ip',
  'true-client-ip',
  'cf-connecting-ip',
  'cf-ray',
  'cdn-loop',
  'via',
];

/** The client's address in normalised form, as used by rate limits, lockouts and PIN budgets. */
export function clientAddress(req: ApiRequest): string {
  return normalizeIpForRateLimit(req.ip ?? req.socket.remoteAddress ?? 'unknown');
}

export function hasLoopbackPeer(req: IncomingMessage): boolean {
  return isLoopbackAddress(req.socket.remoteAddress);
}

/** Whether something relayed the request. An empty header counts too. */
export function isForwardedRequest(req: IncomingMessage): boolean {
  return FORWARDING_HEADERS.some((name) => req.headers[name] !== undefined);
}

/** Whether the request was made at this computer itself, rather than through a tunnel that ends here. */
export function isDirectLoopbackRequest(req: IncomingMessage): boolean {
  const hostName = (req.headers.host ?? '').trim().toLowerCase().replace(/:\d+$/, '');
  return hasLoopbackPeer(req) && LOCAL_HOST_NAMES.includes(hostName) && !isForwardedRequest(req);
}

/** A Cloudflare connector on this machine sends the client's address only in its own header. */
export const normalizeTunnelClientIp: RequestHandler = (req, _res, next) => {
  const visitor = req.get('cf-connecting-ip')?.trim();
  if (visitor && isIP(visitor) && !req.headers['x-forwarded-for'] && hasLoopbackPeer(req)) {
    req.headers['x-forwarded-for'] = visitor;
  }
  next();
};
