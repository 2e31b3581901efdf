/*
 * Decides for each request whether the `cors` middleware gets options or an error. The origin is
 * parsed once, then judged by its host name alone or, for a tunnel, against the request's own peer
 * and headers.
 */
import type { IncomingMessage } from 'node:http';
import type { CorsOptions, CorsOptionsDelegate } from 'cors';
import { isAllowedPrivateIp } from '../../platform/ip-addresses.ts';
import { parseUrl } from '../../rules/allowed-urls.ts';
import { hasLoopbackPeer, isForwardedRequest } from './client-address.ts';
import { getRemoteAccessHostnames } from './remote-access.ts';
import { RENEWED_TOKEN_HEADER } from './require-auth.ts';

/**
 * `origin: true` echoes whatever origin the request names, so the delegate must judge it first.
 * Unless exposed, the renewed token's header would be hidden from scripts of another origin.
 */
const corsOptions: CorsOptions = { origin: true, exposedHeaders: [RENEWED_TOKEN_HEADER] };

/** Admits pages of this machine, of the shop's network and of the owner's tunnel. Any other origin fails the request. */
export const corsOptionsDelegate: CorsOptionsDelegate<IncomingMessage> = (req, decide) => {
  const { origin } = req.headers;
  if (!origin) return decide(null, corsOptions);
  const url = parseUrl(origin);
  if (!url) return decide(new Error('Invalid origin format'));
  if (isSameOriginTunnelRequest(req, url) || isLocalOrigin(url)) return decide(null, corsOptions);
  return decide(new Error('Not allowed by CORS'));
};

function isLocalOrigin({ hostname }: URL): boolean {
  return hostname === 'localhost' || hostname.endsWith('.local') || isAllowedPrivateIp(hostname);
}

function isSameOriginTunnelRequest(req: IncomingMessage, origin: URL): boolean {
  return (
    origin.protocol === 'https:' &&
    origin.port === '' &&
    hasLoopbackPeer(req) &&
    isForwardedRequest(req) &&
    origin.hostname === req.headers.host?.trim().toLowerCase() &&
    getRemoteAccessHostnames().has(origin.hostname)
  );
}
