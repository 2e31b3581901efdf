/*
 * Serves the cash movements of a business day, the closing of that day and the printing of its
 * report. Recording and voiding need separate permissions, so a person may be allowed one without
 * the other. Writes take their failure events from `cashFailures`, while the list and the print
 * use simpler policies.
 */
import { printClosure } from '../../printers/requests/z-report.ts';
import { closeDay } from '../../shop/closing/day-close.ts';
import { listMovementsOfDay, recordMovement, voidMovement } from '../../shop/drawer/movements.ts';
import { created } from '../http/answer.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { plainFailures } from '../http/plain-failures.ts';
import { type ApiRequest, bodyOf, idOf, queryText, userIdOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, router } from '../http/router.ts';
import { cashFailures, messageOnly } from './cash-failures.ts';

const manageMovements = requirePermission('cash.movements.manage');
const voidMovements = requirePermission('cash.movements.void');

/**
 * `cashFailures` spreads the given policy last, so `logAs` is added to its defaults, and a key
 * such as `failed` given here would replace the default. `satisfies` checks the entries without
 * losing their exact keys.
 */
const FAILURES = {
  list: { logAs: '[CashClosures] Movement list error:', translate: messageOnly },
  record: cashFailures('movement.create', { logAs: '[CashClosures] Movement create error:' }),
  void: cashFailures('movement.void', { logAs: '[CashClosures] Movement void error:' }),
  close: cashFailures('day.close', { logAs: '[CashClosures] Internal error:' }),
  print: plainFailures('[CashClosures] Print error:'),
} satisfies Record<string, FailurePolicy>;

export const cashClosureRoutes = router([
  ['GET', '/movements', manageMovements, failing(FAILURES.list, getMovements)],
  ['POST', '/movements', manageMovements, failing(FAILURES.record, postMovement)],
  ['POST', '/movements/:id/void', voidMovements, failing(FAILURES.void, postVoid)],
  ['POST', '/', requirePermission('cash.day-close'), failing(FAILURES.close, postDayClose)],
  ['POST', '/:id/print', requirePermission('printing.execute'), failing(FAILURES.print, leavingAtFirstWait(postPrint))],
]);

function getMovements(req: ApiRequest) {
  return listMovementsOfDay(queryText(req, 'business_date'));
}

function postMovement(req: ApiRequest) {
  return created({ movement: recordMovement(bodyOf(req), userIdOf(req)) });
}

function postVoid(req: ApiRequest) {
  return { movement: voidMovement(idOf(req), bodyOf(req), userIdOf(req)) };
}

function postDayClose(req: ApiRequest) {
  // Closing a day creates a report, hence the 201.
  return created({ zReport: closeDay(bodyOf(req), userIdOf(req)) });
}

function postPrint(req: ApiRequest) {
  // The answer echoes `isReprint` only to a request that had a body, and the parser turns none into an empty object.
  const hasBody = Number(req.get('content-length')) > 0 || req.get('transfer-encoding') !== undefined;
  // A Content-Length of "0" gives false, and so does a missing one, since `Number(undefined)` is
  // NaN. A chunked request has no length, so Transfer-Encoding is tested too. Passing `req.body`
  // regardless would make a request without a body look like one with an empty object.
  return printClosure(idOf(req), hasBody ? req.body : undefined, userIdOf(req), getHttpRequestSignal(req));
}
