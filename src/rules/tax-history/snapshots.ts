/** Reads a stored `tax_snapshot` in any of its formats, old or new. Anything else is skipped. */
import type { Decimal } from 'decimal.js';
import { isList, isRecord } from '../fields.ts';
import { canonical } from '../tax/decimals.ts';
import {
  componentsOf,
  componentTitle,
  parseStored,
  SPLIT_TAX_SNAPSHOT_VERSION,
  type StoredRecord,
} from '../tax/records.ts';
import { decimalOrNull, type Entries, totalOf, UNNAMED_TAX, unknownEntry } from './entries.ts';

interface Component {
  readonly title: string;
  readonly rate: Decimal | null;
  readonly amount: Decimal;
  /**
   * Compared only by identity with the ids in `baseRuleIds`, so it may be absent.
   */
  readonly ruleId: unknown;
  /** The rules of the same line whose amounts are part of this one's base. */
  readonly baseRuleIds: readonly unknown[];
}

/** The snapshots in a value. One without `lines` is the older form that is itself its only line. */
export function snapshotsIn(stored: unknown): StoredRecord[] {
  // The value may be JSON text or already parsed, and each element of a list is read in the same
  // way. A record with neither list is skipped.
  const value = parseStored(stored);
  if (isList(value)) return value.flatMap(snapshotsIn);
  return isRecord(value) && (isList(value.lines) || isList(value.components)) ? [value] : [];
}

export function isChargeSnapshot({ chargeKind }: StoredRecord): boolean {
  return typeof chargeKind === 'string';
}

/**
 * An empty `lines` list does not count. The answer decides which discount scale a bill applies to
 * the line's entries.
 */
export function hasSnapshotLinesFormat(snapshots: readonly StoredRecord[]): boolean {
  return snapshots.some(({ lines }) => isList(lines) && lines.length > 0);
}

/**
 * One such snapshot is enough to have the whole bill read as a split one.
 */
export function hasSplitAllocatedSnapshot(snapshots: readonly StoredRecord[]): boolean {
  return snapshots.some(
    ({ lines, splitAllocation }) => splitAllocation === SPLIT_TAX_SNAPSHOT_VERSION && isList(lines),
  );
}

/** With `filterZeroSplitLines`, a component of which a guest check got nothing is left out. */
export function extractSnapshotEntries(snapshots: readonly StoredRecord[], filterZeroSplitLines = false): Entries {
  return snapshots
    .flatMap((snapshot) => (isList(snapshot.lines) ? snapshot.lines.filter(isRecord) : [snapshot]))
    .flatMap((line) => entriesOfLine(line, filterZeroSplitLines));
}

function entriesOfLine(line: StoredRecord, withoutZeros: boolean): Entries {
  const base = decimalOrNull(line.taxableBase, line.taxable_base);
  // Without components the tax cannot be named, so the line's own total becomes an "Unknown" entry
  // that keeps the base.
  if (!isList(line.components) || line.components.length === 0) {
    const tax = decimalOrNull(line.taxAmount, line.tax_amount);
    return tax && !tax.isZero() ? [unknownEntry(tax, base)] : [];
  }
  // Zeros are removed before the components are counted, so a single one that remains is not
  // marked as sharing its base merely because of them.
  const components = componentsOf(line)
    .flatMap(readComponent)
    .filter(({ amount }) => !(withoutZeros && amount.isZero()));
  // A line with a base but no tax stays, since a sale at the zero rate must still be reported.
  if ((!base || base.isZero()) && components.every(({ amount }) => amount.isZero())) return [];

  return components.map(({ title, rate, amount, baseRuleIds }) => {
    // A tax on top of another has the larger base: with a line base of 100 and an included tax of
    // 10, its base is 110. An id without a component here adds nothing.
    const included = baseRuleIds.flatMap((id) => components.filter(({ ruleId }) => ruleId === id));
    return {
      title,
      rate: rate && canonical(rate),
      taxableBase: base?.plus(totalOf(included)) ?? null,
      amount,
      sharedBase: components.length > 1 || baseRuleIds.length > 0,
      incompleteDetail: !rate || !base,
    };
  });
}

function readComponent(stored: StoredRecord): Component[] {
  const amount = decimalOrNull(stored.amount);
  if (!amount) return [];
  const rate = decimalOrNull(stored.rate);
  // A zero rate cannot explain a non-zero amount, so such a component counts as fixed and loses
  // its rate, which marks its entry incomplete. A zero rate with a zero amount stays a real rate.
  const isFixedAmount = (stored.amountPer ?? null) !== null || (rate?.isZero() && !amount.isZero());
  const baseRuleIds = isList(stored.baseRuleIds) ? stored.baseRuleIds.filter((id) => id && typeof id === 'string') : [];
  const title = componentTitle(stored) || UNNAMED_TAX;
  return [{ title, rate: isFixedAmount ? null : rate, amount, ruleId: stored.ruleId, baseRuleIds }];
}
