/** Reads the tax records of a bill, and finds the order line that each of them belongs to. */
import type { Decimal } from 'decimal.js';
import { isList, isRecord } from '../fields.ts';
import { sumOf } from '../lists.ts';
import { type Major, type Minor, toMajor, toMinor } from '../money.ts';
import { isExcludedFromBillReceipt, isLiveLine } from '../orders/item-statuses.ts';
import { placesOfFactor, TaxDecimal } from '../tax/decimals.ts';
import { isAmount, isSnapshot, parseStored } from '../tax/records.ts';
import { computeDiscountTaxRatio } from '../tax/scaling.ts';
import type { Weights } from './minor-units.ts';

/** What dividing needs of an order line. Its tax records may be JSON text or already parsed. */
export interface DividedLine {
  readonly id: number;
  readonly status: string;
  readonly quantity: number;
  readonly subtotal: Major;
  readonly total: Major;
  readonly tax_amount: Major;
  readonly tax_type: string | null;
  readonly tax_breakdown: unknown;
  readonly tax_snapshot: unknown;
}

/** How many units of a line each check holds. */
export type Holdings = (lineId: number) => Weights;

/** The records of a stored snapshot. A single record counts as a list of one. */
export function snapshotRecords(stored: unknown): unknown[] {
  const parsed = parseStored(stored);
  return isList(parsed) ? parsed : [parsed];
}

export function hasSnapshotLines(stored: unknown): boolean {
  return snapshotRecords(stored).some(isSnapshot);
}

/** A live line whose tax is not itemised in a snapshot, as in restored and upgraded databases. */
export function isLegacyLine(line: DividedLine): boolean {
  return isLiveLine(line) && !hasSnapshotLines(line.tax_snapshot);
}

export function snapshotMinorAmount(value: unknown, factor: number): Minor | undefined {
  return isAmount(value) && Number.isFinite(Number(value)) ? toMinor(Number(value), factor) : undefined;
}

/** A share takes the form of the value that it replaces: text stays text, with all the currency's decimals. */
export function formatSnapshotMinorAmount(source: unknown, share: Minor, factor: number): string | number {
  const amount = toMajor(share, factor);
  return typeof source === 'string' ? amount.toFixed(placesOfFactor(factor)) : amount;
}

/** The elements of a stored breakdown; none when it is not a list. */
export function breakdownList(stored: unknown): unknown[] {
  const parsed = parseStored(stored);
  return isList(parsed) ? parsed : [];
}

/** A nested breakdown has one list per line. A flat one, as in older bills, has only components. */
export function isNested(breakdown: readonly unknown[]): boolean {
  return isList(breakdown[0]);
}

export function taxBreakdownMinorTotal(stored: unknown, factor: number): Minor {
  const components = breakdownList(stored).flat(Number.POSITIVE_INFINITY).filter(isRecord);
  return sumOf(components, ({ amount }) => snapshotMinorAmount(amount, factor) ?? 0);
}

/** The k-th record of a bill's snapshot belongs to the k-th of these lines; the records after them are the charges'. */
export function snapshotOwnerLines(billSnapshot: unknown, orderLines: readonly DividedLine[]): DividedLine[] {
  const taxed = orderLines.filter((line) => hasSnapshotLines(line.tax_snapshot));
  return billedLines(taxed, snapshotRecords(billSnapshot).length);
}

/** Likewise for the inner lists of a nested breakdown. */
export function breakdownOwnerLines(lists: readonly unknown[], orderLines: readonly DividedLine[]): DividedLine[] {
  const taxed = orderLines.filter((line) => breakdownList(line.tax_breakdown).length > 0);
  return billedLines(taxed, lists.length);
}

/**
 * A refund changes no bill, so a refunded line keeps its position among the records of every check. If a bill has too
 * few records for that, it was calculated without the refunded lines.
 */
function billedLines(taxed: readonly DividedLine[], recordCount: number): DividedLine[] {
  const billed = taxed.filter(({ status }) => !isExcludedFromBillReceipt(status));
  return billed.length <= recordCount ? billed : billed.filter(isLiveLine);
}

/** The inner list of a bill's breakdown that each line owns, by line id. Empty for a flat breakdown. */
export function getPersistedChildTaxBreakdowns(
  billBreakdown: unknown,
  orderLines: readonly DividedLine[],
): Map<number, unknown[]> {
  const lists = breakdownList(billBreakdown);
  const owned = new Map<number, unknown[]>();
  if (!isNested(lists)) return owned;
  breakdownOwnerLines(lists, orderLines).forEach(({ id }, position) => {
    const list = lists[position];
    if (isList(list)) owned.set(id, list);
  });
  return owned;
}

/** The part of its tax that a line keeps after the document's discount. */
export function getTaxDiscountRatio(document: { subtotal: Major; discount_amount: Major }): Decimal {
  const { subtotal, discount_amount: discount } = document;
  if (!Number.isFinite(subtotal) || !Number.isFinite(discount) || discount <= 0) return new TaxDecimal(1);
  return computeDiscountTaxRatio(new TaxDecimal(subtotal).minus(discount), subtotal);
}
