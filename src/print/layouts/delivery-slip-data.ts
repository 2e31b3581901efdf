/*
 * Turns a stored order, its items and a delivery contact into the plain values that a delivery
 * slip prints. The order is read as loose fields, and its texts are trimmed, the notes and the
 * address also being held to a length limit with a count of what was cut. Items whose status is
 * terminal are left out before the rest become ticket lines. The payment part is worked out
 * separately from the total and the bills, and without a summary the result has no `payment` key.
 */
import { type Fields, fieldsOf, isList, isPositiveInteger, toNumber, trimmedText } from '../../rules/fields.ts';
import { isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { formatMoney } from '../../rules/regional/formats.ts';
import type { LocalePreferences } from '../../rules/regional/locale-preferences.ts';
import { resolveDeliverySlipPaymentSummary, sanitizeDeliverySlipPaymentMethod } from '../documents/delivery-payment.ts';
import {
  clampDeliverySlipText,
  type DeliverySlipPayment,
  type DeliverySlipPrintData,
} from '../documents/delivery-slip.ts';
import { recordsOf, type StoredRecord, textOf, ticketLine } from './order-records.ts';

/**
 * Applies to the address alone; both notes are clamped with the default limit of
 * `clampDeliverySlipText`.
 */
const MAX_DELIVERY_SLIP_ADDRESS_CHARS = 300;

export interface DeliverySlipContact {
  name?: string | null;
  phone?: string | null;
  address?: string | null;
  /**
   * Read only when the order has no address of its own; null or absent then counts as 'customer'.
   */
  addressSource?: 'order' | 'customer' | null;
}

export interface DeliverySlipDataOptions extends Partial<Pick<LocalePreferences, 'currencyDisplay' | 'digits'>> {
  currency?: string;
  locale?: string;
  /**
   * Only an explicit false blanks the phone, so a caller that leaves this out gets it printed.
   */
  showCustomerPhone?: boolean;
}

/** `order` comes with its `bills` (or one `bill`) attached, and perhaps its `customer`. */
export function buildDeliverySlipPrintData(
  storedOrder: StoredRecord,
  items: readonly object[],
  contact: DeliverySlipContact,
  options: DeliverySlipDataOptions = {},
): DeliverySlipPrintData {
  const order = fieldsOf(storedOrder);
  const note = clampDeliverySlipText(textOf(order.special_instructions).trim());
  const deliveryNote = clampDeliverySlipText(textOf(order.delivery_note).trim());
  const orderAddress = trimmedText(order.delivery_address);
  const address = clampDeliverySlipText(orderAddress || trimmedText(contact.address), MAX_DELIVERY_SLIP_ADDRESS_CHARS);
  // Must follow the same choice as the address above, or the slip would name the wrong source. It
  // is replaced by null below when the final address text is empty.
  const addressSource = orderAddress ? 'order' : (contact.addressSource ?? 'customer');
  const payment = slipPayment(order, options);
  return {
    order: {
      orderNumber: textOf(order.order_number),
      createdAt: textOf(order.created_at),
      orderType: textOf(order.type).trim(),
    },
    note: note.text,
    noteTruncatedChars: note.truncatedChars,
    deliveryNote: deliveryNote.text,
    deliveryNoteTruncatedChars: deliveryNote.truncatedChars,
    contact: {
      name: textOf(contact.name || fieldsOf(order.customer).name).trim(),
      phone: options.showCustomerPhone === false ? '' : trimmedText(contact.phone),
      address: address.text,
      addressSource: address.text ? addressSource : null,
      addressTruncatedChars: address.truncatedChars,
    },
    ...(payment && { payment }),
    items: recordsOf(items)
      .filter((item) => !isTerminalItemStatus(item.status))
      .map(ticketLine),
  };
}

function slipPayment(order: Fields, options: DeliverySlipDataOptions): DeliverySlipPayment | undefined {
  const { currency = '', locale, currencyDisplay, digits } = options;
  // Without a `bills` list, the single `bill` is wrapped so that the summary has one shape to deal
  // with.
  const bills = recordsOf(isList(order.bills) ? order.bills : [order.bill]);
  const summary = resolveDeliverySlipPaymentSummary(order.total, bills, getCurrencyMinorUnitFactor(currency));
  if (!summary) return undefined;
  const format = (amount: number) => formatMoney(amount, currency, locale, { currencyDisplay, digits });
  const expectedMethod = sanitizeDeliverySlipPaymentMethod(order.expected_payment_method);
  // The id only sets the custom flag. It is tested apart from the method text, so either can
  // appear without the other.
  const methodId = toNumber(order.expected_payment_method_id);
  return {
    ...summary,
    formattedAmount: format(summary.amount),
    formattedAmountDue: format(summary.amountDue),
    ...(expectedMethod !== '' && { expectedMethod }),
    ...(isPositiveInteger(methodId) && { expectedMethodIsCustom: true }),
  };
}
