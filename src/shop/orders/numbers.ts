/** Order and bill numbers. Allocate them in the transaction that stores them, so that a rollback frees the number. */

import { getNextSequence } from '../../db/sequences.ts';
import { numberingBusinessDateStamp, requireTenantTimezone } from '../../db/settings/business-day.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import {
  invoicePeriodSegment,
  MAX_COUNTER_DIGITS,
  sanitizedNumberPrefix,
} from '../../rules/orders/document-numbers.ts';
import { getOrderNumbering } from '../settings/numbering.ts';

/** Each series is named for its table. */
const NUMBER_COLUMNS = { orders: 'order_number', bills: 'bill_number' } as const;
type Series = keyof typeof NUMBER_COLUMNS;

const NEVER_RESTARTS = 'ALL';
const MIN_COUNTER_DIGITS = 4;
const MAX_ATTEMPTS = 3;

export function generateOrderNumber(): string {
  const numbering = getOrderNumbering();
  const stamp = numberingBusinessDateStamp(requireTenantTimezone());
  return allocateUniqueNumber('orders', numbering.order_number_reset_daily ? stamp : NEVER_RESTARTS, [
    sanitizedNumberPrefix(numbering.order_number_prefix, 'ORD'),
    numbering.order_number_include_date ? stamp : '',
  ]);
}

export function generateBillNumber(): string {
  const numbering = getOrderNumbering();
  const period = numbering.invoice_number_reset_period;
  const segment = invoicePeriodSegment(
    period,
    numberingBusinessDateStamp(requireTenantTimezone()),
    numbering.invoice_financial_year_start_month,
    numbering.invoice_financial_year_start_day,
  );
  return allocateUniqueNumber('bills', period === 'never' ? NEVER_RESTARTS : segment, [
    sanitizedNumberPrefix(numbering.invoice_number_prefix, 'INV'),
    numbering.invoice_number_include_period ? segment : '',
  ]);
}

/** After a change of settings or an import, a counter can be behind the numbers issued. It then skips past them. */
function allocateUniqueNumber(series: Series, bucket: string, headParts: readonly string[]): string {
  const column = NUMBER_COLUMNS[series];
  const head = headParts.map((part) => (part ? `${part}-` : '')).join('');
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const candidate = head + String(getNextSequence(series, bucket)).padStart(MIN_COUNTER_DIGITS, '0');
    if (!sqlValue<1>(`SELECT 1 FROM ${series} WHERE ${column} = ?`).get(candidate)) return candidate;
    sql('UPDATE sequences SET current_value = MAX(current_value, ?) WHERE name = ? AND date = ?').run(
      highestIssuedCounter(series, head),
      series,
      bucket,
    );
  }
  throw new Error(`Could not allocate a unique ${column}`);
}

function highestIssuedCounter(series: Series, head: string): number {
  const column = NUMBER_COLUMNS[series];
  // ":" follows "9", so the range is that of the numbers in which a digit follows the head.
  const highest = sqlValue<number | null>(
    `SELECT MAX(CAST(tail AS INTEGER))
     FROM (SELECT substr(${column}, ?) AS tail FROM ${series} WHERE ${column} >= ? AND ${column} < ?)
     WHERE tail NOT GLOB '*[^0-9]*' AND length(tail) <= ${MAX_COUNTER_DIGITS}`,
  );
  return highest.get(head.length + 1, `${head}0`, `${head}:`) ?? 0;
}
