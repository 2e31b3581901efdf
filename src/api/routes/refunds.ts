import { errorMessage } from '../../rules/errors.ts';
import { listRefunds } from '../../shop/billing/listings.ts';
import { issueRefund } from '../../shop/billing/refunds/issue.ts';
import { readRefundRequest } from '../../shop/billing/refunds/request.ts';
import { created } from '../http/answer.ts';
import { clientAddress } from '../http/client-address.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idempotencyKeyOf, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const ISSUE_FAILURES: FailurePolicy = {
  message: (error) => errorMessage(error) || 'Unable to process refund',
  refused: ({ diagnosis }) => (diagnosis.displayCode ? 'hb.backend.payment.refund.validation' : undefined),
  failed: 'hb.backend.payment.refund.persistence',
  incomplete: 'hb.backend.payment.refund.completion',
  structured: true,
};

const LIST_FAILURES: FailurePolicy = { message: (error) => errorMessage(error) || 'Unable to list refunds' };

export const refundRoutes = router([
  ['POST', '/', requirePermission('refunds.initiate'), failing(ISSUE_FAILURES, postRefund)],
  ['GET', '/', requirePermission('refunds.view'), failing(LIST_FAILURES, (req) => listRefunds(req.query))],
]);

async function postRefund(req: ApiRequest) {
  const request = readRefundRequest(bodyOf(req));
  const idempotencyKey = idempotencyKeyOf(req, { displayCode: 'idempotency_key_invalid' });
  return created(await issueRefund(request, { userId: userIdOf(req), address: clientAddress(req), idempotencyKey }));
}
