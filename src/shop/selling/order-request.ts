/** Reads the request that places an order. The order of the checks decides which refusal a till is shown. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { type Fields, isOneOf, isSafeInteger } from '../../rules/fields.ts';
import { ORDER_TYPES } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { normalizeChargeAmount } from '../../rules/tax/document.ts';
import { readCartLine, readItemList } from '../orders/line-requests.ts';
import {
  readChargeIds,
  readOptionalId,
  readOptionalText,
  resolveExpectedPaymentMethod,
  resolveExpectedPaymentMethodIdentity,
} from '../orders/validation.ts';
import { validateScheduledOrderRequest } from '../scheduling/schedule.ts';
import { validateDeliveryAddress, validateDeliveryNote, validateOrderNotes } from '../settings/text-limits.ts';

const MAX_GUESTS = 99;
const MAX_PLATFORM_TEXT_LENGTH = 100;

type OrderForm = ReturnType<typeof readOrderForm>;
export type OrderRequest = ReturnType<typeof checkAgainstStore>;

/** The checks that depend only on the request, so a retry gets the same result as the first request. */
export function readOrderForm(body: Fields) {
  const items = readItemList(body.items);
  const { type } = body;
  if (!isOneOf(ORDER_TYPES, type))
    throw new Refusal(400, 'Valid type is required (dine_in, takeaway, delivery, online)');
  const dispatch = readDispatch(body, type);
  const guest_count = readGuestCount(body.guest_count);
  const typedCharges = {
    packaging_charge: normalizeChargeAmount(body.packaging_charge, 'packaging'),
    delivery_charge: normalizeChargeAmount(body.delivery_charge, 'delivery'),
    service_charge: normalizeChargeAmount(body.service_charge, 'service_charge'),
  };
  const chargeChoices = {
    waivedIds: readChargeIds(body.waived_charge_ids),
    optedInIds: readChargeIds(body.opted_in_charge_ids),
  };
  const trimmed = (field: string, maxLength?: number) =>
    readOptionalText(body[field], field)?.trim().slice(0, maxLength) || null;
  const columns = {
    type,
    ...dispatch,
    guest_count,
    online_platform: trimmed('online_platform', MAX_PLATFORM_TEXT_LENGTH),
    external_order_id: trimmed('external_order_id', MAX_PLATFORM_TEXT_LENGTH),
    delivery_address: trimmed('delivery_address'),
    delivery_note: trimmed('delivery_note'),
    table_id: readOptionalId(body.table_id, 'table_id'),
    customer_id: readOptionalId(body.customer_id, 'customer_id'),
  };
  return { body, items, columns, typedCharges, chargeChoices };
}

/** The checks that depend on the clock, the settings and the menu, which a repeat must not have to pass again. */
export function checkAgainstStore(
  { body, items, columns, typedCharges, chargeChoices }: OrderForm,
  isAlreadySold: boolean,
) {
  const schedule = validateScheduledOrderRequest(columns.type, body.scheduled_for);
  const isDeferred = schedule !== null || columns.dispatch_policy === 'on_payment';
  const release_status: OrderRow['release_status'] = isDeferred ? 'scheduled' : 'released';

  const isDelivery = columns.type === 'delivery';
  const delivery_note = isDelivery ? columns.delivery_note : null;
  validateDeliveryAddress(columns.delivery_address);
  validateDeliveryNote(delivery_note);
  const expectedPayment = readExpectedPayment(isDelivery ? body : {});

  const special_instructions = readOptionalText(body.special_instructions, 'special_instructions');
  validateOrderNotes(special_instructions);
  return {
    lines: items.map((item) => readCartLine(item, { deferStockDeduction: isDeferred, isAlreadySold })),
    columns: {
      ...columns,
      ...expectedPayment,
      delivery_note,
      special_instructions,
      scheduled_for: schedule?.scheduledForUtc ?? null,
      release_status,
    },
    schedule,
    typedCharges,
    chargeChoices,
  };
}

function readDispatch(body: Fields, type: OrderRow['type']): Pick<OrderRow, 'dispatch_policy' | 'checkout_stage'> {
  const policy = body.dispatch_policy ?? 'immediate';
  if (!isOneOf(['immediate', 'on_payment'], policy)) {
    throw new Refusal(400, 'Valid dispatch_policy is required (immediate, on_payment)');
  }
  if (policy === 'on_payment' && type === 'delivery') {
    throw new Refusal(400, 'Multi-counter payment flow is not supported for delivery orders');
  }
  if (policy === 'on_payment' && type === 'online') {
    throw new Refusal(400, 'Multi-counter payment flow is only supported for takeaway and dine-in orders');
  }
  const stage = policy === 'on_payment' ? 'awaiting_payment' : 'paid';
  if ((body.checkout_stage ?? stage) !== stage) {
    throw new Refusal(400, `Invalid checkout_stage: expected '${stage}' for dispatch_policy '${policy}'`);
  }
  return { dispatch_policy: policy, checkout_stage: stage };
}

function readGuestCount(value: unknown): number | null {
  if (value == null) return null;
  if (isSafeInteger(value) && value >= 1 && value <= MAX_GUESTS) return value;
  throw new Refusal(400, `guest_count must be a whole number between 1 and ${MAX_GUESTS}`);
}

function readExpectedPayment({ expected_payment_method_id: id, expected_payment_method: name }: Fields) {
  const method = resolveExpectedPaymentMethodIdentity(id, name);
  return {
    expected_payment_method: method?.name ?? resolveExpectedPaymentMethod(name),
    expected_payment_method_id: method?.id ?? null,
  };
}
