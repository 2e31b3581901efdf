/** Turns stored rows into the data printed on one bill. Every amount is copied, not computed, except an add-on's. */

import { type Fields, fieldsOf } from '../../rules/fields.ts';
import { getCountryByCode } from '../../rules/regional/countries.ts';
import { resolveTaxComponents, type TaxComponent } from '../../rules/tax/components.ts';
import type { PrintBill, PrintBusiness, PrintData, PrintOrderLine, PrintPayment } from '../documents/bill-data.ts';
import { optionalPaymentAmount } from '../documents/payments.ts';
import { refundSnapshotsFromLines } from '../documents/refunds.ts';
import { figure } from '../documents/wording.ts';
import {
  itemHeading,
  parseAddons,
  parsed,
  receiptItems,
  recordsOf,
  type StoredRecord,
  textOf,
} from './order-records.ts';

/**
 * Values of other types become empty text here instead of being converted.
 */
const onlyText = (value: unknown) => (typeof value === 'string' ? value : '');

/**
 * The order supplies the lines and the bill its amounts. The business row carries more than the
 * shop: the customer, the points and the display switches are read from it as well, so it must
 * already hold them.
 */
export function buildBillPrintData(
  storedOrder: StoredRecord,
  bill: StoredRecord,
  business: StoredRecord,
  isReprint: boolean,
): PrintData {
  const order = fieldsOf(storedOrder);
  return {
    isReprint,
    order: {
      orderNumber: textOf(order.order_number),
      createdAt: textOf(order.created_at),
      tableName: textOf(fieldsOf(order.table).name),
      onlinePlatform: textOf(order.online_platform),
      externalOrderId: textOf(order.external_order_id),
      deliveryAddress: textOf(order.delivery_address),
      items: receiptItems(order).map(orderLine),
    },
    bill: printBill(fieldsOf(bill), order, fieldsOf(business)),
    business: printBusiness(fieldsOf(business)),
  };
}

/**
 * The tendered and change keys are left out when optionalPaymentAmount gives undefined, so a
 * payment without them has no such key at all.
 */
export function parsePaymentDetails(stored: unknown): PrintPayment[] {
  return recordsOf(parsed(stored)).map((entry) => {
    const tendered = optionalPaymentAmount(entry.tendered_amount);
    const change = optionalPaymentAmount(entry.change_amount);
    return {
      method: textOf(entry.method),
      amount: figure(entry.amount),
      ...(tendered !== undefined && { tendered }),
      ...(change !== undefined && { change }),
    };
  });
}

/**
 * The spread bill comes first so that the given items replace any items field it has. Each status
 * is turned to text on a copy, which leaves the stored item unchanged.
 */
export function billTaxComponents(bill: Fields, items: readonly Fields[]): TaxComponent[] {
  return resolveTaxComponents({ ...bill, items: items.map((item) => ({ ...item, status: textOf(item.status) })) });
}

/**
 * An add-on's price becomes its total for the whole line: 1.50 with an add-on quantity of 2 on a
 * line of 3 gives 9.00. The price field is read only when unit_price is null or undefined, so a
 * unit price of 0 is kept.
 */
function orderLine(item: Fields): PrintOrderLine {
  const quantity = figure(item.quantity);
  return {
    productName: itemHeading(item),
    quantity,
    unitPrice: figure(item.unit_price ?? item.price),
    total: figure(item.total),
    addons: parseAddons(item.addons).map((addon) => ({ ...addon, price: addon.price * addon.quantity * quantity })),
    specialInstructions: textOf(item.special_instructions),
  };
}

/**
 * serviceCharge exists only if the bill row has that column, whatever its value. The order is
 * needed for the items behind the tax lines and for the names of refunded items.
 */
function printBill(bill: Fields, order: Fields, business: Fields): PrintBill {
  // No balance stays null instead of going through figure, which keeps it apart from a balance of
  // 0.
  const pointsBalance = business.points_balance ?? null;
  return {
    billNumber: textOf(bill.bill_number),
    subtotal: figure(bill.subtotal),
    discountAmount: figure(bill.discount_amount),
    taxAmount: figure(bill.tax_amount),
    total: figure(bill.total),
    ...('service_charge' in bill && { serviceCharge: figure(bill.service_charge) }),
    deliveryCharge: figure(bill.delivery_charge),
    packagingCharge: figure(bill.packaging_charge),
    chargesBreakdown: chargesText(bill.charges_breakdown),
    taxComponents: billTaxComponents(bill, receiptItems(order)),
    payments: parsePaymentDetails(bill.payment_details),
    pointsEarned: figure(business.points_earned),
    pointsRedeemed: figure(business.points_redeemed),
    pointsBalance: pointsBalance === null ? null : figure(pointsBalance),
    refunds: refundSnapshotsFromLines(recordsOf(bill.refund_lines), (id) => {
      // Ids are compared as numbers, so a stored "12" matches 12. An id not found among the
      // order's items gives undefined instead of a heading.
      const refunded = recordsOf(order.items).find((item) => Number(item.id) === id);
      return refunded && itemHeading(refunded);
    }),
  };
}

/** The document carries the charges as JSON text, also when the caller has already parsed the column. */
function chargesText(stored: unknown): string | null {
  // Text is passed on without parsing; anything but text or an array gives null.
  if (typeof stored === 'string') return stored;
  return Array.isArray(stored) ? JSON.stringify(stored) : null;
}

/**
 * The switches react to real booleans only. Those tested with !== false stay on when the field is
 * missing, those with === true need an explicit true, and the tax id has a third state, auto, for
 * everything that is neither.
 */
function printBusiness(business: Fields): PrintBusiness {
  return {
    name: textOf(business.name),
    address: textOf(business.address),
    phone: textOf(business.phone),
    taxRegistrationNumber: textOf(business.taxRegistrationNumber),
    taxIdLabel: getCountryByCode(textOf(business.country))?.taxIdLabel ?? '',
    instagramHandle: textOf(business.instagram_handle),
    footerNote: textOf(business.footer_note),
    customerName: textOf(business.customer_name),
    customerPhone: textOf(business.customer_phone),
    showName: business.show_name !== false,
    showAddress: business.show_address !== false,
    showPhone: business.show_phone !== false,
    showTaxId: business.show_tax_id === true ? 'force' : business.show_tax_id === false ? 'never' : 'auto',
    showTaxBreakdown: business.show_tax_breakdown === true,
    showTableNumber: business.show_table_number !== false,
    showCustomerName: business.show_customer_name !== false,
    showCustomerPhone: business.show_customer_phone !== false,
    showLogo: business.show_logo === true,
    receiptLogo: onlyText(business.receipt_logo),
    receiptLogoRaster: onlyText(business.receipt_logo_raster),
  };
}
