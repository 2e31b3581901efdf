/*
 * Serves the list of inventory movements to holders of inventory.view; the raw query is parsed
 * first, and a refusal names its capture point.
 */
import { listInventoryMovements, readInventoryMovementQuery } from '../../shop/stock/inventory-movements.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { failing, router } from '../http/router.ts';

const getMovements = failing({ refused: 'hb.backend.inventory.movement_query.invalid' }, (req) =>
  listInventoryMovements(readInventoryMovementQuery(req.query)),
);

export const inventoryRoutes = router([['GET', '/movements', requirePermission('inventory.view'), getMovements]]);
