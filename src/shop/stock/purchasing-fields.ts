/*
 * Works out the six purchasing values of a stock row from the values it has now and a request,
 * without writing anything. A field sent in the request goes through a reader that either
 * normalizes it or throws; a field left out keeps its current value. The caller spreads the result
 * into its own insert or update, as the supply code does, starting from `NO_PURCHASING_FIELDS` for
 * a new row.
 */
import { type Fields, isSafeInteger } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';
import { enteredNumber } from '../../rules/stock/units.ts';
import { PurchasingServiceError } from './errors.ts';
import { getSupplier, notAString, readOptionalText } from './suppliers.ts';

export const PURCHASING_COLUMNS = [
  'supplier_id',
  'pack_label',
  'pack_size',
  'par_level',
  'last_pack_cost_cents',
  'purchase_category',
] as const;

export const NO_PURCHASING_FIELDS: PurchasingFields = {
  supplier_id: null,
  pack_label: null,
  pack_size: null,
  par_level: null,
  last_pack_cost_cents: null,
  purchase_category: null,
};

const LEVEL_PLACES = 6;

/** All the fields after the update: an absent field keeps its value and null clears it. Writes nothing. */
export function resolvePurchasingFields(current: PurchasingFields, input: Fields): PurchasingFields {
  // Readers also receive null, so clearing a field is up to each reader; only undefined skips it.
  const next = <Column extends keyof PurchasingFields>(
    column: Column,
    read: (value: unknown, column: Column) => PurchasingFields[Column],
  ) => (input[column] === undefined ? current[column] : read(input[column], column));

  const fields = {
    supplier_id: next('supplier_id', readSupplierId),
    pack_label: next('pack_label', readOptionalText),
    purchase_category: next('purchase_category', readOptionalText),
    pack_size: next('pack_size', readPackSize),
    par_level: next('par_level', readParLevel),
  };
  // The stored price belongs to the pack size that it was paid for.
  const keptPrice = fields.pack_size === current.pack_size ? current.last_pack_cost_cents : null;
  // The default replaces only undefined, so an explicit null still clears the price. Going from a
  // pack of 12 to one of 24 without sending a price leaves null, while sending 12 again keeps the
  // price.
  const { last_pack_cost_cents: price = keptPrice } = input;
  return { ...fields, last_pack_cost_cents: price === null ? null : requireCostCents(price, 'last_pack_cost_cents') };
}

export function requireCostCents(value: unknown, field: string): Minor {
  if (isSafeInteger(value) && value >= 0) return value;
  throw invalid(field, 'must be a non-negative integer number of minor units');
}

/**
 * An unknown or deleted supplier throws a 404. A field left out never gets here, so a row keeps a
 * supplier that was deleted later.
 */
function readSupplierId(value: unknown): string | null {
  if (value === null || value === '') return null;
  if (typeof value !== 'string') throw notAString('supplier_id');
  return getSupplier(value.trim()).id;
}

function readPackSize(value: unknown, field: string): number | null {
  if (value === null || value === '') return null;
  const size = roundToPlaces(readNumber(value, field), LEVEL_PLACES);
  // Tested after rounding, so that 0.0000001 is refused instead of being stored as 0.
  if (size <= 0) throw invalid(field, 'must be greater than zero');
  return size;
}

function readParLevel(value: unknown, field: string): number | null {
  if (value === null || value === '') return null;
  const level = readNumber(value, field);
  // Tested before rounding, so that a tiny negative level is refused instead of becoming 0.
  if (level < 0) throw invalid(field, 'must be non-negative');
  return roundToPlaces(level, LEVEL_PLACES);
}

function readNumber(value: unknown, field: string): number {
  const number = enteredNumber(value);
  if (!Number.isFinite(number)) throw invalid(field, 'must be a finite number');
  return number;
}

function invalid(field: string, rule: string): PurchasingServiceError {
  return new PurchasingServiceError(400, `${field} ${rule}`, `${field}_invalid`);
}
