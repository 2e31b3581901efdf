import type { NextFunction, Request, Response } from 'express';
import { isDatabaseAccessClosed } from '../../db/connection.ts';
import { DatabaseAdmissionReservation, isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import {
  consumeDatabaseMaintenanceHandoff,
  MAINTENANCE_HANDOFF_HEADER,
} from '../../db/maintenance/maintenance-handoff.ts';
import { isLoopbackAddress } from '../../platform/ip-addresses.ts';
import { withoutTrailingSlashes } from '../../rules/allowed-urls.ts';
import { onHandled } from './answer-hooks.ts';
import type { Handler } from './router.ts';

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

/** Counts every `/api` request until its handler has answered, and turns requests away during maintenance and shutdown. */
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
    const reservation = handedOver ?? new DatabaseAdmissionReservation();
    req.databaseAdmissionReservation = reservation;
    req.leaveDatabaseAdmission = () => reservation.releaseAll();
    releaseWhenHandled(res, reservation);
  }
  next();
}

/** Only the socket's own peer counts: a forwarded address is whatever the sender claims. */
function takeHandoff(req: Request): DatabaseAdmissionReservation | null {
  const token = req.get(MAINTENANCE_HANDOFF_HEADER);
  if (!token || !isLoopbackAddress(req.socket.remoteAddress)) return null;
  return consumeDatabaseMaintenanceHandoff(token);
}

/**
 * A client cannot end this: when it hangs up, its handler goes on and may still write, for instance once it has compared a
 * PIN. Nor can it prolong this by reading slowly.
 */
function releaseWhenHandled(res: Response, reservation: DatabaseAdmissionReservation): void {
  let isHeld = true;
  onHandled(res, () => {
    if (isHeld) reservation.release();
    isHeld = false;
  });
}

/**
 * For a handler that needs the database only until its first wait, which is for something slow, such as a printer or another
 * host. Maintenance does not wait with it. What it must still do in the database, it does through `bindToDatabase`.
 */
export function leavingAtFirstWait(handler: Handler): Handler {
  return (req, res) => {
    const result = handler(req, res);
    req.leaveDatabaseAdmission?.();
    return result;
  };
}
