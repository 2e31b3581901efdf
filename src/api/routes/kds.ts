import { toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { LiveBoard } from '../../shop/kitchen/boards.ts';
import { changeLineStatus, readStatusChange } from '../../shop/kitchen/line-status.ts';
import { createPairingToken } from '../../shop/kitchen/pairing.ts';
import { projectKdsItem } from '../../shop/kitchen/projections.ts';
import { requireKitchenViewer } from '../../shop/kitchen/scope.ts';
import { listStationChoices, loadStationDisplay, requireBoardScope } from '../../shop/kitchen/station-views.ts';
import { findOrderItem } from '../../shop/orders/records.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { failing, type Guard, router } from '../http/router.ts';
import { requireKdsEnabled, requireKdsEnabledOr404 } from '../http/switch-guards.ts';
import { MAIN_API_ENDPOINT, requireActingScope } from './kitchen-endpoint.ts';

const STATUS_FAILURES: FailurePolicy = {
  logAs: '[API] KDS item status update error:',
  message: 'Could not update item status',
};

const mayUpdate = requirePermission('kitchen.status.update');

/** Runs before the permission check, whose refusal would reveal that pairing exists. */
const hidePairingWhenOff: Guard = (req, res, next) =>
  /^\/pairing(\/|$)/i.test(req.path) ? requireKdsEnabledOr404(req, res, next) : next();

export const kdsRoutes = router(
  [
    ['GET', '/orders', requireKdsEnabled, getBoard],
    ['GET', '/pairing', (req) => ({ stations: listStationChoices(viewerOf(req)) })],
    ['POST', '/pairing', requirePermission('kitchen.pair'), postPairing],
    ['GET', '/display', requireKdsEnabled, (req) => loadStationDisplay(viewerOf(req), stationIdOf(req))],
    ['PATCH', '/items/:id/status', mayUpdate, requireKdsEnabled, failing(STATUS_FAILURES, patchStatus)],
  ],
  { guards: [hidePairingWhenOff, requirePermission('kitchen.use')] },
);

function getBoard(req: ApiRequest) {
  const scope = requireBoardScope(userIdOf(req), stationIdOf(req));
  return new LiveBoard('stationBoard').seenBy(scope);
}

function postPairing(req: ApiRequest) {
  return created({ pairingToken: createPairingToken(bodyOf(req)) });
}

function patchStatus(req: ApiRequest) {
  if (!bodyOf(req).status) refuse(400, 'Status is required');
  const change = readStatusChange(bodyOf(req), 'Invalid status. Use');
  const scope = requireActingScope(req);
  const { orderId, itemId } = changeLineStatus(idOf(req), change, scope, MAIN_API_ENDPOINT);
  return { item: projectKdsItem({ ...findOrderItem(orderId, itemId) }, scope.restricted) };
}

function viewerOf(req: ApiRequest) {
  return requireKitchenViewer(userIdOf(req));
}

/** A repeated parameter matches no station, and so is not found. It must not be read as "all stations". */
function stationIdOf(req: ApiRequest): string {
  return toText(req.query.station_id ?? '');
}
