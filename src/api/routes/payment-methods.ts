import { errorMessage } from '../../rules/errors.ts';
import { listMerges, mergeMethod } from '../../shop/billing/method-merges.ts';
import {
  addMethod,
  changeMethod,
  deleteUnusedMethod,
  listActiveMethods,
  listMethodsWithUsage,
} from '../../shop/billing/payment-methods.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, queryText, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const manage = requirePermission('payment-methods.manage');

const orElse = (fallback: string): FailurePolicy => ({ message: (error) => errorMessage(error) || fallback });

export const paymentMethodRoutes = router([
  ['GET', '/', requirePermission('payment-methods.view'), getMethods],
  ['GET', '/merge-history', manage, () => ({ merges: listMerges() })],
  ['POST', '/', manage, failing(orElse('Unable to add payment method'), postMethod)],
  ['PUT', '/:id', manage, failing(orElse('Unable to update payment method'), putMethod)],
  ['DELETE', '/:id', manage, deleteMethod],
  ['POST', '/:id/merge', manage, failing(orElse('Unable to merge payment methods'), postMerge)],
]);

function methodIdOf(req: ApiRequest): number {
  return Number(idOf(req));
}

function getMethods(req: ApiRequest) {
  const all = queryText(req, 'include_inactive') === 'true' && hasPermission(userIdOf(req), 'payment-methods.manage');
  return { payment_methods: all ? listMethodsWithUsage() : listActiveMethods() };
}

function postMethod(req: ApiRequest) {
  return created({ payment_method: addMethod(bodyOf(req)) });
}

function putMethod(req: ApiRequest) {
  return { payment_method: changeMethod(methodIdOf(req), bodyOf(req)) };
}

function deleteMethod(req: ApiRequest) {
  deleteUnusedMethod(methodIdOf(req));
  return { success: true };
}

function postMerge(req: ApiRequest) {
  return { merge: mergeMethod(methodIdOf(req), bodyOf(req)), payment_methods: listMethodsWithUsage() };
}
