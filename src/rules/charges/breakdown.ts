import { isList, isOneOf, isRecord, parseJson } from '../fields.ts';
import { chargeFactor, sumMinorUnits, toMinorUnits } from './charge-amounts.ts';
import { type ChargeBasis, type ChargeType, isChargeBasis, isChargeType } from './definitions.ts';

/**
 * One entry of the `charges_breakdown` of an order or a bill. Billing compares the stored text byte for byte, so the
 * order of these keys is part of the format.
 */
export interface AppliedCharge {
  id: string;
  name: string;
  type: ChargeType;
  /** In major units; 0 when waived. */
  amount: number;
  calculation_basis: ChargeBasis;
  waived: boolean;
  tax_category_id: string | null;
  /** For a percentage charge only. */
  rate?: number;
}

/** The charges that also fill the order and bill columns of the same name. */
export const STANDARD_CHARGE_COLUMN_IDS = ['service_charge', 'packaging_charge'] as const;
export type StandardChargeColumnId = (typeof STANDARD_CHARGE_COLUMN_IDS)[number];

/** In major units. */
export type StandardChargeColumns = Record<StandardChargeColumnId | 'other_charges', number>;

function isAppliedCharge(entry: unknown): entry is AppliedCharge {
  return (
    isRecord(entry) &&
    typeof entry.id === 'string' &&
    typeof entry.name === 'string' &&
    isChargeType(entry.type) &&
    Number.isFinite(entry.amount) &&
    isChargeBasis(entry.calculation_basis)
  );
}

/** The valid entries of a stored breakdown (JSON text or a list), each exactly as it was stored. Never fails. */
export function parseAppliedCharges(stored: unknown): AppliedCharge[] {
  const entries = typeof stored === 'string' ? parseJson(stored) : stored;
  return isList(entries) ? entries.filter(isAppliedCharge) : [];
}

export function serializeAppliedCharges(charges: readonly AppliedCharge[]): string {
  return JSON.stringify(charges);
}

export function toStandardChargeColumns(
  charges: readonly AppliedCharge[],
  currencyDecimals?: number,
): StandardChargeColumns {
  const factor = chargeFactor(currencyDecimals);
  const total = (belongs: (id: string) => boolean) => {
    const amounts = charges.filter(({ id }) => belongs(id)).map(({ amount }) => toMinorUnits(amount, factor));
    return sumMinorUnits(amounts.filter((amount) => amount > 0)) / factor;
  };
  return {
    service_charge: total((id) => id === 'service_charge'),
    packaging_charge: total((id) => id === 'packaging_charge'),
    other_charges: total((id) => !isOneOf(STANDARD_CHARGE_COLUMN_IDS, id)),
  };
}

/** What the guest pays for all the charges together, in major units. Exported for the screens. */
export function totalAppliedCharges(charges: readonly AppliedCharge[], currencyDecimals?: number): number {
  const factor = chargeFactor(currencyDecimals);
  const payable = charges.filter(({ waived }) => !waived);
  return sumMinorUnits(payable.map(({ amount }) => toMinorUnits(amount, factor))) / factor;
}

export type ReceiptChargeLine = Pick<AppliedCharge, 'id' | 'name' | 'amount' | 'waived'>;

/** The charges of a stored breakdown that a receipt prints: those that cost something. */
export function receiptChargeLines(stored: unknown): ReceiptChargeLine[] {
  return parseAppliedCharges(stored)
    .filter(({ amount }) => amount !== 0)
    .map(({ id, name, amount, waived }) => ({ id, name, amount, waived }));
}
