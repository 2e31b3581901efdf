/** Placing an order and adding to one. A till retries both, so their failures say whether anything was applied. */
import type { CapturePoint } from '../../../rules/diagnostics/registry.ts';
import { Refusal } from '../../../rules/refusal.ts';
import { AddonChoiceRefusal } from '../../../shop/orders/addons.ts';
import { QuantityRefusal } from '../../../shop/orders/validation.ts';
import { addOrderItems } from '../../../shop/selling/add-lines.ts';
import { placeOrder } from '../../../shop/selling/place-order.ts';
import { InventoryServiceError } from '../../../shop/stock/errors.ts';
import { created } from '../../http/answer.ts';
import type { FailurePolicy } from '../../http/failures.ts';
import { bodyOf, idempotencyKeyOf, idOf, userIdOf } from '../../http/request.ts';
import { failing } from '../../http/router.ts';

const QUANTITY_INVALID = 'quantity_invalid';

const CREATION_FAILURES: FailurePolicy = {
  logAs: '[Orders] Create error:',
  translate: (error) =>
    error instanceof QuantityRefusal
      ? new Refusal(400, error.message, { code: QUANTITY_INVALID })
      : withCodeOnly(error),
  refused: creationRefusalPoint,
  failed: 'hb.backend.order.create.persistence',
  incomplete: 'hb.backend.order.create.completion',
  structured: true,
};

const APPEND_FAILURES: FailurePolicy = {
  translate: withCodeOnly,
  refused: ({ status }) => (status === 404 ? undefined : 'hb.backend.order.append.validation'),
  failed: 'hb.backend.order.append.persistence',
  incomplete: 'hb.backend.order.append.completion',
  structured: true,
};

export const postOrder = failing(CREATION_FAILURES, async (req) => {
  const { isNew, answer } = await placeOrder(bodyOf(req), userIdOf(req), idempotencyKeyOf(req));
  return isNew ? created(answer) : answer;
});

export const postOrderItems = failing(APPEND_FAILURES, (req) =>
  addOrderItems(idOf(req), bodyOf(req), userIdOf(req), idempotencyKeyOf(req)),
);

function creationRefusalPoint(refusal: Refusal): CapturePoint | undefined {
  if (refusal instanceof AddonChoiceRefusal) return undefined;
  if (refusal.fields.code === QUANTITY_INVALID) return 'hb.backend.order.create.quantity_validation';
  if (refusal instanceof InventoryServiceError && refusal.status === 400) {
    return 'hb.backend.order.create.stock_validation';
  }
  return 'hb.backend.order.create.other_validation';
}

/** The diagnostic records of these routes take no details, so a payment's or a supply's error goes into `code`. */
function withCodeOnly(error: unknown): Refusal | undefined {
  if (!(error instanceof Refusal)) return undefined;
  const { displayCode, facts } = error.diagnosis;
  if (!displayCode && !facts) return undefined;
  return new Refusal(error.status, error.message, { code: displayCode ?? facts?.validation_code, ...error.fields });
}
