import type { PermissionId } from '../../rules/access/permissions.ts';
import { normalizeIdempotencyKey } from '../../shop/expenses/mutations.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { returnConsignment } from '../../shop/purchasing/consignment.ts';
import {
  type ReceivePaymentMode,
  readReceiveRequest,
  resolveReceivePaymentMode,
} from '../../shop/purchasing/receive-request.ts';
import { type ReceiveTarget, receivePurchase } from '../../shop/purchasing/receiving.ts';
import { getRestockReport } from '../../shop/purchasing/restock.ts';
import { renderRestockText } from '../../shop/purchasing/restock-text.ts';
import { getSupplierAccount, listSupplierAccounts, settleSupplier } from '../../shop/purchasing/supplier-accounts.ts';
import { listPurchaseCategories, updateStockItemPurchasing } from '../../shop/purchasing/tracked-items.ts';
import { resolveReportLanguage } from '../../shop/settings/report-language.ts';
import { PurchasingServiceError } from '../../shop/stock/errors.ts';
import { listPurchasableStockItems } from '../../shop/stock/stock-items.ts';
import { Answer, created } from '../http/answer.ts';
import { permissionDenied, permissionGuard, requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, param, userIdOf, userOf } from '../http/request.ts';
import { type Handler, router } from '../http/router.ts';

const view = requirePermission('purchasing.view');
const manage = requirePermission('purchasing.manage');
const viewExpenses = permissionGuard(['expenses.view']);

const TO_OWE = ['expenses.view', 'expenses.manage'] as const;
const TO_PAY = [...TO_OWE, 'expenses.pay'] as const;
const TO_PAY_FROM_DRAWER = [...TO_PAY, 'cash.movements.manage'] as const;

const MODE_PERMISSIONS: Record<ReceivePaymentMode, readonly PermissionId[]> = {
  cash: TO_PAY_FROM_DRAWER,
  later: TO_OWE,
  consignment: [],
  none: [],
};

const supplyOf = (req: ApiRequest) => ({ kind: 'supply', supplyId: idOf(req) }) as const;
const productOf = (req: ApiRequest) => ({ kind: 'product', productId: idOf(req), variantId: null }) as const;
const variantOf = (req: ApiRequest) =>
  ({ kind: 'variant', productId: idOf(req), variantId: param(req, 'variantId') }) as const;

export const purchasingRoutes = router([
  ['GET', '/restock', view, getRestock],
  ['GET', '/categories', view, () => ({ categories: listPurchaseCategories() })],
  ['GET', '/stock-items', view, () => ({ items: listPurchasableStockItems() })],
  ['PUT', '/products/:id', manage, writingFields(productOf)],
  ['PUT', '/products/:id/variants/:variantId', manage, writingFields(variantOf)],
  ['POST', '/supplies/:id/receive', manage, receiving(supplyOf)],
  ['POST', '/products/:id/receive', manage, receiving(productOf)],
  ['POST', '/products/:id/variants/:variantId/receive', manage, receiving(variantOf)],
  ['GET', '/supplier-accounts', view, viewExpenses, () => ({ accounts: listSupplierAccounts() })],
  ['GET', '/suppliers/:id/account', view, viewExpenses, (req) => ({ account: getSupplierAccount(idOf(req)) })],
  ['POST', '/suppliers/:id/settle', manage, postSettlement],
  ['POST', '/consignment/return', manage, postReturn],
]);

function getRestock(req: ApiRequest) {
  const report = getRestockReport();
  const language = resolveReportLanguage(req.query.lang);
  return { report, language, text: renderRestockText(report, language) };
}

function writingFields(poolOf: typeof productOf | typeof variantOf): Handler {
  return (req) => ({ item: updateStockItemPurchasing(poolOf(req), bodyOf(req)) });
}

function receiving(targetOf: (req: ApiRequest) => ReceiveTarget): Handler {
  return (req) => {
    const input = bodyOf(req);
    const idempotencyKey = normalizeIdempotencyKey(req.get('Idempotency-Key'));
    const mode = resolveReceivePaymentMode(input.payment_mode, input.paid_from_cash);
    const actorUserId = actorHolding(req, MODE_PERMISSIONS[mode]);
    if (mode === 'cash' && !idempotencyKey) {
      const message = 'Idempotency-Key header is required to pay a delivery from the drawer';
      throw new PurchasingServiceError(400, message, 'idempotency_key_required');
    }
    const outcome = receivePurchase(targetOf(req), readReceiveRequest(input), { actorUserId, idempotencyKey });
    return new Answer(outcome.status, outcome.body, outcome.replayed ? { 'Idempotent-Replay': 'true' } : {});
  };
}

function postSettlement(req: ApiRequest) {
  const { method } = bodyOf(req);
  const actorUserId = actorHolding(req, method === 'cash' ? TO_PAY_FROM_DRAWER : TO_PAY);
  return created(settleSupplier(idOf(req), { method, actorUserId }));
}

function postReturn(req: ApiRequest) {
  return created({ line: returnConsignment(bodyOf(req), userIdOf(req)) });
}

function actorHolding(req: ApiRequest, permissions: readonly PermissionId[]): string {
  const { userId } = userOf(req);
  if (permissions.every((permission) => hasPermission(userId, permission))) return userId;
  throw permissionDenied();
}
