/*
 * Maps the customer endpoints onto the shop's customer functions: lists, cards, wallets, stamps,
 * imports, clean-up and two inline searches. Each route spreads a pair made of a rate limiter and
 * a permission guard, then runs a handler that unpacks the request and passes the acting user on
 * where a change has to be attributed. Long lists and the CSV export go through the long-read
 * helpers instead of a direct call. Failures in creating and updating are reshaped at the end so
 * that the form and the diagnostics get what they need.
 */
import type { Response } from 'express';
import { utcTodayDate } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { Refusal } from '../../rules/refusal.ts';
import { getCustomerCard } from '../../shop/customers/card-numbers.ts';
import { createCustomer, deleteCustomer, updateCustomer } from '../../shop/customers/editing.ts';
import { countInvalidPhones, isSortedByHistory, listCustomers } from '../../shop/customers/list.ts';
import { importLoyaltyBalances, readLoyaltyImport } from '../../shop/customers/loyalty-import.ts';
import { removeCustomersWithoutId, repairCustomerPhones } from '../../shop/customers/maintenance.ts';
import { describeCustomer, getCustomerTopItems } from '../../shop/customers/order-history.ts';
import { scanCard } from '../../shop/customers/scans.ts';
import { lookUpCustomerByPhone, quickSearchCustomers } from '../../shop/customers/search.ts';
import { adjustStamps, describeStampCard } from '../../shop/customers/stamps/card.ts';
import { describeWallet } from '../../shop/customers/wallet.ts';
import { created } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { longDownload, longRead } from '../http/long-read.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { requestLimitPerDevice } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf, idOf, queryText, userIdOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { failing, router } from '../http/router.ts';

const customerReadRateLimit = requestLimit({ limit: 120 });
const customerWriteRateLimit = requestLimitPerDevice(60);
const inlineCustomerLookupRateLimit = requestLimitPerDevice(120);

const mayView = requirePermission('customers.view');
/**
 * The limiter stands before the permission check, so requests that are then refused pass through
 * it too. The download pair holds the same limiter instance, not a second one with its own limit
 * of 120.
 */
const view = [customerReadRateLimit, mayView] as const;
const download = [customerReadRateLimit, requirePermission('reports.customer-sales.export')] as const;
const create = [customerWriteRateLimit, requirePermission('customers.create')] as const;
const edit = [customerWriteRateLimit, requirePermission('customers.edit')] as const;
const cleanUp = [customerWriteRateLimit, requirePermission('customers.cleanup')] as const;
const maintain = [customerWriteRateLimit, requirePermission('customers.maintenance')] as const;
const manage = [customerWriteRateLimit, requirePermission('settings.manage')] as const;

/**
 * Only creation has a translate step; a refused update goes out without the extra form field.
 */
const FAILURES = {
  list: { refused: 'hb.backend.customer.list.pagination_invalid' },
  export: { logAs: '[API] Customer export failed:' },
  create: { refused: recordedAt('hb.backend.customer.create.validation'), translate: withFormMessage },
  update: { refused: recordedAt('hb.backend.customer.update.validation') },
} satisfies Record<string, FailurePolicy>;

/**
 * Keep /alerts and /export.csv ahead of /:id. That pattern also fits their single path segment, so
 * in first-match order it would take the word alerts for a customer id.
 */
export const customerRoutes = router([
  ['DELETE', '/admin/cleanup', ...cleanUp, removeRowsWithoutId],
  ['POST', '/admin/repair-phones', ...maintain, repairCustomerPhones],
  ['GET', '/alerts', ...view, () => ({ invalidPhonesCount: countInvalidPhones() })],
  ['GET', '/', ...view, failing(FAILURES.list, getCustomers)],
  ['GET', '/export.csv', ...download, failing(FAILURES.export, sendCsv)],
  ['GET', '/:id', ...view, (req) => ({ customer: describeCustomer(idOf(req)) })],
  ['GET', '/:id/wallet', ...view, (req) => describeWallet(idOf(req))],
  ['GET', '/:id/stamps', ...view, getStampCard],
  ['GET', '/:id/card', ...view, (req) => getCustomerCard(idOf(req))],
  ['POST', '/scan-code', ...view, (req) => ({ customer: scanCard(bodyOf(req), userIdOf(req)) })],
  ['POST', '/loyalty-import', ...manage, (req) => importLoyaltyBalances(readLoyaltyImport(bodyOf(req)), userIdOf(req))],
  ['POST', '/:id/stamps/adjust', ...manage, (req) => adjustStamps(idOf(req), bodyOf(req), userIdOf(req))],
  ['GET', '/:id/top-items', ...view, (req) => ({ items: getCustomerTopItems(idOf(req)) })],
  ['POST', '/', ...create, failing(FAILURES.create, postCustomer)],
  ['PUT', '/:id', ...edit, failing(FAILURES.update, putCustomer)],
  ['DELETE', '/:id', ...cleanUp, removeCustomer],
]);

