/** Checks on what a request puts into an order: ids, notes, quantities and the payment that a courier is to collect. */
import type { PaymentMethodRow } from '../../db/rows/billing.ts';
import type { ProductRow } from '../../db/rows/catalog.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { isFiniteNumber, isList, isOneOf, isSafeInteger } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';

const COURIER_COLLECTIBLE_METHODS = ['cash', 'card'] as const;
const MEASURED_SALE_UNITS = ['kg', 'g', 'lb', 'ml', 'cl', 'l', 'fl oz', 'oz'] as const;
const DEFAULT_QUANTITY_PRECISION = 3;
const MAX_QUANTITY_PRECISION = 4;
const QUANTITY_TOLERANCE = 1e-8;

type MeasuredProduct = Pick<ProductRow, 'name' | 'sale_unit' | 'allow_fractional_quantity' | 'weight_precision'>;
type NamedMethod = Pick<PaymentMethodRow, 'id' | 'name'>;

export class QuantityRefusal extends Refusal {
  constructor(product: MeasuredProduct, reason: string) {
    super(400, `Invalid quantity for ${product.name || 'product'}: ${reason}`);
  }
}

/** Absent, null and empty all give null. */
export function readOptionalText(value: unknown, field: string): string | null {
  if (value == null) return null;
  return typeof value === 'string' ? value || null : refuse(400, `${field} must be a string`);
}

/** Ids are text, but a till may send a numeric one as a number. */
export function readOptionalId(value: unknown, field: string): string | null {
  return typeof value === 'number' ? String(value) : readOptionalText(value, field);
}

export function readChargeIds(value: unknown): string[] {
  if (value == null) return [];
  if (isList(value) && value.every((id) => typeof id === 'string')) return value;
  throw new Refusal(400, 'waived_charge_ids and opted_in_charge_ids must be arrays of charge ids');
}

export function validateProductQuantity(product: MeasuredProduct, quantity: unknown): asserts quantity is number {
  if (!isFiniteNumber(quantity) || quantity <= 0) throw new QuantityRefusal(product, 'must be a positive number');
  if (Number.isInteger(quantity)) return;
  if (!isOneOf(MEASURED_SALE_UNITS, product.sale_unit) || product.allow_fractional_quantity !== 1) {
    throw new QuantityRefusal(product, 'fractional quantities are not allowed');
  }
  const precision = Number.isInteger(product.weight_precision)
    ? Math.min(Math.max(product.weight_precision, 0), MAX_QUANTITY_PRECISION)
    : DEFAULT_QUANTITY_PRECISION;
  const scaled = quantity * 10 ** precision;
  if (Math.abs(scaled - Math.round(scaled)) > QUANTITY_TOLERANCE) {
    throw new QuantityRefusal(product, `use at most ${precision} decimal places`);
  }
}

/** Null when no method is recorded, else "pending", a built-in method, or a store's method by its configured name. */
export function resolveExpectedPaymentMethod(value: unknown): string | null {
  const name = readOptionalText(value, 'expected_payment_method')?.trim() ?? '';
  const word = name.toLowerCase();
  if (word === '' || word === 'unknown') return null;
  if (word === 'pending' || isOneOf(COURIER_COLLECTIBLE_METHODS, word)) return word;
  return (
    sqlValue<string>('SELECT name FROM payment_methods WHERE name = ? COLLATE NOCASE AND is_active = 1').get(name) ??
    refuse(400, 'expected_payment_method must be unknown, pending, cash, card, or an active payment method')
  );
}

/** A store's own method called "Pending" or "Unknown" can be chosen only by its id. Null without an id. */
export function resolveExpectedPaymentMethodIdentity(id: unknown, name: unknown): NamedMethod | null {
  if (id == null) return null;
  if (!isSafeInteger(id) || id <= 0) throw new Refusal(400, 'expected_payment_method_id must be a positive integer');
  const method =
    sql<NamedMethod>('SELECT id, name FROM payment_methods WHERE id = ? AND is_active = 1').get(id) ??
    refuse(400, 'expected_payment_method_id must reference an active payment method');
  const sent = readOptionalText(name, 'expected_payment_method')?.trim();
  if (sent && sent.toLowerCase() !== method.name.toLowerCase()) {
    throw new Refusal(400, 'expected_payment_method does not match expected_payment_method_id');
  }
  return method;
}
