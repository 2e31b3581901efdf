/** Divides a bill's tax snapshot between its checks. */
import type { Minor } from '../money.ts';
import {
  componentsOf,
  isSnapshot,
  linesOf,
  parseStored,
  SPLIT_TAX_SNAPSHOT_VERSION,
  type StoredRecord,
  type StoredSnapshot,
} from '../tax/records.ts';
import { addShares, allocateSignedMinorUnits, allocateTogether, type Weights } from './minor-units.ts';
import { formatSnapshotMinorAmount, snapshotMinorAmount, snapshotRecords } from './stored-tax.ts';

/** Each check's tax, and the part of it that is added to the price. */
export interface TaxShares {
  tax: Minor[];
  exclusive: Minor[];
}

/** An amount within a parsed snapshot, with what each check gets in its place. */
interface Slot {
  holder: StoredRecord;
  field: string;
  shares: Minor[];
}

/** `recordWeights` go with the snapshot's records by position; a record without any is divided by `weights`. */
export function allocateTaxSnapshotsWithTax(
  source: string | null,
  weights: Weights,
  recordWeights: readonly Weights[],
  factor: number,
): TaxShares & { snapshots: (string | null)[] } {
  const parsed = parseStored(source);
  const divisions = snapshotRecords(parsed).flatMap((record, position) => {
    if (!isSnapshot(record)) return [];
    record.splitAllocation = SPLIT_TAX_SNAPSHOT_VERSION;
    return [divideRecord(record, recordWeights[position] ?? weights, factor)];
  });
  const slots = divisions.flatMap((division) => division.slots);
  const taxes = divisions.flatMap((division) => division.taxes);
  const sum = (counted: Slot[]) => addShares(weights.length, counted.map(sharesOf));

  // The one parsed snapshot is filled in and written out once for each check.
  const snapshotOf = (check: number) => {
    for (const { holder, field, shares } of slots) {
      holder[field] = formatSnapshotMinorAmount(holder[field], shares[check] ?? 0, factor);
    }
    return JSON.stringify(parsed);
  };
  return {
    snapshots: weights.map((_, check) => (divisions.length > 0 ? snapshotOf(check) : source)),
    tax: sum(taxes),
    exclusive: sum(taxes.filter(({ line }) => line.taxBehavior !== 'inclusive' && line.taxBehavior !== 'exempt')),
  };
}

function sharesOf({ shares }: Slot): Minor[] {
  return shares;
}

function divideRecord(record: StoredSnapshot, weights: Weights, factor: number) {
  const lines = linesOf(record);
  const readable = (line: StoredRecord, holder: StoredRecord, field: string) => {
    const amount = snapshotMinorAmount(holder[field], factor);
    return amount === undefined ? [] : [{ line, holder, field, amount }];
  };

  const amounts = lines.flatMap((line) =>
    Array.isArray(line.components)
      ? componentsOf(line).flatMap((component) => readable(line, component, 'amount'))
      : readable(line, line, 'taxAmount'),
  );
  const divided = allocateTogether(
    amounts.map(({ amount }) => amount),
    weights,
  );
  const taxes = amounts.map((entry, index) => ({ ...entry, shares: divided[index] ?? [] }));

  const bases = lines
    .flatMap((line) => [...readable(line, line, 'grossAmount'), ...readable(line, line, 'taxableBase')])
    .map((base) => ({ ...base, shares: allocateSignedMinorUnits(base.amount, weights) }));
  const lineTotals = lines.flatMap((line) => {
    const own = taxes.filter((entry) => entry.line === line);
    if (!Array.isArray(line.components) || own.length !== line.components.length) return [];
    return [{ holder: line, field: 'taxAmount', shares: addShares(weights.length, own.map(sharesOf)) }];
  });
  const slots: Slot[] = [...taxes, ...bases, ...lineTotals];
  return { taxes, slots };
}
