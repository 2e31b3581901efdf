import { listMovementsOfDay, recordMovement, voidMovement } from '../../shop/drawer/movements.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, queryText, userOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';
import { cashFailures, wordsOnly } from './cash-failures.ts';

const manageMovements = requirePermission('cash.movements.manage');
const voidMovements = requirePermission('cash.movements.void');

const FAILURES = {
  list: { logAs: '[CashClosures] Movement list error:', translate: wordsOnly },
  record: cashFailures('movement.create', { logAs: '[CashClosures] Movement create error:' }),
  void: cashFailures('movement.void', { logAs: '[CashClosures] Movement void error:' }),
} satisfies Record<string, FailurePolicy>;

export const cashClosureRoutes = router([
  ['GET', '/movements', manageMovements, failing(FAILURES.list, getMovements)],
  ['POST', '/movements', manageMovements, failing(FAILURES.record, postMovement)],
  ['POST', '/movements/:id/void', voidMovements, failing(FAILURES.void, postVoid)],
]);

function getMovements(req: ApiRequest) {
  return listMovementsOfDay(queryText(req, 'business_date'));
}

function postMovement(req: ApiRequest) {
  return created({ movement: recordMovement(bodyOf(req), userOf(req).userId) });
}

function postVoid(req: ApiRequest) {
  return { movement: voidMovement(param(req, 'id'), bodyOf(req), userOf(req).userId) };
}
