/** Lenient readers for the stored orders that layouts are handed: what is missing or mistyped prints as nothing. */
import { type Fields, fieldsOf, isFiniteNumber, isList, isRecord, parseJson, toText } from '../../rules/fields.ts';
import { isExcludedFromBillReceipt } from '../../rules/orders/item-statuses.ts';
import type { TicketLine } from '../documents/ticket-lines.ts';
import { figure } from '../documents/wording.ts';

/** A database row, perhaps with related rows attached. */
export type StoredRecord = object | null | undefined;

export function textOf(value: unknown): string {
  return toText(value ?? '');
}

/** The records in a list; none for anything else. */
export function recordsOf(value: unknown): Fields[] {
  return isList(value) ? value.filter(isRecord) : [];
}

/** A JSON column, which a caller may or may not have parsed. */
export function parsed(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}

function parseVariantSelection(stored: unknown): Fields {
  return fieldsOf(parsed(stored));
}

/** "Latte (Large) [LAT-L]". */
function formatVariantItemHeading(productName: string, variant: Fields = {}): string {
  const name = textOf(variant.name).trim();
  const sku = textOf(variant.sku).trim();
  return name ? `${productName} (${name})${sku && ` [${sku}]`}` : productName;
}

export function itemHeading(item: Fields): string {
  return formatVariantItemHeading(textOf(item.product_name), parseVariantSelection(item.variant_selection));
}

/** Refunded lines stay, because the bill's stored totals include them. */
export function receiptItems(order: Fields): Fields[] {
  return recordsOf(order.items).filter((item) => !isExcludedFromBillReceipt(item.status));
}

/** An order line's add-ons as receipts show them. `price` is that of one. */
export function parseAddons(stored: unknown) {
  return recordsOf(stored).map(({ name, price, quantity }) => ({
    name: textOf(name),
    price: figure(price),
    quantity: (typeof quantity === 'number' && quantity) || 1,
  }));
}

function parseKotAddons(stored: unknown): TicketLine['addons'] {
  return recordsOf(parsed(stored)).flatMap(({ name, quantity }) =>
    typeof name === 'string' ? [{ name, ...(isFiniteNumber(quantity) && quantity > 0 && { quantity }) }] : [],
  );
}

/** An order line as kitchen tickets and delivery slips show it. */
export function ticketLine(item: Fields): TicketLine {
  return {
    productName: itemHeading(item),
    quantity: figure(item.quantity),
    addons: parseKotAddons(item.addons),
    specialInstructions: textOf(item.special_instructions),
  };
}
