/**
 * The taxes of a document as receipts and reports print them: one component per title and rate. The stored forms
 * overlap, so snapshots are preferred and breakdowns supply only what no snapshot represents.
 */
import type { Decimal } from 'decimal.js';
import { isRecord } from '../fields.ts';
import { isTerminalItemStatus } from '../orders/item-statuses.ts';
import { finiteDecimalOrNull, PlainDecimal, plainSum, roundPlaces } from './decimals.ts';
import {
  componentsOf,
  componentTitle,
  firstText,
  isSnapshot,
  linesOf,
  parseStored,
  SPLIT_TAX_SNAPSHOT_VERSION,
  type StoredRecord,
  type StoredSnapshot,
} from './records.ts';

export interface TaxComponent {
  title: string;
  /** Percent; null when the source gives none. */
  rate: number | null;
  /** Major units. */
  amount: number;
}

/** A bill or an order with its lines. The JSON fields may be text or already parsed. */
export interface TaxDocument {
  tax_amount?: unknown;
  tax_snapshot?: unknown;
  tax_breakdown?: unknown;
  items?: readonly { status?: string | null; tax_snapshot?: unknown; tax_breakdown?: unknown }[] | null;
}

interface Tax {
  title: string;
  rate: Decimal | null;
  amount: Decimal;
}

/** What a document stores, read once. */
interface StoredTaxes {
  total: Decimal | null;
  snapshots: StoredSnapshot[];
  breakdown: Tax[];
  activeLines: { hasSnapshot: boolean; taxes: Tax[] }[];
}

const PLACES = 6;
const UNNAMED = 'Tax';

function readTax(title: string, source: StoredRecord): Tax[] {
  const amount = finiteDecimalOrNull(source.amount);
  if (!amount) return [];
  const rate = finiteDecimalOrNull(source.rate);
  // A fixed amount has the rate 0 in a breakdown, and none in a snapshot.
  const isFixed = rate?.isZero() && !amount.isZero();
  return [{ title: title || UNNAMED, rate: isFixed ? null : rate, amount }];
}

function snapshotsIn(stored: unknown): StoredSnapshot[] {
  return [parseStored(stored)].flat().filter(isSnapshot);
}

function snapshotTaxes(snapshots: StoredSnapshot[]): Tax[] {
  const components = snapshots.flatMap(linesOf).flatMap(componentsOf);
  return components.flatMap((component) => readTax(componentTitle(component), component));
}

function breakdownTaxes(stored: unknown): Tax[] {
  const entries = parseStored(stored);
  if (!Array.isArray(entries)) return [];
  const records = entries.flat(Number.POSITIVE_INFINITY).filter(isRecord);
  return withoutZeros(records.flatMap((entry) => readTax(firstText(entry.title, entry.name), entry)));
}

const withoutZeros = (taxes: Tax[]) => taxes.filter((tax) => !tax.amount.isZero());
const totalOf = (taxes: Tax[]) => plainSum(taxes.map((tax) => tax.amount));
const keyOf = (tax: Tax) => `${tax.title}\0${tax.rate ?? ''}`;

function sumByKey(taxes: Tax[]): Map<string, Tax> {
  const sums = new Map<string, Tax>();
  for (const tax of taxes) {
    const key = keyOf(tax);
    sums.set(key, { ...tax, amount: tax.amount.plus(sums.get(key)?.amount ?? 0) });
  }
  return sums;
}

function merge(...lists: Tax[][]): Tax[] {
  return [...sumByKey(lists.flat()).values()].map((tax) => ({ ...tax, amount: roundPlaces(tax.amount, PLACES) }));
}

/** Scales the taxes so that they add up to the target exactly; the last one absorbs what rounding leaves. */
function reconcile(taxes: Tax[], target: Decimal | null): Tax[] {
  const sum = totalOf(taxes);
  if (target === null || sum.eq(target)) return taxes;
  if (sum.isZero()) return [{ title: UNNAMED, rate: null, amount: target }];
  const ratio = target.div(sum);
  const scaled = taxes.map((tax) => ({ ...tax, amount: roundPlaces(tax.amount.times(ratio), PLACES) }));
  const difference = target.minus(totalOf(scaled));
  const last = scaled.at(-1);
  if (last) last.amount = last.amount.plus(difference);
  return scaled;
}

function isShortOf(total: Decimal, sum: Decimal): boolean {
  return total.gt(0) ? sum.lt(total) : total.lt(0) && sum.gt(total);
}

function lineTaxes({ activeLines }: StoredTaxes, hasSnapshot: boolean): Tax[] {
  return activeLines.filter((line) => line.hasSnapshot === hasSnapshot).flatMap((line) => line.taxes);
}

