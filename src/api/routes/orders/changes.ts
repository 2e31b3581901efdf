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
import { type ApiRequest, bodyOf, idempotencyKeyOf, param, userOf } from '../../http/request.ts';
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

export const patchStatus: Handler = (req) => changeOrderStatus(param(req, 'id'), bodyOf(req), requesterOf(req));

export const patchCustomer: Handler = (req) => changeOrderCustomer(param(req, 'id'), bodyOf(req), userOf(req).userId);

export const patchToTakeaway: Handler = (req) => convertToTakeaway(param(req, 'id'), userOf(req).userId);

export const handleOrderDiscount = failing(DISCOUNT_FAILURES, (req) =>
  setOrderDiscount(param(req, 'id'), bodyOf(req), requesterOf(req)),
);

export const handleItemDiscount: Handler = (req) => setLineDiscount(lineOf(req), bodyOf(req), requesterOf(req));

export const postStampReward: Handler = (req) => giveStampGift(lineOf(req), userOf(req).userId);

export const deleteStampReward: Handler = (req) => takeBackStampGift(lineOf(req), userOf(req).userId);

export const patchItemPrice: Handler = (req) => overrideLinePrice(lineOf(req), bodyOf(req), userOf(req).userId);

export const patchItemCancel = failing({ logAs: '[Orders] Cancel item error:' }, (req) =>
  cancelLine(lineOf(req, 'orderId'), bodyOf(req), requesterOf(req)),
);

export const patchItemEdit = failing({ logAs: '[Orders] Edit item error:' }, (req) =>
  editLine(lineOf(req, 'orderId'), bodyOf(req), userOf(req).userId, idempotencyKeyOf(req)),
);

export const patchItemRestore = failing({ logAs: '[Orders] Restore item error:' }, (req) =>
  restoreLine(lineOf(req, 'orderId'), userOf(req).userId),
);

function lineOf(req: ApiRequest, orderParam = 'id'): LinePath {
  return { orderId: param(req, orderParam), itemId: param(req, 'itemId') };
}

function requesterOf(req: ApiRequest): Requester {
  return { userId: userOf(req).userId, address: clientAddress(req) };
}
