/*
 * Serves the HTTP endpoints that list, read, create, update and delete counters. A request passes
 * the guards of its route from left to right before the handler runs. Reading takes one of several
 * permissions, while writing takes settings.manage and then the owner check. The handlers only
 * unpack the request, call the counter functions and wrap what comes back.
 */
import {
  createCounter,
  deleteCounter,
  listCounters,
  requireCounter,
  updateCounter,
} from '../../shop/floor/counters.ts';
import { requireCounterOwner } from '../../shop/settings/write-setting.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requireAnyPermission, requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, queryText, userOf } from '../http/request.ts';
import { failing, type Guard, router } from '../http/router.ts';

const view = requireAnyPermission(
  'pos.use',
  'orders.read',
  'orders.create',
  'payments.take',
  'settings.view',
  'settings.manage',
);
const manage = requirePermission('settings.manage');

/**
 * next() is reached only when requireCounterOwner returns, so an error thrown there stops the
 * request before the handler changes anything.
 */
const ownerOnly: Guard = (req, _res, next) => {
  requireCounterOwner(userOf(req).role);
  next();
};

const FAILURES = {
  list: { logAs: '[Counters] Error listing counters:' },
  fetch: { logAs: '[Counters] Error fetching counter:' },
  create: { logAs: '[Counters] Error creating counter:' },
  update: { logAs: '[Counters] Error updating counter:' },
  delete: { logAs: '[Counters] Error deleting counter:' },
} satisfies Record<string, FailurePolicy>;

export const counterRoutes = router([
  ['GET', '/', view, failing(FAILURES.list, getCounters)],
  ['GET', '/:id', view, failing(FAILURES.fetch, (req) => ({ counter: requireCounter(idOf(req)) }))],
  ['POST', '/', manage, ownerOnly, failing(FAILURES.create, postCounter)],
  ['PUT', '/:id', manage, ownerOnly, failing(FAILURES.update, putCounter)],
  ['DELETE', '/:id', manage, ownerOnly, failing(FAILURES.delete, removeCounter)],
]);

function getCounters(req: ApiRequest) {
  // Only the exact text true in one of the two parameters counts: ?all=true passes true to
  // listCounters, ?all=1 passes false.
  return { counters: listCounters(queryText(req, 'include_inactive') === 'true' || queryText(req, 'all') === 'true') };
}

function postCounter(req: ApiRequest) {
  return created({ counter: createCounter(bodyOf(req)) });
}

function putCounter(req: ApiRequest) {
  return { counter: updateCounter(idOf(req), bodyOf(req)) };
}

function removeCounter(req: ApiRequest) {
  deleteCounter(idOf(req));
  return { success: true };
}
