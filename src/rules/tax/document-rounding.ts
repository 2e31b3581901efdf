/** Repeats the engine's document-scope rounding on stored snapshots, without calling the engine. */

import { isRecord } from '../fields.ts';
import { getCurrencyFractionDigits } from '../regional/currencies.ts';
import { allocateByLargestRemainder } from './allocation.ts';
import { canonical, fixedText, placesOfFactor, plainSum, readDecimal, timesRatio, toPlain } from './decimals.ts';
import {
  breakdownOf,
  type ChargeTaxes,
  componentsOf,
  firstText,
  type LineBreakdown,
  linesOf,
  readSnapshot,
  type SnapshotSource,
  type StoredRecord,
  type StoredSnapshot,
} from './records.ts';
import { componentTotal, isWhole, scaleLineAmounts, type TaxRatio } from './scaling.ts';

export interface DocumentRoundingInput {
  items: readonly { snapshot: SnapshotSource; lineIdOverride?: string }[];
  chargeTaxes: ChargeTaxes;
  currency?: string;
  minorFactor?: number;
  /**
   * Scales the item taxes, for example 0.9 after a discount of 10%. Left out, it counts as 1.
   */
  itemTaxRatio?: TaxRatio;
}

export interface RoundedItemTax {
  /** False for a line of another scope, whose stored values the caller keeps or scales itself. */
  handled: boolean;
  taxAmount: number;
  breakdown: LineBreakdown;
  snapshotJson: string | null;
}

/** A document-scope snapshot with its one line, which is rewritten in place. */
interface Participant {
  snapshot: StoredSnapshot;
  policy: StoredRecord;
  line: StoredRecord;
  isCharge: boolean;
}

/**
 * Gives null unless the source has a snapshot with a document-scope policy and a first line. The
 * line stays part of the returned snapshot, so what is later written to it appears when the
 * snapshot is serialized.
 */
function participant(source: SnapshotSource, isCharge: boolean): Participant | null {
  const snapshot = readSnapshot(source);
  const policy = snapshot?.taxRounding;
  const line = snapshot?.lines[0];
  return snapshot && isRecord(policy) && policy.scope === 'document' && isRecord(line)
    ? { snapshot, policy, line, isCharge }
    : null;
}

/**
 * The first source that gives an answer wins: the currency passed in, the snapshot's own currency,
 * a positive minor factor, then the policy. A factor of 100 gives 2 places.
 */
function placesFor({ snapshot, policy }: Participant, input: DocumentRoundingInput): number {
  const currency = firstText(input.currency, snapshot.currency);
  if (currency) return getCurrencyFractionDigits(currency);
  if (input.minorFactor !== undefined && input.minorFactor > 0) return placesOfFactor(input.minorFactor);
  const places = policy.decimalPlaces;
  return typeof places === 'number' && Number.isInteger(places) && places >= 0 ? places : getCurrencyFractionDigits('');
}

/** Snapshots with the same pack and policy are rounded together. The policy is read from the first of each group. */
function roundingGroups(participants: Participant[]): [Participant, ...Participant[]][] {
  const groups = new Map<string, [Participant, ...Participant[]]>();
  for (const member of participants) {
    // The policy is compared as JSON text, so the same fields in another order make a separate
    // group.
    const key = `${member.snapshot.packId}\0${JSON.stringify(member.policy)}`;
    const group = groups.get(key);
    if (group) group.push(member);
    else groups.set(key, [member]);
  }
  return [...groups.values()];
}

