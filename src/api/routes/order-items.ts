import { withReportedTxn } from '../../db/connection.ts';
import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { findLiveSession } from '../../shop/identity/live-session.ts';
import { bearerToken } from '../../shop/identity/session-tokens.ts';
import { changeLineStatus, type KitchenDoor, readStatusChange } from '../../shop/kitchen/line-status.ts';
import { loadKitchenOrder } from '../../shop/kitchen/order-view.ts';
import { requireKitchenScope } from '../../shop/kitchen/scope.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, userOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';
import { requireKdsEnabled } from '../http/switch-guards.ts';

const PERMISSION = 'kitchen.status.update';
const NOT_PERMITTED = { displayCode: 'action_permission_denied' };

const DOOR: KitchenDoor = { tests: ['lock', 'category', 'order', 'station'] };

const STATUS_FAILURES: FailurePolicy = {
  logAs: '[OrderItems] Status update error:',
  message: 'Could not update order item status',
  refused: refusalPoint,
  failed: 'hb.backend.kds.item.status.persistence',
  incomplete: 'hb.backend.kds.item.status.completion',
  structured: true,
};

export const orderItemRoutes = router([
  ['PATCH', '/:id/status', requirePermission(PERMISSION), requireKdsEnabled, failing(STATUS_FAILURES, patchStatus)],
]);

function patchStatus(req: ApiRequest) {
  const { userId } = userOf(req);
  if (!hasPermission(userId, PERMISSION)) {
    throw new Refusal(403, 'Only chef, manager, or owner can update item status', {}, NOT_PERMITTED);
  }
  const itemId = param(req, 'id') || refuse(400, 'Order item ID is required', {}, { displayCode: 'item_unavailable' });
  const change = readStatusChange(bodyOf(req), 'Valid status required');

  return withReportedTxn(() => {
    const scope = requireKitchenScope(userId);
    if (!findLiveSession(bearerToken(req.get('authorization')) ?? '', { fresh: true })) {
      throw new Refusal(403, 'Could not load current station permissions', {}, NOT_PERMITTED);
    }
    const { orderId } = changeLineStatus(itemId, change, scope, DOOR);
    return { order: loadKitchenOrder(orderId, scope) };
  });
}

/** A 403 without a display code says that the scope could not be read, which is a fault and not the user's doing. */
function refusalPoint({ status, diagnosis }: Refusal): CapturePoint | undefined {
  if (diagnosis.displayCode) return 'hb.backend.kds.item.status.validation';
  return status === 403 ? 'hb.backend.kds.item.status.authorization_state' : undefined;
}