/** What the document breakdown holds beyond the lines' own breakdowns and the `covered` taxes. */
function residual(stored: StoredTaxes, covered: Tax[]): Tax[] {
  const known = [...lineTaxes(stored, false), ...covered];
  // When nothing is missing, the breakdown differs only in which tax got a minor unit of the discount's rounding.
  if (stored.total && !isShortOf(stored.total, totalOf(known))) return [];
  const represented = sumByKey(known);
  const left = stored.breakdown.map((entry) => {
    const pool = represented.get(keyOf(entry));
    if (!pool || pool.amount.isNegative() !== entry.amount.isNegative()) return entry;
    const consumed = PlainDecimal.min(pool.amount.abs(), entry.amount.abs()).times(entry.amount.s);
    pool.amount = pool.amount.minus(consumed);
    return { ...entry, amount: entry.amount.minus(consumed) };
  });
  return withoutZeros(left);
}

/** A child of a split prints its own share from its snapshots; its lines still hold the full amounts. */
function fromSplit(stored: StoredTaxes, anyLineHasSnapshot: boolean): Tax[] {
  const all = snapshotTaxes(stored.snapshots);
  const shares = anyLineHasSnapshot ? all : withoutZeros(all);
  return reconcile(merge(shares, lineTaxes(stored, false), residual(stored, shares)), stored.total);
}

function fromLines(stored: StoredTaxes): Tax[] {
  const { total, activeLines } = stored;
  const lines = activeLines.flatMap((line) => line.taxes);
  const covered = lineTaxes(stored, true);
  const chargeSnapshots = stored.snapshots.filter((snapshot) => typeof snapshot.chargeKind === 'string');
  if (chargeSnapshots.length > 0) {
    const charges = merge(snapshotTaxes(chargeSnapshots));
    // The residual holds the taxes of refunded lines, which the total still includes.
    const items = merge(lines, residual(stored, [...covered, ...charges]));
    return merge(reconcile(items, total?.minus(totalOf(charges)) ?? null), charges);
  }
  const anySnapshot = activeLines.some((line) => line.hasSnapshot);
  if (!anySnapshot && stored.breakdown.length > 0) return merge(stored.breakdown);
  const addResidual = anySnapshot && (total !== null || lineTaxes(stored, false).length > 0);
  return reconcile(merge(lines, addResidual ? residual(stored, covered) : []), total);
}

function fromDocument(stored: StoredTaxes): Tax[] {
  if (stored.snapshots.length > 0) {
    const taxes = snapshotTaxes(stored.snapshots);
    return reconcile(merge(taxes, residual(stored, taxes)), stored.total);
  }
  return stored.breakdown.length > 0 ? merge(stored.breakdown) : reconcile([], stored.total);
}

function taxesOf(document: TaxDocument): Tax[] {
  const lines = (Array.isArray(document.items) ? document.items : []).filter(isRecord).map((item) => {
    const snapshots = snapshotsIn(item.tax_snapshot);
    const hasSnapshot = snapshots.length > 0;
    return {
      active: !isTerminalItemStatus(firstText(item.status)),
      hasSnapshot,
      taxes: hasSnapshot ? snapshotTaxes(snapshots) : breakdownTaxes(item.tax_breakdown),
    };
  });
  const stored: StoredTaxes = {
    total: finiteDecimalOrNull(document.tax_amount),
    snapshots: snapshotsIn(document.tax_snapshot),
    breakdown: breakdownTaxes(document.tax_breakdown),
    activeLines: lines.filter((line) => line.active),
  };
  if (stored.snapshots.some((snapshot) => snapshot.splitAllocation === SPLIT_TAX_SNAPSHOT_VERSION)) {
    return fromSplit(
      stored,
      lines.some((line) => line.hasSnapshot),
    );
  }
  const linesHaveTaxes = stored.activeLines.some((line) => line.hasSnapshot || line.taxes.length > 0);
  return linesHaveTaxes ? fromLines(stored) : fromDocument(stored);
}

function printable({ title, rate, amount }: Tax): TaxComponent {
  return { title, rate: rate?.toNumber() ?? null, amount: roundPlaces(amount, PLACES).toNumber() || 0 };
}

export function resolveTaxComponents(document: TaxDocument): TaxComponent[] {
  return taxesOf(document).map(printable);
}

/** The components of many documents merged, for reports. */
export function aggregateTaxComponents(documents: Iterable<TaxDocument>): TaxComponent[] {
  let sums: Tax[] = [];
  for (const document of documents) sums = [...sumByKey([...sums, ...taxesOf(document)]).values()];
  return merge(sums).map(printable);
}
