import cors from 'cors';
import express, { type ErrorRequestHandler, type Express, type Request, type RequestHandler } from 'express';
import { log } from '../../platform/log.ts';
import { normalizeTunnelClientIp, TRUSTED_PROXY } from '../http/client-address.ts';
import { corsOptionsDelegate } from '../http/cors.ts';
import { databaseMaintenanceMiddleware } from '../http/database-admission.ts';
import { bodyErrorKind, refuseOversizeBody } from '../http/json-body.ts';
import { rateLimit } from '../http/rate-limits.ts';
import type { RouteTable } from '../http/router.ts';
import { securityHeaders } from '../http/security-headers.ts';
import { type Site, servePages } from './pages.ts';

/** The steps with which every listener begins: find the client's address, and check the page's origin. */
export function createApp(): Express {
  const app = express();
  app.set('trust proxy', TRUSTED_PROXY);
  app.use(normalizeTunnelClientIp, cors(corsOptionsDelegate));
  return app;
}

/** A listener for one kind of device, the kitchen screens or the waiters' terminals. */
interface DeviceApp {
  readonly site: Site;
  readonly readBody: RequestHandler;
  /** The answer to a body over the limit of `readBody`. */
  readonly tooLarge: (req: Request) => string;
  /** For each address outside the shop's network. */
  readonly requestsPerMinute: number;
  readonly routes: RouteTable;
}

export function createDeviceApp({ site, readBody, tooLarge, requestsPerMinute, routes }: DeviceApp): Express {
  const app = createApp();
  app.use(securityHeaders, readBody, refuseOversizeBody(tooLarge));
  app.use(databaseMaintenanceMiddleware);
  app.use('/api', rateLimit({ max: requestsPerMinute }));
  app.use(routes.middleware);
  servePages(app, site);
  app.use(answerInternalError(site.tag));
  return app;
}

function answerInternalError(tag: string): ErrorRequestHandler {
  return (error, _req, res, next) => {
    // A parser's error carries and quotes the body, which may hold a password.
    log.error(`${tag} Error:`, bodyErrorKind(error) ?? error);
    if (res.headersSent) next(error);
    else res.status(500).json({ error: 'Internal server error' });
  };
}
