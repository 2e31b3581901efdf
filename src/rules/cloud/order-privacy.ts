import { isList, isRecord, withoutFields } from '../fields.ts';

const PRIVATE_ORDER_FIELDS = [
  'customer',
  'customer_id',
  'delivery_address',
  'delivery_note',
  'special_instructions',
  'discount_reason',
  'cancellation_reason',
];
const PRIVATE_LINE_FIELDS = ['special_instructions'];
const PRIVATE_BILL_FIELDS = ['payment_details', 'customer_id', 'discount_reason'];

/** A copy of an order without its customer, notes and payment details. Anything but an object is left as it is. */
export function sanitizeOrderSnapshot(snapshot: unknown): unknown {
  if (!isRecord(snapshot)) return snapshot;
  const { items, bill, bills } = snapshot;
  const order = {
    ...snapshot,
    ...(isList(items) && { items: items.map((line) => without(line, PRIVATE_LINE_FIELDS)) }),
    ...(isRecord(bill) && { bill: without(bill, PRIVATE_BILL_FIELDS) }),
    ...(isList(bills) && { bills: bills.map((each) => without(each, PRIVATE_BILL_FIELDS)) }),
  };
  return without(order, PRIVATE_ORDER_FIELDS);
}

function without(value: unknown, fields: readonly string[]): unknown {
  return isRecord(value) ? withoutFields(value, fields) : value;
}
