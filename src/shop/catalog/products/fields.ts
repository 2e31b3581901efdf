/** The checks of a product's own fields that need no other row. */
import type { ProductRow } from '../../../db/rows/catalog.ts';
import { type Fields, isFiniteNumber, isList, isOneOf, isSafeInteger } from '../../../rules/fields.ts';
import type { Reject } from '../field-rules.ts';
import { isShownDeficit } from '../stock-levels.ts';

const VALID_SALE_UNITS = ['each', 'kg', 'g', 'lb', 'ml', 'cl', 'l', 'fl oz', 'oz'] as const;
const MAX_WEIGHT_PRECISION = 4;
const MAX_DIETARY_TAGS = 32;
const MAX_DIETARY_TAG_LENGTH = 32;

/** Each amount is undefined when it was not sent. A new product needs a price. */
export function validateProductNumericFields(body: Fields, stored: ProductRow | undefined, reject: Reject) {
  if (!stored && !isFiniteNumber(body.price)) reject('price must be a finite non-negative number');

  const amount = (field: string, maximum?: number) => {
    const value = body[field];
    if (value === undefined || value === null) return value;
    if (isFiniteNumber(value) && value >= 0 && value <= (maximum ?? Infinity)) return value;
    return reject(`${field} must be a finite number between 0 and ${maximum ?? 'the maximum supported value'}`);
  };
  return {
    price: amount('price'),
    cost_price: amount('cost_price'),
    cb_percent: amount('cb_percent', 100),
    stock_quantity: isShownDeficit(body.stock_quantity, stored) ? undefined : amount('stock_quantity'),
    low_stock_threshold: amount('low_stock_threshold'),
    sort_order: readSortOrder(body.sort_order, reject),
  };
}

/** Text is stored as it came: the column turns a numeral into its number. */
function readSortOrder(value: unknown, reject: Reject): number | string | undefined {
  if (value === undefined || value === null) return undefined;
  return typeof value === 'number' || typeof value === 'string' ? value : reject('sort_order must be a number');
}

/** The sent columns of the unit of sale, which must make sense together with the stored ones. */
export function validateWeightedProductFields(body: Fields, stored: ProductRow | undefined, reject: Reject) {
  const { sale_unit, allow_fractional_quantity: fractional, weight_precision } = body;
  if (sale_unit !== undefined && !isOneOf(VALID_SALE_UNITS, sale_unit)) {
    reject(`sale_unit must be one of: ${VALID_SALE_UNITS.join(', ')}`);
  }
  if (fractional !== undefined && typeof fractional !== 'boolean') {
    reject('allow_fractional_quantity must be a boolean');
  }
  if (
    weight_precision !== undefined &&
    !(isSafeInteger(weight_precision) && weight_precision >= 0 && weight_precision <= MAX_WEIGHT_PRECISION)
  ) {
    reject(`weight_precision must be an integer between 0 and ${MAX_WEIGHT_PRECISION}`);
  }
  if (
    (sale_unit ?? stored?.sale_unit ?? 'each') === 'each' &&
    (fractional ?? stored?.allow_fractional_quantity === 1)
  ) {
    reject('allow_fractional_quantity requires a weighted sale_unit');
  }
  return {
    sale_unit,
    allow_fractional_quantity: fractional === undefined ? undefined : Number(fractional),
    weight_precision,
  };
}

/** The column's value: the distinct tags as JSON text, null for none, undefined when the field was not sent. */
export function normalizeDietaryTags(value: unknown, reject: Reject): string | null | undefined {
  if (value === undefined || value === null) return value;
  if (!isList(value) || value.length > MAX_DIETARY_TAGS) {
    reject(`dietary_tags must be an array of at most ${MAX_DIETARY_TAGS} strings or null`);
  }
  const tags = value.map((entry) => {
    const tag = typeof entry === 'string' ? entry.trim() : reject('dietary_tags must contain only strings');
    if (tag && tag.length <= MAX_DIETARY_TAG_LENGTH) return tag;
    return reject(`dietary_tags entries must be non-empty strings of at most ${MAX_DIETARY_TAG_LENGTH} characters`);
  });
  return JSON.stringify([...new Set(tags)]);
}
