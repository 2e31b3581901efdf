import { parseSqlTimestamp } from '../../rules/business-date.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import type { Minor } from '../../rules/money.ts';

/** Work is paid for at most 16 hours, unless the owner corrects a shift's minutes. */
export const LONG_SHIFT_MINUTES = 960;
export const MAX_SALES_BPS = 10_000;

export interface BonusTier {
  min_avg_cents: Minor;
  bonus_cents: Minor;
}

/** The tiers are sorted by rising threshold. An empty list switches the bonus off. */
export interface PayrollBonusRule {
  min_bills: number;
  tiers: BonusTier[];
}

/** Whole minutes; none when the span is negative or a timestamp cannot be read. */
export function minutesBetween(from: string, to: string): number {
  const milliseconds = parseSqlTimestamp(to).getTime() - parseSqlTimestamp(from).getTime();
  return milliseconds > 0 ? Math.floor(milliseconds / MINUTE_MS) : 0;
}

/** Minutes as hours with two decimals. */
export function decimalHours(minutes: number): number {
  return scaled(minutes, 100, 60) / 100;
}

/** `amount × numerator ÷ denominator` to the nearest integer, halves upward, exact however large the product. */
export function scaled(amount: number, numerator: number, denominator: number): number {
  const dividend = 2n * whole(amount) * whole(numerator) + whole(denominator);
  const divisor = 2n * whole(denominator);
  const quotient = dividend / divisor;
  return Number(dividend % divisor < 0n ? quotient - 1n : quotient);
}

function whole(value: number): bigint {
  return BigInt(Math.round(value));
}

export function hourlyPayCents(hourlyRate: Minor, paidMinutes: number): Minor {
  return scaled(hourlyRate, paidMinutes, 60);
}

export function salesPayCents(sales: Minor, basisPoints: number): Minor {
  return scaled(Math.max(sales, 0), basisPoints, MAX_SALES_BPS);
}

export function averageCheckCents(netTakings: Minor, billCount: number): Minor {
  return billCount > 0 ? scaled(Math.max(netTakings, 0), 1, billCount) : 0;
}

/** The largest bonus among the tiers reached, which need not be that of the highest. */
export function checkBonusCents(rule: PayrollBonusRule | null, billCount: number, averageCheck: Minor): Minor {
  if (!rule || billCount < rule.min_bills) return 0;
  return Math.max(
    0,
    ...rule.tiers.filter((tier) => tier.min_avg_cents <= averageCheck).map((tier) => tier.bonus_cents),
  );
}
