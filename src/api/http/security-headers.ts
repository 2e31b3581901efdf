import type { IncomingMessage } from 'node:http';
import type { RequestHandler } from 'express';
import { seam } from '../../platform/seam.ts';

/** The origin to which pages may send usage analytics, or null while they may send none. */
export const analyticsOrigin = seam<() => string | null>('the analytics origin');

/** The Host header is the client's own text, so only a plain name or address may find its way into the policy. */
const SAFE_HOST = /^([a-z0-9.-]+|\[[0-9a-f:]+\])(:\d{1,5})?$/i;

const FIXED_SOURCES = [
  "default-src 'self'",
  "script-src 'self' 'unsafe-inline'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self' data:",
].join('; ');

export const securityHeaders: RequestHandler = (req, res, next) => {
  res.setHeader('X-Content-Type-Options', 'nosniff');
  res.setHeader('Content-Security-Policy', buildCspHeader(req));
  next();
};

/** No evaluated or remote script, and connections only back to the address by which the page was reached. */
function buildCspHeader({ headers: { host = '' } }: IncomingMessage): string {
  const own = SAFE_HOST.test(host) ? `'self' http://${host} ws://${host} wss://${host}` : "'self'";
  const analytics = analyticsOrigin.get()();
  return `${FIXED_SOURCES}; connect-src ${analytics ? `${own} ${analytics}` : own}; frame-ancestors 'none'`;
}
