import { claimRelayJob, enqueueRelayJob, finishRelayJob, relayJobStatus, relayStatus } from '../../printers/relay.ts';
import { refuse } from '../../rules/refusal.ts';
import { created } from '../http/answer.ts';
import { requireAnyPermission, requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf } from '../http/request.ts';
import { router } from '../http/router.ts';

const MAX_STATION_ID_LENGTH = 64;

const sender = requireAnyPermission('pos.use', 'orders.create');
const station = requirePermission('pos.use');

export const printRelayRoutes = router(
  [
    ['GET', '/status', sender, relayStatus],
    ['POST', '/jobs', sender, (req) => created({ id: enqueueRelayJob(Buffer.from(textField(req, 'data'), 'base64')) })],
    ['GET', '/jobs/:id', sender, (req) => relayJobStatus(idOf(req))],
    ['POST', '/claim', station, postClaim],
    ['POST', '/jobs/:id/result', station, postResult],
  ],
  { failures: { message: 'Print relay failed' } },
);

function postClaim(req: ApiRequest) {
  const job = claimRelayJob(stationIdOf(req) || refuse(400, 'stationId is required'), textField(req, 'name'));
  return { job: job ? { id: job.id, data: job.data.toString('base64') } : null };
}

function postResult(req: ApiRequest) {
  finishRelayJob(idOf(req), stationIdOf(req), bodyOf(req).ok === true, textField(req, 'error'));
  return { ok: true };
}

function stationIdOf(req: ApiRequest): string {
  return textField(req, 'stationId').slice(0, MAX_STATION_ID_LENGTH);
}

function textField(req: ApiRequest, name: string): string {
  const value = bodyOf(req)[name];
  return typeof value === 'string' ? value : '';
}
