import type { NextFunction, Request, Response } from 'express';
import { isDatabaseAccessClosed } from '../../db/connection.ts';
import { DatabaseAdmissionReservation, isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import {
  consumeDatabaseMaintenanceHandoff,
  MAINTENANCE_HANDOFF_HEADER,
} from '../../db/maintenance/maintenance-handoff.ts';
import { isLoopbackAddress } from '../../platform/ip-addresses.ts';
import { withoutTrailingSlashes } from '../../rules/allowed-urls.ts';

declare module 'express-serve-static-core' {
  interface Request {
    /** Set on every counted request, so that a listener which forwards it can hand its admission on. */
    databaseAdmissionReservation?: DatabaseAdmissionReservation;
    /** Stops counting the request ahead of its answer, for a handler that maintenance need not wait for. */
    leaveDatabaseAdmission?: () => void;
  }
}

/** Their handlers take the maintenance lock, which would wait for ever for a request that was counted. */
const DATABASE_MAINTENANCE_ROUTES = new Set([
  'POST /api/db/import',
  'POST /api/db/backup',
  'POST /api/db/restore',
  'GET /api/db/download',
  'POST /api/db-tools/initialize',
  'POST /api/db-tools/currency-reset',
]);

/** Counts every `/api` request until its response ends, and turns requests away during maintenance and shutdown. */
export function databaseMaintenanceMiddleware(req: Request, res: Response, next: NextFunction): void {
  const path = `${req.baseUrl}${req.path}`.toLowerCase();
  if (!path.startsWith('/api')) {
    next();
    return;
  }
  if (isDatabaseAccessClosed()) {
    res.status(503).json({ error: 'Database is shutting down' });
    return;
  }
  const handedOver = takeHandoff(req);
  if (!handedOver && isDatabaseMaintenanceActive()) {
    res.status(503).json({ error: 'Database maintenance in progress' });
    return;
  }

  // Express answers a HEAD with the handler of the GET.
  const method = req.method === 'HEAD' ? 'GET' : req.method;
  if (DATABASE_MAINTENANCE_ROUTES.has(`${method} ${withoutTrailingSlashes(path)}`)) {
    handedOver?.release();
  } else {
    req.databaseAdmissionReservation = handedOver ?? new DatabaseAdmissionReservation();
    req.leaveDatabaseAdmission = releaseWhenEnded(res, req.databaseAdmissionReservation);
  }
  next();
}

/** Only the socket's own peer counts: a forwarded address is whatever the sender claims. */
function takeHandoff(req: Request): DatabaseAdmissionReservation | null {
  const token = req.get(MAINTENANCE_HANDOFF_HEADER);
  if (!token || !isLoopbackAddress(req.socket.remoteAddress)) return null;
  return consumeDatabaseMaintenanceHandoff(token);
}

function releaseWhenEnded(res: Response, reservation: DatabaseAdmissionReservation): () => void {
  let isHeld = true;
  const release = () => {
    res.off('finish', release).off('close', release);
    if (isHeld) reservation.release();
    isHeld = false;
  };
  // When the client has left while its body was being read, no event will follow.
  if (res.req.socket.destroyed) release();
  else res.on('finish', release).on('close', release);
  return release;
}
