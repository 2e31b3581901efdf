/** The `tax_breakdown` and `tax_snapshot` records of order lines, orders and bills, and lenient readers of them. */
import { isRecord, parseJson, toText } from '../fields.ts';

export interface TaxBreakdownEntry {
  title: string;
  /** Percent; 0 for a fixed amount. */
  rate: number;
  /** Major units. */
  amount: number;
}

/** One entry per component. A document stores a list of these, items first and charges after. */
export type LineBreakdown = TaxBreakdownEntry[];

/** The taxes of a document's charges. Entry i of both lists belongs to the same charge. Major units. */
export interface ChargeTaxes {
  taxAmount: number;
  exclusiveTaxAmount: number;
  breakdowns: LineBreakdown[];
  snapshotJson: string[];
}

export type StoredRecord = Record<string, unknown>;

/** A snapshot read back from storage. It may be old or split, so only its list of lines is certain. */
export type StoredSnapshot = StoredRecord & { lines: unknown[] };

/** A snapshot as its JSON text or already parsed. */
export type SnapshotSource = string | object | null | undefined;

/** Tells readers that a snapshot's amounts are a check's shares, and no longer what its rates would give. */
export const SPLIT_TAX_SNAPSHOT_VERSION = 'minor-unit-v1';

export function noChargeTaxes(): ChargeTaxes {
  return { taxAmount: 0, exclusiveTaxAmount: 0, breakdowns: [], snapshotJson: [] };
}

/** The id of a document's line by its index, with the item it stands for when that is known. */
export function taxLineId(index: number, itemId?: string | number): string {
  const id = `line-${String(index + 1).padStart(4, '0')}`;
  return itemId === undefined ? id : `${id}:${itemId}`;
}

/** Parses JSON text and passes parsed values through. Text that does not parse is null. */
export function parseStored(value: unknown): unknown {
  return (typeof value === 'string' ? parseJson(value) : value) ?? null;
}

export function isSnapshot(value: unknown): value is StoredSnapshot {
  return isRecord(value) && Array.isArray(value.lines);
}

/** A copy of the snapshot that the caller may change, or null when there is no readable one. */
export function readSnapshot(source: SnapshotSource): StoredSnapshot | null {
  const value = typeof source === 'string' ? parseStored(source) : structuredClone(source);
  return isSnapshot(value) ? value : null;
}

export function linesOf(snapshot: StoredSnapshot): StoredRecord[] {
  return snapshot.lines.filter(isRecord);
}

export function componentsOf(line: StoredRecord): StoredRecord[] {
  return Array.isArray(line.components) ? line.components.filter(isRecord) : [];
}

/** The first of the values that is not empty, as text. */
export function firstText(...values: unknown[]): string {
  return toText(values.find(Boolean) ?? '');
}

export function componentTitle(component: StoredRecord): string {
  return firstText(component.label, component.title, component.name, component.ruleId);
}

export function breakdownOf(
  components: readonly { label?: unknown; rate?: unknown; amount?: unknown }[],
): LineBreakdown {
  return components.map(({ label, rate, amount }) => ({
    title: firstText(label),
    rate: Number(rate) || 0,
    amount: Number(amount),
  }));
}

export function isAmount(value: unknown): value is string | number {
  return typeof value === 'string' || typeof value === 'number';
}