function roundGroup(group: Participant[], places: number, method: unknown, ratio: TaxRatio): void {
  const shares = group.flatMap(({ line, isCharge }) =>
    componentsOf(line).map((component) => {
      // Adding the stored remainder brings back the tax before rounding: 0.33 with a remainder of
      // 0.004 gives 0.334, and a ratio of 0.5 turns that into 0.167.
      const unrounded = readDecimal(component.amount).plus(readDecimal(component.roundingRemainder));
      const itemRaw = isWhole(ratio) ? unrounded : timesRatio(unrounded, ratio);
      return {
        component,
        // A discount does not reduce the tax on a charge.
        raw: isCharge ? toPlain(unrounded) : itemRaw,
        tieBreaks: [firstText(component.ruleId), firstText(line.lineId)],
      };
    }),
  );
  for (const { component, raw, rounded } of allocateByLargestRemainder(shares, places, method)) {
    // Amount and remainder together keep the raw value. If 0.167 is rounded to 0.17, the remainder
    // becomes -0.003, and a later run can start from 0.167 again.
    component.amount = fixedText(rounded, places);
    component.roundingRemainder = canonical(raw.minus(rounded));
  }
  for (const { line } of group) line.taxAmount = fixedText(componentTotal(line), places);
}

function itemOutput(item: Participant | null): RoundedItemTax {
  // The zero and the empty breakdown are placeholders here, so a caller has to look at `handled`
  // first.
  if (!item) return { handled: false, taxAmount: 0, breakdown: [], snapshotJson: null };
  return {
    handled: true,
    taxAmount: componentTotal(item.line).toNumber(),
    breakdown: breakdownOf(componentsOf(item.line)),
    snapshotJson: JSON.stringify(item.snapshot),
  };
}

function rebuiltChargeTaxes(given: ChargeTaxes, charges: (Participant | null)[]): ChargeTaxes {
  const result = { ...given, breakdowns: [...given.breakdowns], snapshotJson: [...given.snapshotJson] };
  // Without a document-scope charge the given totals are kept as they are, not summed again from
  // the snapshots.
  if (!charges.some(Boolean)) return result;
  charges.forEach((charge, index) => {
    if (!charge) return;
    result.snapshotJson[index] = JSON.stringify(charge.snapshot);
    result.breakdowns[index] = breakdownOf(componentsOf(charge.line));
  });
  // The totals cover the charges that were not rounded here too, since their snapshots are still
  // in the list. A text that yields no snapshot adds nothing.
  const lines = result.snapshotJson.flatMap((text) => readSnapshot(text) ?? []).flatMap(linesOf);
  // A line without a `taxBehavior` counts towards the exclusive tax as well, because only
  // `inclusive` is left out.
  const taxOf = (counted: StoredRecord[]) => plainSum(counted.map((line) => readDecimal(line.taxAmount))).toNumber();
  return {
    ...result,
    taxAmount: taxOf(lines),
    exclusiveTaxAmount: taxOf(lines.filter((line) => line.taxBehavior !== 'inclusive')),
  };
}

/** After a discount this rounds the scaled unrounded tax once and spreads it, instead of scaling rounded amounts. */
export function allocateDocumentTaxRounding(input: DocumentRoundingInput): {
  itemOutputs: RoundedItemTax[];
  chargeTaxes: ChargeTaxes;
} {
  const ratio = input.itemTaxRatio ?? 1;
  const items = input.items.map(({ snapshot, lineIdOverride }) => {
    const item = participant(snapshot, false);
    // This must come before the rounding, where the line id is the second tie-break.
    if (item && lineIdOverride) item.line.lineId = lineIdOverride;
    // Only the gross amount and the base are scaled here. `roundGroup` applies the ratio to the
    // taxes, so scaling them here would reduce them twice.
    if (item && !isWhole(ratio)) {
      scaleLineAmounts(item.line, ['grossAmount', 'taxableBase'], ratio, placesFor(item, input));
    }
    return item;
  });
  // Charges that do not take part stay as null, which keeps each index in step with `snapshotJson`
  // and `breakdowns`.
  const charges = input.chargeTaxes.snapshotJson.map((text) => participant(text, true));
  // Items and charges with the same key share one allocation. The groups are rounded in place, so
  // the outputs can be built only after this loop.
  for (const group of roundingGroups([...items, ...charges].filter((member) => member !== null))) {
    roundGroup(group, placesFor(group[0], input), group[0].policy.method, ratio);
  }
  return { itemOutputs: items.map(itemOutput), chargeTaxes: rebuiltChargeTaxes(input.chargeTaxes, charges) };
}
