/** The handlers that change a placed order or one of its lines. */
import { Refusal } from '../../../rules/refusal.ts';
import { ApprovalRefusal } from '../../../shop/billing/discount-policy.ts';
import { cancelLine } from '../../../shop/selling/line-cancel.ts';
import { giveStampGift, setLineDiscount, takeBackStampGift } from '../../../shop/selling/line-discount.ts';
import { editLine } from '../../../shop/selling/line-edit.ts';
import { overrideLinePrice } from '../../../shop/selling/line-price.ts';
import { restoreLine } from '../../../shop/selling/line-restore.ts';
import { changeOrderCustomer } from '../../../shop/selling/order-customer.ts';
import { setOrderDiscount } from '../../../shop/selling/order-discount.ts';
import type { LinePath, Requester } from '../../../shop/selling/order-gates.ts';
import { changeOrderStatus } from '../../../shop/selling/order-status.ts';
import { convertToTakeaway } from '../../../shop/selling/takeaway.ts';
import { clientAddress } from '../../http/client-address.ts';
import type { FailurePolicy } from '../../http/failures.ts';
import { type ApiRequest, bodyOf, idempotencyKeyOf, idOf, param, userIdOf } from '../../http/request.ts';
import { failing, type Handler } from '../../http/router.ts';

const DISCOUNT_FAILURES: FailurePolicy = {
  translate: (error) =>
    error instanceof Refusal && error.fields.code === 'SCHEDULED_ORDER_PAID'
      ? new Refusal(error.status, error.message, error.fields, { displayCode: 'paid' })
      : undefined,
  refused: (refusal) =>
    refusal.status === 404 || refusal instanceof ApprovalRefusal ? undefined : 'hb.backend.order.discount.validation',
  failed: 'hb.backend.order.discount.persistence',
  incomplete: 'hb.backend.order.discount.completion',
  structured: true,
};

export const patchStatus: Handler = (req) => changeOrderStatus(idOf(req), bodyOf(req), requesterOf(req));

export const patchCustomer: Handler = (req) => changeOrderCustomer(idOf(req), bodyOf(req), userIdOf(req));

export const patchToTakeaway: Handler = (req) => convertToTakeaway(idOf(req), userIdOf(req));

export const handleOrderDiscount = failing(DISCOUNT_FAILURES, (req) =>
  setOrderDiscount(idOf(req), bodyOf(req), requesterOf(req)),
);

export const handleItemDiscount: Handler = (req) => setLineDiscount(lineOf(req), bodyOf(req), requesterOf(req));

export const postStampReward: Handler = (req) => giveStampGift(lineOf(req), userIdOf(req));

export const deleteStampReward: Handler = (req) => takeBackStampGift(lineOf(req), userIdOf(req));

export const patchItemPrice: Handler = (req) => overrideLinePrice(lineOf(req), bodyOf(req), userIdOf(req));

export const patchItemCancel = failing({ logAs: '[Orders] Cancel item error:' }, (req) =>
  cancelLine(lineOf(req, 'orderId'), bodyOf(req), requesterOf(req)),
);

export const patchItemEdit = failing({ logAs: '[Orders] Edit item error:' }, (req) =>
  editLine(lineOf(req, 'orderId'), bodyOf(req), userIdOf(req), idempotencyKeyOf(req)),
);

export const patchItemRestore = failing({ logAs: '[Orders] Restore item error:' }, (req) =>
  restoreLine(lineOf(req, 'orderId'), userIdOf(req)),
);

function lineOf(req: ApiRequest, orderParam = 'id'): LinePath {
  return { orderId: param(req, orderParam), itemId: param(req, 'itemId') };
}

function requesterOf(req: ApiRequest): Requester {
  return { userId: userIdOf(req), address: clientAddress(req) };
}
