import type { Decimal } from 'decimal.js';
import type { Major, Minor } from '../money.ts';
import { PlainDecimal, roundPlaces } from '../tax/decimals.ts';

const COST_PRECISION = 10;

/** Costs are decimal: 20 significant digits, ties away from zero, each number taken as it is written. */
export function costDecimal(value: Decimal.Value): Decimal {
  return new PlainDecimal(value);
}

export function roundCurrencyCost(value: Decimal.Value, fractionDigits: number): Major {
  return roundPlaces(costDecimal(value), fractionDigits).toNumber() + 0;
}

export function roundUnitCost(value: Decimal.Value): Major {
  return roundCurrencyCost(value, COST_PRECISION);
}

/** The unrounded cost of one base unit, in major units. Without a pack size the price is that of one unit. */
export function costPerUnitOfPack(packCost: Minor, packSize: number | null, fractionDigits: number): Decimal {
  return costDecimal(packCost)
    .div(10 ** fractionDigits)
    .div(packSize !== null && packSize > 0 ? packSize : 1);
}

/** The unit cost after a batch joins the stock. Stock at or below zero has no weight. */
export function weightedUnitCost(stock: number, cost: Major | null, received: number, batchCost: Major): Major {
  if (cost === null || stock <= 0) return batchCost;
  const value = costDecimal(stock).times(cost).plus(costDecimal(received).times(batchCost));
  return roundUnitCost(value.div(costDecimal(stock).plus(received)));
}
