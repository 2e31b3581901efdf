import { isFiniteNumber, isList, isOneOf, isRecord, toNumber, trimmedText } from '../fields.ts';
import { ChargeValidationError, chargeFactor, toMinorUnits } from './charge-amounts.ts';

export const CUSTOM_CHARGES_SETTING_KEY = 'custom_charges';
export const VALID_CHARGE_ORDER_TYPES = ['dine_in', 'takeaway', 'delivery', 'online'] as const;
export const CHARGE_ID_PATTERN = /^[a-z0-9_-]+$/;
export const MAX_CHARGE_ID_LENGTH = 64;
export const MAX_CHARGE_DEFINITIONS = 50;
const MAX_CHARGE_NAME_LENGTH = 80;
const MAX_PERCENTAGE = 100;
const MAX_CHARGE_ORDER_TYPES = VALID_CHARGE_ORDER_TYPES.length;

type ChargeOrderType = (typeof VALID_CHARGE_ORDER_TYPES)[number];
export type ChargeType = 'percentage' | 'fixed';
/** `net` is the subtotal after the order discount, `gross` before it. */
export type ChargeBasis = 'net' | 'gross';

/** A service charge, packaging fee or other surcharge, as the merchant configured it. */
export interface ChargeDefinition {
  id: string;
  name: string;
  type: ChargeType;
  /** A percentage, or an amount in major units. Stored unrounded. */
  value: number;
  calculation_basis: ChargeBasis;
  order_types: ChargeOrderType[];
  /** The cashier may waive it. */
  is_optional: boolean;
  /** When false it applies only once the cashier opts in. */
  is_default_active: boolean;
  tax_category_id: string | null;
  is_active: boolean;
}

export function isChargeType(value: unknown): value is ChargeType {
  return value === 'percentage' || value === 'fixed';
}

export function isChargeBasis(value: unknown): value is ChargeBasis {
  return value === 'net' || value === 'gross';
}

function isChargeOrderType(value: unknown): value is ChargeOrderType {
  return isOneOf(VALID_CHARGE_ORDER_TYPES, value);
}

function reject(message: string): never {
  throw new ChargeValidationError(message);
}

function readId(raw: unknown): string {
  if (typeof raw !== 'string') reject('Charge id must be a string');
  const id = raw.trim().toLowerCase();
  if (!CHARGE_ID_PATTERN.test(id)) reject(`Charge id must match ${CHARGE_ID_PATTERN.source}`);
  if (id.length > MAX_CHARGE_ID_LENGTH) reject(`Charge id must be at most ${MAX_CHARGE_ID_LENGTH} characters`);
  return id;
}

function readValue(raw: unknown, type: ChargeType, factor: number): number {
  const value = typeof raw === 'string' && raw.trim() !== '' ? toNumber(raw) : raw;
  if (!isFiniteNumber(value)) reject('Charge value must be a finite number');
  if (value < 0) reject('Charge value must be zero or greater');
  if (type === 'percentage' && value > MAX_PERCENTAGE) reject(`Charge value must be between 0 and ${MAX_PERCENTAGE}`);
  // An amount too large to count is refused now, not on every later order.
  if (type === 'fixed') toMinorUnits(value, factor);
  return value;
}

function readName(raw: unknown): string {
  if (typeof raw !== 'string') reject('Charge name must be a string');
  const name = raw.trim();
  if (name === '') reject('Charge name is required');
  if (name.length > MAX_CHARGE_NAME_LENGTH) reject(`Charge name must be at most ${MAX_CHARGE_NAME_LENGTH} characters`);
  return name;
}

function readOrderTypes(raw: unknown): ChargeOrderType[] {
  if (!isList(raw) || raw.length === 0) reject('Charge must apply to at least one order type');
  if (raw.length > MAX_CHARGE_ORDER_TYPES) {
    reject(`Charge cannot apply to more than ${MAX_CHARGE_ORDER_TYPES} order types`);
  }
  if (!raw.every(isChargeOrderType)) reject(`Charge order_types must be one of ${VALID_CHARGE_ORDER_TYPES.join(', ')}`);
  return [...new Set(raw)];
}

function readDefinition(entry: unknown, earlier: readonly ChargeDefinition[], factor: number): ChargeDefinition {
  if (!isRecord(entry)) reject('Each charge must be an object');
  const id = readId(entry.id);
  if (earlier.some((definition) => definition.id === id)) reject(`Duplicate charge id: ${id}`);
  const { type, calculation_basis, tax_category_id } = entry;
  if (!isChargeType(type)) reject('Charge type must be percentage or fixed');
  if (!isChargeBasis(calculation_basis)) reject('Charge calculation_basis must be net or gross');
  const value = readValue(entry.value, type, factor);
  return {
    id,
    name: readName(entry.name),
    type,
    value,
    calculation_basis,
    order_types: readOrderTypes(entry.order_types),
    is_optional: entry.is_optional === true,
    is_default_active: entry.is_default_active !== false,
    tax_category_id: trimmedText(tax_category_id) || null,
    is_active: entry.is_active !== false,
  };
}

function decode(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return reject('Charges must be valid JSON');
  }
}

/** Checks an untrusted list of definitions, or its JSON text. The list is accepted whole or not at all. */
export function normalizeChargeDefinitions(input: unknown, currencyDecimals?: number): ChargeDefinition[] {
  if (typeof input === 'string') return normalizeChargeDefinitions(decode(input), currencyDecimals);
  if (!isList(input)) reject('Charges must be an array');
  if (input.length > MAX_CHARGE_DEFINITIONS) reject(`At most ${MAX_CHARGE_DEFINITIONS} charges may be configured`);
  const definitions: ChargeDefinition[] = [];
  for (const entry of input) definitions.push(readDefinition(entry, definitions, chargeFactor(currencyDecimals)));
  return definitions;
}

/** Reads the stored definitions. One bad entry switches every charge off, so that orders can still be taken. */
export function parseStoredChargeDefinitions(stored: unknown, currencyDecimals?: number): ChargeDefinition[] {
  try {
    return normalizeChargeDefinitions(stored, currencyDecimals);
  } catch {
    return [];
  }
}

/** Whether a charge is switched on for an order type, whatever the cashier chose. */
export function isInForce(definition: ChargeDefinition, orderType: string): boolean {
  return definition.is_active && isOneOf(definition.order_types, orderType);
}
