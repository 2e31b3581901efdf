import { withReportedTxn } from '../../db/connection.ts';
import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { changeLineStatus, readStatusChange } from '../../shop/kitchen/line-status.ts';
import { loadKitchenOrder } from '../../shop/kitchen/order-view.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';
import { requireKdsEnabled } from '../http/switch-guards.ts';
import { MAIN_API_ENDPOINT, requireActingScope } from './kitchen-endpoint.ts';

const PERMISSION = 'kitchen.status.update';
const NOT_PERMITTED = { displayCode: 'action_permission_denied' };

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
  if (!hasPermission(userIdOf(req), PERMISSION)) {
    throw new Refusal(403, 'Only chef, manager, or owner can update item status', {}, NOT_PERMITTED);
  }
  const itemId = idOf(req) || refuse(400, 'Order item ID is required', {}, { displayCode: 'item_unavailable' });
  const change = readStatusChange(bodyOf(req), 'Valid status required');

  return withReportedTxn(() => {
    const scope = requireActingScope(req);
    const { orderId } = changeLineStatus(itemId, change, scope, MAIN_API_ENDPOINT);
    return { order: loadKitchenOrder(orderId, scope) };
  });
}

/** A 403 without a display code says that the scope could not be read, which is a fault and not the user's doing. */
function refusalPoint({ status, diagnosis }: Refusal): CapturePoint | undefined {
  if (diagnosis.displayCode) return 'hb.backend.kds.item.status.validation';
  return status === 403 ? 'hb.backend.kds.item.status.authorization_state' : undefined;
}
