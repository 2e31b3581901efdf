import { LiveBoard } from '../../shop/kitchen/boards.ts';
import { requireKitchenScope } from '../../shop/kitchen/scope.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, userIdOf } from '../http/request.ts';
import { router } from '../http/router.ts';
import { requireKdsEnabled } from '../http/switch-guards.ts';

export const kitchenRoutes = router([['GET', '/orders', getOrders]], {
  guards: [requirePermission('kitchen.use'), requireKdsEnabled],
  failures: { logAs: '[Kitchen] Orders fetch error:', message: 'Could not fetch kitchen orders' },
});

function getOrders(req: ApiRequest) {
  const scope = requireKitchenScope(userIdOf(req));
  return new LiveBoard('ordersList').seenBy(scope);
}
