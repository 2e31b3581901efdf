/** Divides the part of a bill's tax that its snapshot does not itemise, using the lines' own tax where possible. */
import { sumOf } from '../lists.ts';
import type { Minor } from '../money.ts';
import { addShares, allocateSignedMinorUnits, carriesWeight, total, type Weights } from './minor-units.ts';
import type { TaxShares } from './snapshots.ts';
import {
  type DividedLine,
  getPersistedChildTaxBreakdowns,
  type Holdings,
  isLegacyLine,
  taxBreakdownMinorTotal,
} from './stored-tax.ts';

const WHOLE_UNIT_TOLERANCE = 1e-6;

export interface LegacySource {
  /** The lines whose tax is divided. */
  readonly lines: readonly DividedLine[];
  /** All lines of the order, among which the owners of the breakdown's lists are found. */
  readonly orderLines: readonly DividedLine[];
  readonly holdings: Holdings;
  readonly weights: Weights;
  readonly discountRatio: number;
  readonly breakdown: string | null;
  readonly factor: number;
}

interface Contribution {
  /** In minor units, with a fraction when it was scaled by a discount. */
  readonly tax: number;
  readonly weights: Weights;
  readonly exclusive: boolean;
}

/** `residual` is the bill's tax less what its snapshot accounts for. The shares of `tax` add up to it exactly. */
export function allocateLegacyTaxContribution(residual: Minor, source: LegacySource): TaxShares {
  const { weights } = source;
  const lines = collectLegacyTaxContribution(source);
  const exclusiveLines = lines.filter(({ exclusive }) => exclusive);
  const whole = lines.every(({ tax }) => Math.abs(tax - Math.round(tax)) <= WHOLE_UNIT_TOLERANCE);
  // Tax that belongs to no line counts as added to the price.
  const exclusiveTax =
    exclusiveLines.length === lines.length ? residual : Math.round(sumOf(exclusiveLines, ({ tax }) => tax));
  const divide = (amount: Minor, counted: Contribution[]) =>
    (whole && divideByOwners(amount, counted, weights)) || divideByContribution(amount, counted, weights);
  return { tax: divide(residual, lines), exclusive: divide(exclusiveTax, exclusiveLines) };
}

function collectLegacyTaxContribution(source: LegacySource): Contribution[] {
  const { holdings, factor } = source;
  const persisted = getPersistedChildTaxBreakdowns(source.breakdown, source.orderLines);
  return source.lines.filter(isLegacyLine).flatMap((line) => {
    const list = persisted.get(line.id);
    const tax = list ? taxBreakdownMinorTotal(list, factor) : line.tax_amount * source.discountRatio * factor;
    const held = holdings(line.id);
    const weights = carriesWeight(held) ? held : source.weights;
    if (!Number.isFinite(tax) || tax === 0 || total(weights) <= 0) return [];
    return [{ tax, weights, exclusive: line.tax_type !== 'inclusive' }];
  });
}

/** Gives each line's tax to the checks that hold it. Null if the lines' tax exceeds `amount` or has the other sign. */
function divideByOwners(amount: Minor, lines: Contribution[], weights: Weights): Minor[] | null {
  const owned = sumOf(lines, ({ tax }) => Math.round(tax));
  if (owned !== 0 && (Math.sign(owned) !== Math.sign(amount) || Math.abs(owned) > Math.abs(amount))) return null;
  return addShares(weights.length, [
    ...lines.map((line) => allocateSignedMinorUnits(Math.round(line.tax), line.weights)),
    allocateSignedMinorUnits(amount - owned, weights),
  ]);
}

function divideByContribution(amount: Minor, lines: Contribution[], weights: Weights): Minor[] {
  const contributed = addShares(
    weights.length,
    lines.map((line) => line.weights.map((weight) => (Math.abs(line.tax) * weight) / total(line.weights))),
  );
  return allocateSignedMinorUnits(amount, carriesWeight(contributed) ? contributed : weights);
}
