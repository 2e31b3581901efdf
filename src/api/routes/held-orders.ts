/*
 * Lists, stores and deletes held carts, with held-orders.manage needed throughout. Each request
 * passes a limiter first and the permission check second; storing and deleting share one limiter
 * of 60, while listing has its own of 120.
 */
import { validateHeldOrderInput } from '../../shop/floor/held-cart-input.ts';
import { deleteHeldCart, holdCart, listHeldCarts } from '../../shop/floor/held-carts.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, param, queryText } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { failing, router } from '../http/router.ts';

const readLimit = requestLimit({ limit: 120 });
const writeLimit = requestLimit({ limit: 60 });
const manage = requirePermission('held-orders.manage');

const FAILURES = {
  list: { logAs: '[API] Held orders fetch error:' },
  hold: { logAs: '[API] Hold order error:', message: 'Could not hold order' },
  delete: { logAs: '[API] Delete held order error:', message: 'Could not delete held order' },
} satisfies Record<string, FailurePolicy>;

export const heldOrderRoutes = router([
  ['GET', '/', readLimit, manage, failing(FAILURES.list, listHeldCarts)],
  ['POST', '/', writeLimit, manage, failing(FAILURES.hold, postCart)],
  ['DELETE', '/:tableId', writeLimit, manage, failing(FAILURES.delete, deleteCart)],
]);

function postCart(req: ApiRequest) {
  // The body is validated before holdCart is called, so input the validator rejects by throwing
  // stores nothing.
  return { success: true, id: holdCart(validateHeldOrderInput(req.body)) };
}

function deleteCart(req: ApiRequest) {
  // success is true whenever the call returns; whether a cart was removed has to be read from
  // deleted.
  return { success: true, deleted: deleteHeldCart(param(req, 'tableId'), queryText(req, 'heldOrderId')) };
}