/**
 * Both search routers share this pair, and with it one limiter separate from that of the customer
 * pages.
 */
const lookUp = [inlineCustomerLookupRateLimit, mayView] as const;

export const customerSearchRoutes = router([
  ['GET', '/', ...lookUp, (req) => quickSearchCustomers(queryText(req, 'q'))],
]);

export const crmRoutes = router([
  ['GET', '/lookup', ...lookUp, (req) => lookUpCustomerByPhone(queryText(req, 'phone'))],
]);

function postCustomer(req: ApiRequest) {
  return created({ customer: createCustomer(bodyOf(req), userIdOf(req)) });
}

function putCustomer(req: ApiRequest) {
  return { customer: updateCustomer(idOf(req), bodyOf(req), userIdOf(req)) };
}

function removeCustomer(req: ApiRequest) {
  deleteCustomer(idOf(req), userIdOf(req));
  return { success: true };
}

function removeRowsWithoutId() {
  return { message: `Deleted ${removeCustomersWithoutId()} customers with null IDs` };
}

function getStampCard(req: ApiRequest) {
  const orderId = queryText(req, 'order_id');
  // The test is on the text, not the number: order_id=0 is passed on as 0, while a missing
  // order_id becomes undefined.
  return describeStampCard(idOf(req), orderId ? Number(orderId) : undefined);
}

function getCustomers(req: ApiRequest) {
  // The query itself decides the path: a list sorted by history runs as a long read named
  // customers, and other lists are answered by a direct call.
  return isSortedByHistory(req.query) ? longRead(req, 'customers', req.query) : listCustomers(req.query);
}

function sendCsv(req: ApiRequest, res: Response) {
  // The date in the name is the UTC day, which can differ from the shop's local day around
  // midnight.
  const download = { fileName: `customers-${utcTodayDate()}.csv`, contentType: 'text/csv; charset=utf-8' };
  return longDownload(req, res, download, 'customerCsv', queryText(req, 'lang'));
}

/** Refusals of the birthday and the discount are not recorded. */
function recordedAt(validationPoint: CapturePoint) {
  return ({ status, diagnosis }: Refusal): CapturePoint | undefined => {
    // Checked first, so a 409 is recorded as a duplicate phone even when it carries facts.
    if (status === 409) return 'hb.backend.customer.duplicate_phone';
    // A refusal without facts yields undefined and so names no capture point. With facts, a status
    // of 400 on creation gives hb.backend.customer.create.validation.
    return diagnosis.facts && validationPoint;
  };
}

/** The new-customer form shows `message`, so errors about the name and phone are repeated in that field. */
function withFormMessage(error: unknown): Refusal | undefined {
  // An error that is not a Refusal is logged in full here and replaced by a fixed text, which goes
  // both into the refusal and into the form's field.
  if (!(error instanceof Refusal)) {
    log.error('[Customer POST error]', error);
    const message = 'Failed to create customer';
    return new Refusal(500, message, { message });
  }
  const { status, message, diagnosis } = error;
  const fault = diagnosis.facts?.validation_code;
  // Three cases qualify: a 409 whatever its facts, a missing name and an invalid phone. A 400 with
  // another validation code gives false, and the function then offers no replacement.
  const isShown = status === 409 || fault === 'name_required' || fault === 'phone_invalid';
  // Status and diagnosis are carried over, so recordedAt reads the copy exactly as it would read
  // the original refusal.
  return isShown ? new Refusal(status, message, { message }, diagnosis) : undefined;
}
