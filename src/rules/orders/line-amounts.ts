/** The arithmetic of one line, shared by the cart preview and the order so that a quote and its sale agree. */
import { Decimal } from 'decimal.js';
import { sumOf } from '../lists.ts';
import type { Major } from '../money.ts';
import { roundToPlaces } from '../rounding.ts';

export interface PricedAddon {
  price: Major;
  /** For each unit of the line. */
  quantity: number;
}

export function normalizeOverridePrice(price: Major, decimals: number): Major {
  return new Decimal(price).toDecimalPlaces(decimals, Decimal.ROUND_HALF_UP).toNumber();
}

/** Before any discount. */
export function lineGrossAmount(unitPrice: Major, quantity: number, addons: readonly PricedAddon[]): Major {
  return addons.reduce((total, addon) => total + addon.price * addon.quantity * quantity, unitPrice * quantity);
}

/** A stamp gift is one unit with its add-ons, at no more than the menu price. */
export function giftUnitValue(
  line: { gross: Major; unitPrice: Major; menuUnitPrice: Major; addons: readonly PricedAddon[] },
  decimals: number,
): Major {
  const addonsPerUnit = sumOf(line.addons, (addon) => addon.price * addon.quantity);
  const oneUnit = Math.min(line.unitPrice, line.menuUnitPrice) + addonsPerUnit;
  return roundToPlaces(Math.min(line.gross, oneUnit), decimals);
}
