/** Totals the stored taxes of a document's lines and charges. All amounts are in major units. */
import type { Decimal } from 'decimal.js';
import { isRecord } from '../fields.ts';
import { placesOfFactor, plainSum, roundByShift, roundPlaces, timesRatio } from './decimals.ts';
import { allocateDocumentTaxRounding } from './document-rounding.ts';
import {
  breakdownOf,
  type ChargeTaxes,
  componentsOf,
  type LineBreakdown,
  linesOf,
  parseStored,
  readSnapshot,
  type SnapshotSource,
  type TaxBreakdownEntry,
} from './records.ts';
import { isWhole, scaleTaxBreakdowns, scaleTaxSnapshots, type TaxRatio } from './scaling.ts';

/** Item and charge taxes joined. `breakdowns` and `snapshotJson` are what an order stores. */
export interface TaxRollup {
  taxAmount: number;
  exclusiveTaxAmount: number;
  breakdowns: LineBreakdown[];
  snapshotJson: string | null;
}

export interface RollupLine {
  taxAmount: number | null | undefined;
  taxType: string | null;
  breakdown: LineBreakdown | null;
  snapshot: SnapshotSource;
  lineIdOverride?: string;
}

interface RollupInput {
  items: readonly RollupLine[];
  chargeTaxes: ChargeTaxes;
  currency: string;
  decimals: number;
  minorFactor: number;
  itemTaxRatio: TaxRatio;
  taxesEnabled: boolean;
}

export interface OrderTaxes {
  itemTaxAmount: number;
  itemExclusiveTaxAmount: number;
  taxRollup: TaxRollup;
}

/** Merges line breakdowns by title and rate, in order of first appearance. */
export function aggregateTaxBreakdown(lists: readonly LineBreakdown[], minorFactor = 100): LineBreakdown {
  const merged = new Map<string, TaxBreakdownEntry>();
  for (const entry of lists.filter((list) => Array.isArray(list)).flat()) {
    if (!Number.isFinite(entry?.amount)) continue;
    const key = `${entry.title}_${entry.rate}`;
    const sum = merged.get(key) ?? { title: entry.title, rate: entry.rate, amount: 0 };
    merged.set(key, { ...sum, amount: roundByShift(sum.amount + entry.amount, 4) });
  }
  const places = placesOfFactor(minorFactor);
  return [...merged.values()].map((entry) => ({ ...entry, amount: roundByShift(entry.amount, places) }));
}

/** The document snapshot made of these snapshot texts, or null when none is readable. */
function aggregateTaxSnapshots(texts: readonly (string | null | undefined)[]): string | null {
  const snapshots = texts.map(parseStored).filter((value) => value !== null);
  return snapshots.length > 0 ? JSON.stringify(snapshots) : null;
}

export function combineItemAndChargeTaxes(input: {
  itemTaxAmount: number;
  itemExclusiveTaxAmount: number;
  itemBreakdowns: readonly LineBreakdown[];
  itemSnapshots: readonly (string | null | undefined)[];
  itemTaxRatio: TaxRatio;
  chargeTaxes: ChargeTaxes;
  minorFactor?: number;
}): TaxRollup {
  const { itemTaxAmount, itemTaxRatio, chargeTaxes, minorFactor } = input;
  const breakdowns = scaleTaxBreakdowns(input.itemBreakdowns, itemTaxRatio, itemTaxAmount, minorFactor);
  const snapshots = scaleTaxSnapshots(input.itemSnapshots, itemTaxRatio, minorFactor);
  return {
    taxAmount: plainSum([itemTaxAmount, chargeTaxes.taxAmount]).toNumber(),
    exclusiveTaxAmount: plainSum([input.itemExclusiveTaxAmount, chargeTaxes.exclusiveTaxAmount]).toNumber(),
    breakdowns: [...breakdowns, ...chargeTaxes.breakdowns].filter((list) => Array.isArray(list) && list.length > 0),
    snapshotJson: aggregateTaxSnapshots([...snapshots, ...chargeTaxes.snapshotJson]),
  };
}

/** A line's tax on its way into the rollup. `snapshot` is null unless it is readable. */
interface LineTax {
  amount: number;
  inclusive: boolean;
  breakdown: LineBreakdown;
  snapshot: string | null;
}

