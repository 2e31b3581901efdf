import type { ErrorRequestHandler, Express, RequestHandler } from 'express';
import { getDbHealth } from '../../db/health.ts';
import { envText } from '../../platform/environment.ts';
import { log } from '../../platform/log.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { announceFailedRequests, announceWrites, captureUnhandledFailures } from '../http/answer-hooks.ts';
import { databaseMaintenanceMiddleware } from '../http/database-admission.ts';
import {
  apiBodyTooLarge,
  apiJsonBody,
  BODY_TOO_LARGE,
  bodyErrorKind,
  jsonBody,
  refuseOversizeBody,
} from '../http/json-body.ts';
import { apiRouteRateLimits } from '../http/rate-limits.ts';
import { requireAuth } from '../http/require-auth.ts';
import { securityHeaders } from '../http/security-headers.ts';
import { MOUNTS } from '../mounts.ts';
import { createApp } from './chain.ts';
import { serveDownloads } from './downloads.ts';
import { Listener } from './listener.ts';
import { type Site, servePages } from './pages.ts';

/** Open to anyone, so it does not get the large body limit of imports. */
const PRE_LOGIN_PATH = '/api/support-ticket/pre-login';
const PRE_LOGIN_BODY_LIMIT = '300kb';

const SITE: Site = {
  tag: '[Server]',
  servingLine: 'Serving frontend from:',
  missingHeading: 'Mirel – Frontend not built',
  answers: (path) => !/^\/api(\/|$)/i.test(path),
  routePattern: /^\/+[\w-]+(\/[\w-]+)*\/*$/,
};

/** Serves the API, the till's screens, the installers and the kitchen WebSocket. */
export const mainListener = new Listener({
  name: 'server',
  label: 'Main server',
  tag: SITE.tag,
  createApp: createMainApp,
  upgradeFailure: 'KDS WebSocket upgrade failed:',
});

function createMainApp(): Express {
  const app = createApp();
  app.use(announceFailedRequests);

  app.use(PRE_LOGIN_PATH, jsonBody(PRE_LOGIN_BODY_LIMIT));
  app.use(apiJsonBody());
  app.use(refuseOversizeBody((req) => (req.path === PRE_LOGIN_PATH ? BODY_TOO_LARGE : apiBodyTooLarge(req))));

  preventApiCaching(app);
  app.use('/api', databaseMaintenanceMiddleware, ...apiRouteRateLimits());
  app.use(securityHeaders, requireAuth);
  app.get('/api/health', answerHealth);
  registerRoutes(app);

  serveDownloads(app);
  servePages(app, SITE);
  app.use(answerError);
  return app;
}

/** An answer may carry a renewed token, and a cached copy would hand an older one back. */
function preventApiCaching(app: Express): void {
  app.set('etag', false);
  app.use('/api', (_req, res, next) => {
    res.setHeader('Cache-Control', 'no-store');
    next();
  });
}

function registerRoutes(app: Express): void {
  app.use(captureUnhandledFailures, announceWrites);
  for (const [path, routes] of MOUNTS) app.use(path, routes.middleware);
}

const answerHealth: RequestHandler = (_req, res) => {
  const health = getDbHealth();
  res.status(health.ok ? 200 : 503).json({
    status: health.ok ? 'ok' : 'error',
    db: health.ok ? 'ok' : health.error,
    service: 'Mirel Local API',
    version: envText('npm_package_version') ?? '2.4.7',
    timestamp: new Date().toISOString(),
  });
};

const answerError: ErrorRequestHandler = (error, _req, res, next) => {
  const { status, message } = fieldsOf(error);
  if (res.headersSent) {
    next(error);
  } else if (bodyErrorKind(error) === 'entity.parse.failed') {
    res.status(400).json({ error: 'Malformed JSON request body' });
  } else if (typeof status === 'number' && status >= 400 && status < 500) {
    res.status(status).json({ error: message || 'Client error' });
  } else {
    log.error('[Server] Error:', error);
    res.status(500).json({ error: 'Internal server error' });
  }
};
