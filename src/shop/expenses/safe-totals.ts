import { errorMessage } from '../../rules/errors.ts';
import { ExpenseServiceError } from './refusals.ts';

/** A 64-bit integer read with `CAST(… AS TEXT)`, so that it never passes through a double. */
export type ExactTotal = string;

export const INCURRED_TOTAL = 'Expense incurred total';
export const PAID_TOTAL = 'Expense paid total';

const MAX_SAFE_TOTAL = BigInt(Number.MAX_SAFE_INTEGER);
const MIN_SAFE_TOTAL = -MAX_SAFE_TOTAL;

export function safeTotalOrNull(total: bigint): number | null {
  return total >= MIN_SAFE_TOTAL && total <= MAX_SAFE_TOTAL ? Number(total) : null;
}

export function requireSafeTotal(total: bigint, label: string): number {
  const safe = safeTotalOrNull(total);
  if (safe === null) throw unsupportedAmountRange(label);
  return safe;
}

/** Runs a query whose sums may overflow SQLite's 64 bits. */
export function runAggregateQuery<T>(label: string, query: () => T): T {
  try {
    return query();
  } catch (error) {
    throw isSqliteIntegerOverflow(error) ? unsupportedAmountRange(label) : error;
  }
}

function isSqliteIntegerOverflow(error: unknown): boolean {
  return /integer overflow/i.test(errorMessage(error));
}

function unsupportedAmountRange(label: string): ExpenseServiceError {
  return new ExpenseServiceError(422, `${label} exceeds the supported amount range`, 'amount_range_exceeded');
}
