import { type IncomingMessage, request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import {
  createDatabaseMaintenanceHandoff,
  MAINTENANCE_HANDOFF_HEADER,
  revokeDatabaseMaintenanceHandoff,
} from '../../db/maintenance/maintenance-handoff.ts';
import { log } from '../../platform/log.ts';
import { getServerPort } from '../../platform/ports.ts';
import { Answer } from './answer.ts';
import { type ApiRequest, idOf } from './request.ts';
import { getHttpRequestSignal } from './request-tracking.ts';

/** Repeats the request on the main listener, at the route's own path, and gives its status, type and bytes back. */
export async function forwardToMainApi(req: ApiRequest, routePath: string): Promise<Answer> {
  const signal = getHttpRequestSignal(req);
  const handoff = createDatabaseMaintenanceHandoff(req.databaseAdmissionReservation);
  try {
    const reply = await send(req, targetOf(req, routePath), handoff, signal);
    const headers = { 'Content-Type': reply.headers['content-type'] ?? 'application/json' };
    return new Answer(reply.statusCode ?? 502, await buffer(reply), headers);
  } catch (error) {
    if (signal?.aborted) return new Answer(503);
    log.error('[Server App] Main API forward failed:', error);
    return new Answer(502, { error: 'Could not reach the local POS API' });
  } finally {
    if (handoff) revokeDatabaseMaintenanceHandoff(handoff);
  }
}

function targetOf(req: ApiRequest, routePath: string): string {
  const path = routePath.replace(':id', () => encodeURIComponent(idOf(req)));
  const query = new URLSearchParams();
  for (const [name, values] of Object.entries(req.query)) {
    for (const value of [values].flat()) query.append(name, String(value));
  }
  return query.size > 0 ? `${path}?${query}` : path;
}

/** Not `fetch`: it would resolve an id of ".." as a step up the path, and so reach a route that is not forwarded. */
function send(req: ApiRequest, path: string, handoff: string | null, signal?: AbortSignal): Promise<IncomingMessage> {
  const { method } = req;
  const { authorization, 'idempotency-key': idempotencyKey } = req.headers;
  const headers = {
    'Content-Type': 'application/json',
    ...(authorization && { Authorization: authorization }),
    ...(idempotencyKey && { 'Idempotency-Key': idempotencyKey }),
    ...(handoff && { [MAINTENANCE_HANDOFF_HEADER]: handoff }),
  };
  return new Promise((resolve, reject) => {
    // A connection of its own: a kept one may be closed by the listener just as an order is written to it.
    request({ host: '127.0.0.1', port: getServerPort(), agent: false, method, path, headers, signal }, resolve)
      .on('error', reject)
      .end(method === 'GET' || method === 'HEAD' ? undefined : JSON.stringify(req.body));
  });
}
