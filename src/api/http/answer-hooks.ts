import type { RequestHandler, Response } from 'express';
import { log } from '../../platform/log.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { emit } from '../../shop/events.ts';
import { recordFailure } from './failures.ts';

/* These hooks run after the answer is sent, so they cannot change it. They save the path before routers trim it. */

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];
const UNMATCHED = '<unmatched>';

/**
 * Runs the hook as soon as the handler has handed its whole answer over, also when its client has gone. The event "finish"
 * comes only when the client has read the answer, which may be during a restore, or never.
 */
export function onHandled(res: Response, hook: () => void): void {
  const { end } = res;
  res.end = (...args: unknown[]) => {
    Reflect.apply(end, res, args);
    hook();
    return res;
  };
}

/** `onHandled`, but only for an answer that somebody is still there to receive. */
function onAnswered(res: Response, hook: () => void): void {
  onHandled(res, () => {
    if (!res.req.socket.destroyed) hook();
  });
}

export const announceFailedRequests: RequestHandler = (req, res, next) => {
  onAnswered(res, () => {
    if (res.statusCode < 500) return;
    const route = req.route ? apiRoutePattern(req.originalUrl, fieldsOf(req.route).path) : req.baseUrl || UNMATCHED;
    emit('requestFailed', { method: req.method, route, status: res.statusCode });
  });
  next();
};

/** Such as "/api/orders/:id". The mount is read off the URL, because Express forgets it once an error leaves a router. */
function apiRoutePattern(url: string, routePath: unknown): string {
  if (typeof routePath !== 'string' || /[*{(]/.test(routePath)) return UNMATCHED;
  const asked = url.replace(/\?.*/, '').split('/').filter(Boolean);
  const route = routePath.split('/').filter(Boolean);
  if (route.length > asked.length) return UNMATCHED;
  return `/${[...asked.slice(0, asked.length - route.length), ...route].join('/')}`;
}

/** Records the server errors that no route has recorded itself. */
export const captureUnhandledFailures: RequestHandler = (req, res, next) => {
  const path = req.path.toLowerCase();
  onAnswered(res, () => {
    if (res.statusCode < 500 || req.diagnosticsCaptured) return;
    if (!path.startsWith('/api/') || path.startsWith('/api/diagnostics')) return;
    try {
      recordFailure(req, 'hb.backend.http.unhandled', 'unknown');
    } catch (error) {
      log.debug('[Diagnostics] Could not record a failed request:', error);
    }
  });
  next();
};

/** Many routes change stock or other shop data. Every write is announced here, so that no route has to do it. */
export const announceWrites: RequestHandler = (req, res, next) => {
  const { method, path } = req;
  if (!READING_METHODS.includes(method) && path.toLowerCase().startsWith('/api/')) {
    onAnswered(res, () => {
      if (res.statusCode < 400) emit('writeAnswered', { path });
    });
  }
  next();
};
