/*
 * Checks, converts and rounds stock quantities, and reads numbers that arrive as text.
 * `convertQuantity` validates both unit names, then the quantity, then the dimensions, and applies
 * the factors in `MEASURES` before rounding to eight places. Broken rules surface as a
 * `UnitConversionError` with status 400, whereas `enteredNumber` answers unreadable input with NaN
 * and leaves the refusal to its caller.
 */
import { isFiniteNumber, isOneOf } from '../fields.ts';
import { Refusal } from '../refusal.ts';
import { roundToPlaces } from '../rounding.ts';

const SUPPLY_UNITS = ['each', 'g', 'kg', 'ml', 'l'] as const;
export type SupplyUnit = (typeof SUPPLY_UNITS)[number];

const QUANTITY_PRECISION = 8;

/** There is no density and no piece weight, so nothing converts across dimensions. */
const MEASURES: Record<SupplyUnit, { dimension: 'count' | 'mass' | 'volume'; factor: number }> = {
  each: { dimension: 'count', factor: 1 },
  g: { dimension: 'mass', factor: 1 },
  kg: { dimension: 'mass', factor: 1000 },
  ml: { dimension: 'volume', factor: 1 },
  l: { dimension: 'volume', factor: 1000 },
};

class UnitConversionError extends Refusal {
  override readonly name = 'UnitConversionError';

  /**
   * `code` can be more specific than `diagnosticCode`: a mismatch in an entered unit has the code
   * `unit_mismatch`, while the facts still say `unit_invalid`.
   */
  constructor(
    message: string,
    readonly diagnosticCode: 'unit_invalid' | 'quantity_invalid',
    code: string = diagnosticCode,
  ) {
    super(400, message, { code }, { facts: { validation_code: diagnosticCode } });
  }
}

function isSupplyUnit(value: unknown): value is SupplyUnit {
  return isOneOf(SUPPLY_UNITS, value);
}

export function assertSupplyUnit(value: unknown, field = 'unit'): SupplyUnit {
  if (isSupplyUnit(value)) return value;
  throw new UnitConversionError(`${field} must be one of: ${SUPPLY_UNITS.join(', ')}`, 'unit_invalid');
}

export function roundQuantity(value: number): number {
  return roundToPlaces(finiteQuantity(value), QUANTITY_PRECISION);
}

export function convertQuantity(quantity: number, fromUnit: string, toUnit: string): number {
  const from = MEASURES[assertSupplyUnit(fromUnit, 'from_unit')];
  const to = MEASURES[assertSupplyUnit(toUnit, 'to_unit')];
  finiteQuantity(quantity);
  if (from.dimension !== to.dimension) throw dimensionMismatch(fromUnit, toUnit);
  // The same unit skips the factors, so multiplying and dividing cannot disturb the value, but it
  // is still rounded. 250 ml in l is 250 * 1 / 1000 = 0.25.
  return roundQuantity(from === to ? quantity : (quantity * from.factor) / to.factor);
}

/** `convertQuantity` for a unit that somebody chose: the wrong dimension is answered with a code of its own. */
export function convertEnteredQuantity(quantity: number, entered: SupplyUnit, base: SupplyUnit): number {
  // Must come before the call, or `convertQuantity` would throw the mismatch with the general
  // code. A NaN in the wrong dimension is therefore reported as a mismatch here.
  if (MEASURES[entered].dimension !== MEASURES[base].dimension) throw dimensionMismatch(entered, base, 'unit_mismatch');
  return convertQuantity(quantity, entered, base);
}

function dimensionMismatch(from: string, to: string, code?: string): UnitConversionError {
  const message = `Cannot convert between units of different dimensions (${from} → ${to})`;
  return new UnitConversionError(message, 'unit_invalid', code);
}

function finiteQuantity(value: number): number {
  if (isFiniteNumber(value)) return value;
  throw new UnitConversionError('quantity must be a finite number', 'quantity_invalid');
}

/**
 * Stricter than `Number`, which also reads `0x10` and `Infinity`. It accepts `5.` and `.5`, and a
 * huge exponent such as `1e999` still gives Infinity.
 */
const DECIMAL_TEXT = /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i;

/** A number, or decimal text read as one. Blank text gives `blank`, and anything else NaN. */
export function enteredNumber(value: unknown, blank = Number.NaN): number {
  if (typeof value === 'number') return value;
  if (typeof value !== 'string') return Number.NaN;
  const text = value.trim();
  if (text === '') return blank;
  return DECIMAL_TEXT.test(text) ? Number(text) : Number.NaN;
}
