import { isList, isOneOf } from '../../rules/fields.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { listStockCounts } from '../../shop/stock/count-history.ts';
import { recordSupplyCounts } from '../../shop/stock/counts.ts';
import { readQueryText, readWholePageSize } from '../../shop/stock/ledger-pages.ts';
import { createSupply, getSupply, listSupplies, softDeleteSupply, updateSupply } from '../../shop/stock/supplies.ts';
import {
  listSupplyMovements,
  QUERY_INVALID,
  readSupplyMovementQuery,
  recordSupplyMovement,
} from '../../shop/stock/supply-movements.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { permissionDenied, requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const DEFAULT_HISTORY_LENGTH = 20;
const MAX_HISTORY_LENGTH = 100;

const manage = requirePermission('supplies.manage');

const FAILURES: FailurePolicy = {
  refused({ fields, diagnosis }) {
    if (fields.code === 'recipe_linked') return 'hb.backend.supply.delete.recipe_linked';
    return diagnosis.facts ? 'hb.backend.supply.validation' : undefined;
  },
};

const getMovements = failing({ refused: 'hb.backend.supply.movement_query.invalid' }, (req) =>
  listSupplyMovements(readSupplyMovementQuery(req.query)),
);

export const supplyRoutes = router(
  [
    ['GET', '/', manage, getSupplies],
    ['POST', '/', manage, (req) => created({ supply: createSupply(bodyOf(req), userIdOf(req)) })],
    ['GET', '/movements', manage, getMovements],
    ['POST', '/counts', manage, postCounts],
    ['GET', '/counts', manage, getCounts],
    ['GET', '/:id', manage, (req) => ({ supply: getSupply(idOf(req)) })],
    ['PUT', '/:id', manage, (req) => ({ supply: updateSupply(idOf(req), bodyOf(req)) })],
    ['DELETE', '/:id', manage, deleteSupply],
    ['POST', '/:id/movements', manage, postMovement],
  ],
  { failures: FAILURES },
);

function getSupplies({ query }: ApiRequest) {
  const supplies = listSupplies({
    includeInactive: isOneOf(['true', '1'], query.include_inactive),
    lowStockOnly: isOneOf(['true', '1'], query.low_stock),
    search: readQueryText(query, 'search', QUERY_INVALID),
  });
  return { supplies };
}

function postCounts(req: ApiRequest) {
  const { counts, product_counts: productCounts, reason } = bodyOf(req);
  const actorUserId = userIdOf(req);
  if (isList(productCounts) && productCounts.length > 0 && !hasPermission(actorUserId, 'inventory.manage')) {
    throw permissionDenied('inventory.manage');
  }
  return created(recordSupplyCounts({ counts, productCounts, reason, actorUserId }));
}

function getCounts(req: ApiRequest) {
  const limit = readWholePageSize(req.query.limit, DEFAULT_HISTORY_LENGTH, MAX_HISTORY_LENGTH);
  return { counts: listStockCounts(limit, { includeProducts: hasPermission(userIdOf(req), 'purchasing.view') }) };
}

function deleteSupply(req: ApiRequest) {
  softDeleteSupply(idOf(req));
  return { success: true };
}

function postMovement(req: ApiRequest) {
  return created({ movement: recordSupplyMovement(idOf(req), bodyOf(req), userIdOf(req)) });
}
