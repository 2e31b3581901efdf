/*
 * Exposes bills over HTTP: listing, generation, splitting, payment, discounts, charges and
 * printing. Each route names one permission, and most wrap their handler in a policy from
 * `FAILURES`, which picks the event name and message for a refusal or a failure. Single and batch
 * payments meet in `payLines`, so both reach `takePayment` with the same approval and idempotency
 * data.
 */
import { errorMessage } from '../../rules/errors.ts';
import { type Fields, isRecord } from '../../rules/fields.ts';
import { RegionalNotConfiguredError } from '../../rules/regional/regional-snapshot.ts';
import { toggleCharge } from '../../shop/billing/charge-toggle.ts';
import { discountBill } from '../../shop/billing/discount.ts';
import { ApprovalRefusal } from '../../shop/billing/discount-policy.ts';
import { generateBill } from '../../shop/billing/generation.ts';
import { describeBill, describeLatestBill, listBills } from '../../shop/billing/listings.ts';
import { paymentValidationError, requirePaymentList } from '../../shop/billing/payment-lines.ts';
import { listPrints, markPrinted, printReceipt } from '../../shop/billing/print-log.ts';
import { splitBill } from '../../shop/billing/split.ts';
import { takePayment } from '../../shop/billing/take-payment.ts';
import { namedApprovers } from '../../shop/identity/approvals.ts';
import { Answer, created } from '../http/answer.ts';
import { clientAddress } from '../http/client-address.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { plainFailures } from '../http/plain-failures.ts';
import { type ApiRequest, bodyOf, idempotencyKeyOf, idOf, param, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const read = requirePermission('bills.read');
const generate = requirePermission('bills.generate');
const pay = requirePermission('payments.take');
/**
 * Also guards the charges route, so whoever may discount a bill may switch its charges too.
 */
const discount = requirePermission('bills.discount.apply');

/**
 * Shared by the single and the batch payment route, which add only their own log prefix.
 */
const PAYMENT_FAILURES: FailurePolicy = {
  message: 'Bill payment failed',
  refused: 'hb.backend.payment.create.validation',
  failed: 'hb.backend.payment.create.persistence',
  incomplete: 'hb.backend.payment.create.completion',
  structured: true,
};

const FAILURES = {
  // On a read, a store without a country is a server error and not the caller's mistake.
  read: plainFailures(),
  generate: {
    // A store without regional settings is recorded under the same name as an unexpected failure,
    // since the request itself was not wrong. Any other refusal, such as one for a bad order id,
    // counts as validation.
    refused: (refusal) =>
      refusal instanceof RegionalNotConfiguredError
        ? 'hb.backend.bill.generate.failure'
        : 'hb.backend.bill.generate.validation',
    failed: 'hb.backend.bill.generate.failure',
    failedOutcome: 'unknown',
    incomplete: 'hb.backend.bill.generate.completion',
    structured: true,
  },
  split: { message: (error) => errorMessage(error) || 'Unable to split check' },
  payment: { ...PAYMENT_FAILURES, logAs: '[API] Bill payment failed:' },
  batch: { ...PAYMENT_FAILURES, logAs: '[API] Batch bill payment failed:' },
  discount: {
    logAs: '[API] Bill discount failed:',
    // Approval refusals and 404s get no event name here. A refusal with status 400 that is not an
    // `ApprovalRefusal` gets the validation name.
    refused: (refusal) =>
      refusal instanceof ApprovalRefusal || refusal.status === 404 ? undefined : 'hb.backend.bill.discount.validation',
    failed: 'hb.backend.bill.discount.persistence',
    incomplete: 'hb.backend.bill.discount.completion',
    structured: true,
  },
  charges: {
    logAs: '[API] Bill charge update failed:',
    // The display code decides: a refusal that has one is a validation event, and one without it
    // shares the persistence name with unexpected failures.
    refused: ({ diagnosis }) =>
      diagnosis.displayCode ? 'hb.backend.bill.charge.validation' : 'hb.backend.bill.charge.persistence',
    failed: 'hb.backend.bill.charge.persistence',
    incomplete: 'hb.backend.bill.charge.completion',
    structured: true,
  },
  print: { logAs: '[API] Receipt printing failed:', message: 'Receipt printing failed' },
} satisfies Record<string, FailurePolicy>;

export const billRoutes = router([
  ['GET', '/', read, (req) => listBills(req.query)],
  ['GET', '/:id', read, failing(FAILURES.read, (req) => ({ bill: describeBill(idOf(req)) }))],
  ['GET', '/order/:orderId', read, failing(FAILURES.read, getOrderBill)],
  ['POST', '/generate', generate, failing(FAILURES.generate, postGenerate)],
  ['POST', '/:id/split-check', generate, failing(FAILURES.split, postSplit)],
  ['POST', '/:id/payment', pay, failing(FAILURES.payment, postPayment)],
  ['POST', '/:id/payments', pay, failing(FAILURES.batch, postPayments)],
  ['POST', '/:id/applyDiscount', discount, failing(FAILURES.discount, postDiscount)],
  ['POST', '/:id/discount', discount, failing(FAILURES.discount, postDiscount)],
  ['PATCH', '/:id/charges', discount, failing(FAILURES.charges, patchCharges)],
  ['POST', '/:id/markPrinted', requirePermission('bills.print'), (req) => ({ bill: markPrinted(idOf(req)) })],
  ['POST', '/:id/print', requirePermission('printing.execute'), failing(FAILURES.print, postPrint)],
  ['GET', '/:id/print-history', read, (req) => ({ prints: listPrints(idOf(req)) })],
]);

function getOrderBill(req: ApiRequest) {
  return { bill: describeLatestBill(param(req, 'orderId')) };
}

function postGenerate(req: ApiRequest) {
  // `isNew` tells whether this call made the bill. A new bill is answered with 201, an existing
  // one with 200 and the same body shape, so clients should accept both.
  const { bill, isNew } = generateBill(bodyOf(req).order_id);
  return new Answer(isNew ? 201 : 200, { bill });
}

function postSplit(req: ApiRequest) {
  return created({ bills: splitBill(idOf(req), bodyOf(req).checks) });
}

/** The body is the payment line. The PIN is removed from it, so that it is not part of the request's hash. */
function postPayment(req: ApiRequest) {
  // Checked before anything is read from the body. Destructuring null would throw a TypeError,
  // which is not a refusal and would be treated as an unexpected failure.
  if (!isRecord(req.body)) throw paymentValidationError('Payment body must be an object');
  const { override_pin, ...line } = req.body;
  // The whole body goes along beside the stripped line, because `payLines` still needs the PIN
  // from it. With `{ amount: 5, override_pin: p }` the line is `{ amount: 5 }` and the PIN travels
  // in `offer`.
  return payLines(req, req.body, [line]);
}

function postPayments(req: ApiRequest) {
  if (!isRecord(req.body)) throw paymentValidationError('Payment batch body must be an object');
  // In a batch the PIN and the customer stand beside `payments`, not inside its lines, so nothing
  // has to be stripped here.
  return payLines(req, req.body, requirePaymentList(req.body.payments));
}

function payLines(req: ApiRequest, body: Fields, lines: unknown[]) {
  // Only the first approver named in the body is used; with none named, `approverId` is undefined.
  const offer = { pin: body.override_pin, address: clientAddress(req), approverId: namedApprovers(body)[0] };
  // The first argument says what is paid, the second who asks and under which key. Keep the PIN
  // out of the first, as it must not enter the hash.
  return takePayment(
    { billId: idOf(req), lines, customerId: body.customer_id },
    { userId: userIdOf(req), idempotencyKey: idempotencyKeyOf(req), offer },
  );
}

async function postDiscount(req: ApiRequest) {
  // The `await` inside the object matters: without it `bill` would be a promise, which JSON writes
  // as an empty object.
  return { bill: await discountBill(idOf(req), bodyOf(req), userIdOf(req), clientAddress(req)) };
}

function patchCharges(req: ApiRequest) {
  return { bill: toggleCharge(idOf(req), bodyOf(req), userIdOf(req)) };
}

function postPrint(req: ApiRequest) {
  // `printReceipt` is given a number, unlike the other calls here, which pass the id as `idOf`
  // returns it. The text "42" becomes 42, and text that does not begin with a number becomes NaN.
  return printReceipt(Number.parseInt(idOf(req), 10), userIdOf(req), bodyOf(req).print_type);
}
