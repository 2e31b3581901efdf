import { log } from '../../platform/log.ts';
import { Refusal } from '../../rules/refusal.ts';
import { clearFloor, placeTables, renameFloor } from '../../shop/floor/floor-plan.ts';
import { moveOrder, readTableMove } from '../../shop/floor/table-move.ts';
import { listTables, type Viewer, viewTable } from '../../shop/floor/table-views.ts';
import {
  changeTableStatus,
  createTable,
  deactivateTable,
  reactivateTable,
  updateTable,
} from '../../shop/floor/tables.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { created } from '../http/answer.ts';
import { type FailurePolicy, failureAnswer } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, param, queryText, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const view = requirePermission('tables.view');
const manage = requirePermission('tables.manage');
const moveOrders = requirePermission('tables.orders.move');

const FAILURES = {
  rename: { logAs: '[API] Floor rename failed:' },
  clear: { logAs: '[API] Floor delete failed:' },
  move: { logAs: '[API] Table move failed:', message: 'Table move failed' },
} satisfies Record<string, FailurePolicy>;

export const tableRoutes = router([
  ['GET', '/', view, getTables],
  ['GET', '/:id', view, (req) => ({ table: viewTable(idOf(req), viewerOf(req)) })],
  ['POST', '/', manage, (req) => created({ table: createTable(bodyOf(req)) })],
  ['PUT', '/:id', manage, (req) => ({ table: updateTable(idOf(req), bodyOf(req), viewerOf(req)) })],
  ['PATCH', '/positions', manage, (req) => ({ success: true, count: placeTables(bodyOf(req).positions) })],
  // Above `/:id/status`, which would otherwise take a floor that is named "status".
  ['PATCH', '/floors/:name', manage, failing(FAILURES.rename, patchFloor)],
  ['DELETE', '/floors/:name', manage, failing(FAILURES.clear, (req) => clearFloor(param(req, 'name')))],
  ['POST', '/:id/deactivate', manage, (req) => ({ table: deactivateTable(idOf(req), viewerOf(req)) })],
  ['POST', '/:id/reactivate', manage, (req) => ({ table: reactivateTable(idOf(req), viewerOf(req)) })],
  ['POST', '/:id/move-order', moveOrders, postMove],
  ['PATCH', '/:id/status', manage, (req) => ({ table: changeTableStatus(idOf(req), bodyOf(req), viewerOf(req)) })],
]);

function viewerOf(req: ApiRequest): Viewer {
  return { seesCustomers: hasPermission(userIdOf(req), 'customers.view') };
}

function getTables(req: ApiRequest) {
  const query = (name: string) => queryText(req, name) ?? '';
  const filter = {
    status: query('status'),
    floor: query('floor'),
    section: query('section'),
    stationId: query('kitchen_station_id'),
    activeOnly: ['true', '1'].includes(query('active')),
  };
  return { tables: listTables(filter, viewerOf(req)) };
}

function patchFloor(req: ApiRequest) {
  return renameFloor(param(req, 'name'), bodyOf(req).newName);
}

/** A move that is refused because of the state of the tables is logged too; a malformed request is not. */
function postMove(req: ApiRequest) {
  const move = readTableMove(idOf(req), bodyOf(req));
  try {
    return moveOrder(move, viewerOf(req));
  } catch (error) {
    if (error instanceof Refusal) log.error(FAILURES.move.logAs, error);
    return failureAnswer(req, error, FAILURES.move);
  }
}
