import type { Request, RequestHandler } from 'express';
import { isLiveSupportRequest } from '../../links/support/remote/sessions.ts';
import { findLiveSession, type LiveSession } from '../../shop/identity/live-session.ts';
import { renewSessionOnce } from '../../shop/identity/session-renewal.ts';
import { bearerToken } from '../../shop/identity/session-tokens.ts';

const ACCEPT_RENEWED_TOKEN_HEADER = 'x-accept-renewed-token';
export const RENEWED_TOKEN_HEADER = 'X-Renewed-Token';

/** What may be asked without a session, by lower-cased path. These routes check what they need themselves. */
const OPEN_PATHS: readonly (readonly [method: string, path: RegExp])[] = [
  ['*', /^\/api\/health$/],
  ['*', /^\/api\/auth(\/|$)/],
  ['GET', /^\/api\/products(\/.*)?\/image$/],
  ['GET', /^\/api\/customer-display\/feed$/],
  ['POST', /^\/api\/support-ticket\/pre-login$/],
  ['GET', /^\/api\/support-ticket\/pre-login\/(profile|[0-9a-f-]{36}\/status)$/],
];

/** Where a user who has just been deactivated must be shut out at once. */
const UNCACHED_PATHS = /^\/api\/(kds|kitchen|order-items)/;

/** The main listener's session check. It compares the path as the routers do: not decoded, and ignoring case. */
export const requireAuth: RequestHandler = (req, res, next) => {
  const path = req.path.toLowerCase();
  if (isOpen(req.method, path)) return next();

  const token = bearerToken(req.headers.authorization);
  if (token === undefined) return res.status(401).json({ error: 'Authentication required' });

  const session = findRequestSession(req, { cached: !UNCACHED_PATHS.test(path) });
  if (!session) return res.status(401).json({ error: 'Invalid or expired token' });

  req.user = session.user;
  const renewed = req.get(ACCEPT_RENEWED_TOKEN_HEADER) === '1' && renewSessionOnce(token, session.claims);
  if (renewed) res.setHeader(RENEWED_TOKEN_HEADER, renewed);
  return next();
};

/** The session of the request's bearer token. A remote-support token is accepted only through the support tunnel. */
export function findRequestSession(req: Request, { cached = false } = {}): LiveSession | undefined {
  return findLiveSession(bearerToken(req.headers.authorization), {
    cached,
    acceptsSupport: (claims) => isLiveSupportRequest(req, claims),
  });
}

/** Whether a request is allowed without a session. The path is in lower case. */
export function isOpen(method: string, path: string): boolean {
  if (!path.startsWith('/api')) return true;
  return OPEN_PATHS.some(([allowed, pattern]) => (allowed === '*' || allowed === method) && pattern.test(path));
}