function storedTax(item: RollupLine): LineTax {
  const snapshot = readSnapshot(item.snapshot);
  const line = snapshot?.lines[0];
  if (item.lineIdOverride && isRecord(line)) line.lineId = item.lineIdOverride;
  return {
    amount: item.taxAmount ?? 0,
    inclusive: item.taxType === 'inclusive',
    breakdown: item.breakdown ?? [],
    snapshot: snapshot && JSON.stringify(snapshot),
  };
}

function sums(lines: LineTax[]): { tax: Decimal; exclusive: Decimal } {
  return {
    tax: plainSum(lines.map((line) => line.amount)),
    exclusive: plainSum(lines.filter((line) => !line.inclusive).map((line) => line.amount)),
  };
}

/** Scales the lines' records in place, all in one correction, and returns their scaled sums. */
function scaleTogether(lines: LineTax[], { itemTaxRatio, decimals, minorFactor }: RollupInput) {
  const stored = sums(lines);
  const tax = roundPlaces(timesRatio(stored.tax, itemTaxRatio), decimals);
  const exclusive = roundPlaces(timesRatio(stored.exclusive, itemTaxRatio), decimals);
  const breakdowns = scaleTaxBreakdowns(
    lines.map((line) => line.breakdown),
    itemTaxRatio,
    tax,
    minorFactor,
  );
  const snapshots = scaleTaxSnapshots(
    lines.map((line) => line.snapshot),
    itemTaxRatio,
    minorFactor,
  );
  for (const line of lines) {
    line.breakdown = breakdowns.shift() ?? [];
    line.snapshot &&= snapshots.shift() ?? null;
    // Scaled apart, the two could give an odd minor unit to different taxes.
    const components = line.snapshot ? componentsInSnapshot(line.snapshot) : [];
    if (components.length > 0) line.breakdown = breakdownOf(components);
  }
  return { tax, exclusive };
}

function componentsInSnapshot(text: string) {
  const snapshot = readSnapshot(text);
  return snapshot ? linesOf(snapshot).flatMap(componentsOf) : [];
}

/**
 * An order's taxes after its discount. Document-scope lines are rounded again together on their discounted unrounded
 * amounts; every other line keeps its own rounding and is scaled in proportion.
 */
export function rollupOrderTaxes(input: RollupInput): OrderTaxes {
  const { items, currency, itemTaxRatio, minorFactor } = input;
  const lines = items.map(storedTax);
  if (isWhole(itemTaxRatio)) return joined(lines, sums(lines), input.chargeTaxes, minorFactor);

  const { itemOutputs, chargeTaxes } = input.taxesEnabled
    ? allocateDocumentTaxRounding({ items, chargeTaxes: input.chargeTaxes, currency, itemTaxRatio })
    : { itemOutputs: [], chargeTaxes: input.chargeTaxes };
  const rerounded: LineTax[] = [];
  const proportional: LineTax[] = [];
  lines.forEach((line, index) => {
    const output = itemOutputs[index];
    if (output?.handled) {
      Object.assign(line, { amount: output.taxAmount, breakdown: output.breakdown, snapshot: output.snapshotJson });
    }
    (output?.handled ? rerounded : proportional).push(line);
  });
  const document = sums(rerounded);
  const scaled = scaleTogether(proportional, input);
  const total = { tax: document.tax.plus(scaled.tax), exclusive: document.exclusive.plus(scaled.exclusive) };
  return joined(lines, total, chargeTaxes, minorFactor);
}

function joined(
  lines: LineTax[],
  total: { tax: Decimal; exclusive: Decimal },
  chargeTaxes: ChargeTaxes,
  minorFactor: number,
): OrderTaxes {
  const amounts = { itemTaxAmount: total.tax.toNumber(), itemExclusiveTaxAmount: total.exclusive.toNumber() };
  return {
    ...amounts,
    taxRollup: combineItemAndChargeTaxes({
      ...amounts,
      itemBreakdowns: lines.map((line) => line.breakdown),
      itemSnapshots: lines.map((line) => line.snapshot),
      itemTaxRatio: 1,
      chargeTaxes,
      minorFactor,
    }),
  };
}
