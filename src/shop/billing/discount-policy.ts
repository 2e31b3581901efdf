/** The rules for every discount that staff enter, on a bill, an order or a line. */
import type { Major } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { getDiscountSettings } from '../settings/discount.ts';

export const DISCOUNT_TYPES = ['percentage', 'amount'] as const;

export interface Discount {
  type: (typeof DISCOUNT_TYPES)[number];
  /** A percentage, or an amount in major units. */
  value: number;
}

/** The till answers these by asking for a PIN again, so they are not reported as failures of the discount. */
export class ApprovalRefusal extends Refusal {}

export function discountRefusal(status: number, message: string, displayCode: string): Refusal {
  return new Refusal(status, message, {}, { displayCode });
}

/** Rounds the binary floating-point value, so 1.005 gives 1.00. */
export function discountAmount({ type, value }: Discount, base: Major, decimals: number): Major {
  return roundToPlaces(type === 'percentage' ? (base * value) / 100 : Math.min(value, base), decimals);
}

/** `valueName` is what the route's refusal calls the value. */
export function assertWithinStoreRules({ type, value }: Discount, valueName: string): void {
  const { discount_mode: mode, discount_max_percentage, discount_max_amount } = getDiscountSettings();
  if (mode === 'none') throw discountRefusal(400, 'Discounts are disabled', 'disabled');
  if (mode === 'flat' && type === 'percentage') {
    throw discountRefusal(400, 'Percentage discounts are disabled', 'type_disabled');
  }
  if (mode === 'percentage' && type === 'amount') {
    throw discountRefusal(400, 'Flat amount discounts are disabled', 'type_disabled');
  }
  const limit = type === 'percentage' ? discount_max_percentage : discount_max_amount;
  if (limit > 0 && value > limit) {
    throw discountRefusal(400, `${valueName} exceeds maximum ${type} of ${limit}`, 'limit_exceeded');
  }
}
