/** Shares out every money field of a bill between guest checks, so that the checks add up to it to the minor unit. */
import { parseAppliedCharges, STANDARD_CHARGE_COLUMN_IDS, serializeAppliedCharges } from '../charges/breakdown.ts';
import { isOneOf } from '../fields.ts';
import { type Major, type Minor, toMajor, toMinor } from '../money.ts';
import { isLiveLine } from '../orders/item-statuses.ts';
import { allocateTaxBreakdown, getTaxBreakdownWeights } from './breakdowns.ts';
import { allocateLegacyTaxContribution } from './legacy-tax.ts';
import {
  addShares,
  allocateMinorUnits,
  allocateSignedMinorUnits,
  carriesWeight,
  total,
  type Weights,
} from './minor-units.ts';
import { allocateTaxSnapshotsWithTax, type TaxShares } from './snapshots.ts';
import {
  type DividedLine,
  getTaxDiscountRatio,
  type Holdings,
  hasSnapshotLines,
  snapshotOwnerLines,
} from './stored-tax.ts';

/** The columns that a bill takes from its order and hands on to its checks. */
export interface BillAmounts {
  subtotal: Major;
  tax_amount: Major;
  discount_amount: Major;
  delivery_charge: Major;
  packaging_charge: Major;
  service_charge: Major;
  round_off: Major;
  total: Major;
  charges_breakdown: string | null;
  tax_snapshot: string | null;
  tax_breakdown: string | null;
}

export interface Division {
  readonly checkCount: number;
  /** The lines being divided: the order's, or one check's share of them when that check is divided again. */
  readonly lines: readonly DividedLine[];
  /** All lines of the order by ascending id, to which the bill's tax records are matched by position. */
  readonly orderLines: readonly DividedLine[];
  readonly holdings: Holdings;
  readonly factor: number;
}

export function allocateBill(source: BillAmounts, division: Division): BillAmounts[] {
  const { orderLines, holdings, factor } = division;
  const weights = checkWeights(division);
  const divide = (amount: Major) => allocateMinorUnits(toMinor(amount, factor), weights);
  const subtotals = divide(source.subtotal);
  const discounts = divide(source.discount_amount);
  const deliveries = divide(source.delivery_charge);
  const packagings = divide(source.packaging_charge);
  const services = divide(source.service_charge);
  const roundOffs = allocateSignedMinorUnits(toMinor(source.round_off, factor), weights);
  const charges = parseAppliedCharges(source.charges_breakdown).map((charge) => ({
    charge,
    shares: divide(charge.amount),
  }));
  const { snapshots, tax, exclusive } = resolveSplitTaxAllocations(source, division, weights);
  const componentWeights = getTaxBreakdownWeights(source.tax_breakdown, orderLines, holdings);
  const breakdowns = allocateTaxBreakdown(source.tax_breakdown, tax, weights, componentWeights, factor);

  const otherCharges = charges
    .filter(({ charge }) => !isOneOf(STANDARD_CHARGE_COLUMN_IDS, charge.id))
    .map(({ shares }) => shares);
  // A discount is stored as entered, but never takes off more than the subtotal.
  const deductions = divide(Math.min(source.discount_amount, source.subtotal)).map((share) => 0 - share);
  const parts = [subtotals, deductions, exclusive, deliveries, packagings, services, ...otherCharges, roundOffs];
  const totals = composeSplitTotals(
    toMinor(source.total, factor),
    parts,
    carriesWeight(exclusive) ? exclusive : weights,
  );

  return weights.map((_, check) => {
    const major = (shares: Minor[]) => toMajor(shares[check] ?? 0, factor);
    const ownCharges = charges.map(({ charge, shares }) => ({ ...charge, amount: major(shares) }));
    return {
      subtotal: major(subtotals),
      tax_amount: major(tax),
      discount_amount: major(discounts),
      delivery_charge: major(deliveries),
      packaging_charge: major(packagings),
      service_charge: major(services),
      round_off: major(roundOffs),
      charges_breakdown: ownCharges.length > 0 ? serializeAppliedCharges(ownCharges) : null,
      tax_snapshot: snapshots[check] ?? null,
      tax_breakdown: breakdowns[check] ?? null,
      total: major(totals),
    };
  });
}

/**
 * A discounted order rounds its added tax as one sum, but rounds its tax records one by one, with the included tax. So
 * the parts may differ from the bill's total by a few minor units. That difference is divided by `taxWeights`.
 */
function composeSplitTotals(billTotal: Minor, parts: readonly Minor[][], taxWeights: Weights): Minor[] {
  const composed = addShares(taxWeights.length, parts);
  return addShares(taxWeights.length, [composed, allocateSignedMinorUnits(billTotal - total(composed), taxWeights)]);
}

/** A check's weight is the subtotal of its units. Tax is left out, because lines are taxed differently. */
function checkWeights({ checkCount, lines, holdings }: Division): Weights {
  const worth = lines
    .filter((line) => isLiveLine(line) && line.quantity > 0)
    .map((line) => holdings(line.id).map((units) => ((line.subtotal || 0) * units) / line.quantity));
  return addShares(checkCount, worth);
}

function resolveSplitTaxAllocations(source: BillAmounts, division: Division, weights: Weights) {
  const { factor } = division;
  const recordWeights = snapshotOwnerLines(source.tax_snapshot, division.orderLines)
    .map(({ id }) => division.holdings(id))
    .map((held) => (carriesWeight(held) ? held : weights));
  const itemised = allocateTaxSnapshotsWithTax(source.tax_snapshot, weights, recordWeights, factor);
  const residual = toMinor(source.tax_amount, factor) - total(itemised.tax);
  if (residual === 0 && hasSnapshotLines(source.tax_snapshot)) return itemised;

  const discountRatio = getTaxDiscountRatio(source).toNumber();
  const legacy = allocateLegacyTaxContribution(residual, {
    ...division,
    weights,
    discountRatio,
    breakdown: source.tax_breakdown,
  });
  const both = (part: keyof TaxShares) => addShares(weights.length, [itemised[part], legacy[part]]);
  return { snapshots: itemised.snapshots, tax: both('tax'), exclusive: both('exclusive') };
}
