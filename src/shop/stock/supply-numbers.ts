import type { Major } from '../../rules/money.ts';
import { costDecimal, roundUnitCost } from '../../rules/stock/costs.ts';
import { convertEnteredQuantity, enteredNumber, type SupplyUnit } from '../../rules/stock/units.ts';
import { SupplyServiceError } from './errors.ts';

/** A number or numeric text; blank text reads as 0. */
export function readQuantity(value: unknown, field: string, diagnosticCode: string): number {
  const quantity = enteredNumber(value, 0);
  if (!Number.isFinite(quantity)) throw new SupplyServiceError(400, `${field} must be a finite number`, diagnosticCode);
  return quantity;
}

/** A field left blank is no price. Read as 0, it would make the supply free. */
export function isCostGiven(value: unknown): boolean {
  return typeof value === 'string' ? value.trim() !== '' : value !== undefined && value !== null;
}

/** Also for a cost that was worked out from an entered one, which may have overflowed. */
export function readCost(value: unknown, field: string): Major {
  const cost = enteredNumber(value);
  if (Number.isFinite(cost) && cost >= 0) return cost;
  throw new SupplyServiceError(400, `${field} must be a non-negative finite number`, 'cost_invalid');
}

/** The price of one `unit`, restated as the price of one base unit. */
export function normalizeUnitCostInBase(cost: Major, unit: SupplyUnit, baseUnit: SupplyUnit): Major {
  return readCost(roundUnitCost(costDecimal(cost).div(convertEnteredQuantity(1, unit, baseUnit))), 'unit_cost');
}
