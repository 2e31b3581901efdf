/** The tax records of an adjustment line, which mirrors a voided or refunded line with negative amounts. */
import { isRecord } from '../fields.ts';
import { readDecimal } from './decimals.ts';
import { componentsOf, isAmount, linesOf, parseStored, readSnapshot, type StoredRecord } from './records.ts';

/**
 * Changes the record in place and writes the amounts as text. Fields that fail `isAmount` are left
 * as they are.
 */
function negate(record: StoredRecord, fields: string[]): void {
  for (const field of fields) {
    if (isAmount(record[field])) record[field] = readDecimal(record[field]).negated().toString();
  }
}

/**
 * Returns null when there is no readable snapshot or a step fails, so the caller gets a full
 * mirror or nothing.
 */
export function invertTaxSnapshot(text: string | null | undefined): string | null {
  const snapshot = readSnapshot(text);
  if (!snapshot) return null;
  try {
    for (const line of linesOf(snapshot)) {
      line.lineId = `${line.lineId}:void-adjustment`;
      negate(line, ['grossAmount', 'taxableBase', 'taxAmount']);
      // Remainders are negated with the amounts, so adding the two still gives the unrounded tax,
      // now negative.
      for (const component of componentsOf(line)) negate(component, ['amount', 'roundingRemainder']);
    }
    return JSON.stringify(snapshot);
  } catch {
    return null;
  }
}

export function invertTaxBreakdown(text: string | null | undefined): string | null {
  const entries = parseStored(text);
  if (!Array.isArray(entries)) return null;
  try {
    // Entries that are not records are dropped, and amounts become numbers here. One unreadable
    // amount makes the whole result null.
    return JSON.stringify(
      entries.filter(isRecord).map((entry) => ({ ...entry, amount: readDecimal(entry.amount).negated().toNumber() })),
    );
  } catch {
    return null;
  }
}
