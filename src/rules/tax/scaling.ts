/** Shrinks stored taxes in proportion (a discount, a share of a quantity) without losing a minor unit. */
import type { Decimal } from 'decimal.js';
import { fitToTarget } from './allocation.ts';
import {
  fixedText,
  placesOfFactor,
  plainSum,
  readDecimal,
  roundPlaces,
  TaxDecimal,
  taxSum,
  timesRatio,
  withoutNoise,
} from './decimals.ts';
import {
  componentsOf,
  componentTitle,
  firstText,
  isAmount,
  type LineBreakdown,
  linesOf,
  readSnapshot,
  type StoredRecord,
} from './records.ts';

/** From 0 to 1; 1 changes nothing. */
export type TaxRatio = Decimal.Value;

export function isWhole(ratio: TaxRatio): boolean {
  return new TaxDecimal(ratio).eq(1);
}

/** The part of its tax that a subtotal keeps after a discount. */
export function computeDiscountTaxRatio(discountedSubtotal: Decimal.Value, subtotal: Decimal.Value): Decimal {
  const whole = withoutNoise(subtotal);
  if (!whole.isFinite() || whole.lte(0)) return new TaxDecimal(1);
  return withoutNoise(discountedSubtotal).clampedTo(0, whole).div(whole);
}

/** Scales the breakdowns so that all their entries together add up to `target`. */
export function scaleTaxBreakdowns(
  lists: readonly LineBreakdown[],
  ratio: TaxRatio,
  target: Decimal.Value,
  minorFactor = 100,
): LineBreakdown[] {
  // Lists come from stored text, where an entry may be something else; it is carried over as it is.
  const copies = lists.map((list) => (Array.isArray(list) ? list.map((entry) => ({ ...entry })) : list));
  const shares = copies
    .filter((list) => Array.isArray(list))
    .flat()
    .map((entry) => ({
      entry,
      raw: timesRatio(readDecimal(entry.amount), ratio),
      tieBreaks: [firstText(entry.title)],
    }));
  for (const { entry, rounded } of fitToTarget(shares, placesOfFactor(minorFactor), new TaxDecimal(target))) {
    entry.amount = rounded.toNumber();
  }
  return copies;
}

export function scaleLineAmounts(line: StoredRecord, fields: string[], ratio: TaxRatio, places: number): void {
  for (const field of fields) {
    if (isAmount(line[field])) line[field] = fixedText(timesRatio(readDecimal(line[field]), ratio), places);
  }
}

export function componentTotal(line: StoredRecord): Decimal {
  return plainSum(componentsOf(line).map((component) => readDecimal(component.amount)));
}

/** Scales snapshots together, to the scaled sum of their own amounts. Texts that are no snapshot are dropped. */
export function scaleTaxSnapshots(
  texts: readonly (string | null | undefined)[],
  ratio: TaxRatio,
  minorFactor = 100,
): string[] {
  const snapshots = texts.flatMap((text) => readSnapshot(text) ?? []);
  if (!isWhole(ratio)) scaleLines(snapshots.flatMap(linesOf), ratio, placesOfFactor(minorFactor));
  return snapshots.map((snapshot) => JSON.stringify(snapshot));
}

function scaleLines(lines: StoredRecord[], ratio: TaxRatio, places: number): void {
  const shares = lines.flatMap((line) =>
    componentsOf(line).map((component) => ({
      component,
      raw: timesRatio(readDecimal(component.amount), ratio),
      tieBreaks: [componentTitle(component), firstText(component.ruleId), firstText(line.lineId)],
    })),
  );
  const unscaled = taxSum(shares.map(({ component }) => readDecimal(component.amount)));
  const target = roundPlaces(timesRatio(unscaled, ratio), places);
  for (const { component, raw, rounded } of fitToTarget(shares, places, target)) {
    component.amount = fixedText(rounded, places);
    component.roundingRemainder = raw.minus(rounded).toString();
  }
  for (const line of lines) {
    scaleLineAmounts(line, ['grossAmount', 'taxableBase'], ratio, places);
    if (Array.isArray(line.components)) line.taxAmount = fixedText(componentTotal(line), places);
    else scaleLineAmounts(line, ['taxAmount'], ratio, places);
  }
}
