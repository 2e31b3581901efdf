/** Sums an order's active lines, and works out its taxes and exact total. Cash rounding belongs to the bill. */
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import {
  type AppliedCharge,
  type StandardChargeColumnId,
  toStandardChargeColumns,
} from '../../rules/charges/breakdown.ts';
import { ChargeValidationError } from '../../rules/charges/charge-amounts.ts';
import { parseJson } from '../../rules/fields.ts';
import { type Major, toMinor } from '../../rules/money.ts';
import { isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { PlainDecimal, plainSum, roundPlaces } from '../../rules/tax/decimals.ts';
import type { ChargeTaxContext, TaxCustomer, TenantTaxContext } from '../../rules/tax/document.ts';
import { allocateDocumentTaxRounding, type RoundedItemTax } from '../../rules/tax/document-rounding.ts';
import { type ChargeTaxes, type LineBreakdown, taxLineId } from '../../rules/tax/records.ts';
import { type RollupLine, rollupOrderTaxes, type TaxRollup } from '../../rules/tax/rollup.ts';
import { computeDiscountTaxRatio } from '../../rules/tax/scaling.ts';
import { calculateConfiguredChargeTaxes } from '../tax/document-taxes.ts';
import { listOrderItems } from './records.ts';

/**
 * `subtotal` is the sum before the order discount, and covers exactly the lines in `activeItems`.
 */
export interface OrderTotals {
  subtotal: Major;
  /** In the order of insertion. */
  activeItems: OrderItemRow[];
}

interface Recomputation {
  tenantInfo: TenantTaxContext;
  /** The order row, or a copy with some charge columns replaced. */
  chargeContext: ChargeTaxContext & Pick<OrderRow, StandardChargeColumnId | 'delivery_charge'>;
  customer: TaxCustomer | null;
  /** Read in the same transaction. */
  totals: OrderTotals;
  discountAmount: Major;
  /**
   * Null or absent means that no charge applies, so the charge columns of `chargeContext` count.
   */
  appliedCharges?: readonly AppliedCharge[] | null;
  chargeColumnOverrides?: Partial<Record<StandardChargeColumnId, Major>>;
}

/**
 * Lines in a terminal status are left out of both the sum and the list. A line whose subtotal is
 * null counts as 0 but stays in the list.
 */
export function calculateOrderTotals(orderId: number): OrderTotals {
  const activeItems = listOrderItems(orderId).filter(({ status }) => !isTerminalItemStatus(status));
  return { subtotal: plainSum(activeItems.map(({ subtotal }) => subtotal ?? 0)).toNumber(), activeItems };
}

/**
 * The discount lowers the lines and their taxes, never the charges or theirs. Lines whose share of the document's tax
 * rounding has moved are rewritten; writing the order and its bills is left to the caller.
 */
export function recomputeOrderTotals(input: Recomputation): { taxRollup: TaxRollup; total: Major } {
  const { tenantInfo, totals } = input;
  const { currency, taxes_enabled: taxesEnabled } = tenantInfo;
  const decimals = getCurrencyFractionDigits(currency);
  // `other_charges` is split off because `charges` is spread over the order's charge columns
  // below. It joins the rest again only in the total.
  const { other_charges, ...charges } = effectiveCharges(input, decimals);
  // The discount is held between 0 and the subtotal: with a subtotal of 40, a discount of 55
  // becomes 40 and one of -5 becomes 0.
  const discount = Math.max(0, Math.min(input.discountAmount, totals.subtotal));
  const discounted = PlainDecimal.max(0, new PlainDecimal(totals.subtotal).minus(discount));

  const taxed = {
    lines: totals.activeItems,
    chargeTaxes: calculateConfiguredChargeTaxes(tenantInfo, { ...input.chargeContext, ...charges }, input.customer),
  };
  // With taxes enabled this step may write to `order_items`. With taxes disabled the lines go on
  // as they were read, and none is rewritten.
  const { lines, chargeTaxes } = taxesEnabled ? roundAsOneDocument(taxed.lines, taxed.chargeTaxes, currency) : taxed;
  // The ratio carries the discount over to the taxes of the lines. A discount above 0 implies a
  // subtotal above 0, because it was capped at the subtotal, so the ratio is never asked for an
  // empty order.
  const { taxRollup } = rollupOrderTaxes({
    items: lines.map(rollupLine),
    chargeTaxes,
    currency,
    decimals,
    minorFactor: getCurrencyMinorUnitFactor(currency),
    itemTaxRatio: discount > 0 ? computeDiscountTaxRatio(discounted, totals.subtotal) : 1,
    taxesEnabled,
  });

  // Only exclusive tax is added, since inclusive tax is already within the line subtotals. A
  // subtotal of 100 with a discount of 10, exclusive tax of 4.50 and a service charge of 5 gives
  // 99.50. Rounding comes once, after the sum.
  const exact = plainSum([discounted, taxRollup.exclusiveTaxAmount, ...Object.values(charges), other_charges]);
  const total = roundPlaces(exact, decimals).toNumber();
  // Lines may already have been rewritten when this throws, so the caller's transaction has to
  // roll back to undo them.
  assertTotalWithinPrecision(total, currency);
  return { taxRollup, total };
}

/**
 * The total is tested in minor units, where whole numbers are exact only up to 2^53 - 1. With a
 * factor of 100 that is roughly 90 trillion. NaN and infinity fail the test too.
 */
export function assertTotalWithinPrecision(total: Major, currency: string): void {
  if (!Number.isSafeInteger(toMinor(total, getCurrencyMinorUnitFactor(currency)))) {
    throw new ChargeValidationError('Order total exceeds the supported currency precision');
  }
}

/** An amount typed in when the order was placed keeps counting for as long as no applied charge has its id. */
function effectiveCharges({ chargeContext, appliedCharges, chargeColumnOverrides }: Recomputation, decimals: number) {
  const engine = toStandardChargeColumns(appliedCharges ?? [], decimals);
  // An override comes first, then the engine's amount if a charge with this id applies, then the
  // order's own column. An override of 0 counts, as only null and undefined fall through.
  const amountOf = (column: StandardChargeColumnId): Major =>
    chargeColumnOverrides?.[column] ??
    (appliedCharges?.some(({ id }) => id === column) ? engine[column] : (chargeContext[column] ?? 0));
  // The delivery charge is taken from the order alone; neither the engine's columns nor an
  // override replaces it.
  return {
    delivery_charge: chargeContext.delivery_charge ?? 0,
    packaging_charge: amountOf('packaging_charge'),
    service_charge: amountOf('service_charge'),
    other_charges: engine.other_charges,
  };
}

/**
 * `index` must be the line's position in the full list of active lines, so that the id made here
 * equals the one made in `roundAsOneDocument`. Filtering or sorting the lines between the two
 * steps would break that.
 */
function rollupLine(line: OrderItemRow, index: number): RollupLine {
  // A stored value that does not decode to a list counts as no breakdown.
  const stored = parseJson(line.tax_breakdown);
  const breakdown: LineBreakdown | null = Array.isArray(stored) ? stored : null;
  return {
    taxAmount: line.tax_amount,
    taxType: line.tax_type,
    breakdown,
    snapshot: line.tax_snapshot,
    lineIdOverride: taxLineId(index, line.id),
  };
}

function roundAsOneDocument(lines: readonly OrderItemRow[], charges: ChargeTaxes, currency: string) {
  const items = lines.map((line, index) => ({
    snapshot: line.tax_snapshot,
    lineIdOverride: taxLineId(index, line.id),
  }));
  const { itemOutputs, chargeTaxes } = allocateDocumentTaxRounding({ items, chargeTaxes: charges, currency });
  const decimals = getCurrencyFractionDigits(currency);
  // Results are matched to lines by position. A line without a handled result keeps its stored
  // tax.
  const rounded = lines.map((line, index) => {
    const tax = itemOutputs[index];
    return tax?.handled ? storeRoundedTax(line, tax, decimals) : line;
  });
  return { lines: rounded, chargeTaxes };
}

/** An unchanged line is not written, so it keeps its `updated_at`. */
function storeRoundedTax(line: OrderItemRow, tax: RoundedItemTax, decimals: number): OrderItemRow {
  // Inclusive tax is already part of the subtotal: with a subtotal of 50 and tax of 5, the line
  // total is 50 if inclusive and 55 otherwise.
  const total = plainSum([line.subtotal, line.tax_type === 'inclusive' ? 0 : tax.taxAmount]);
  const columns = {
    tax_amount: tax.taxAmount,
    tax_breakdown: JSON.stringify(tax.breakdown),
    tax_snapshot: tax.snapshotJson,
    total: roundPlaces(total, decimals).toNumber(),
  };
  const compared = ['tax_amount', 'tax_breakdown', 'tax_snapshot', 'total'] as const;
  // The breakdown and snapshot are compared as text, so a mere change in the order of their keys
  // counts as a change and causes a write.
  if (compared.every((column) => columns[column] === line[column])) return line;
  updateRow<OrderItemRow>('order_items', line.id, { ...columns, updated_at: now() });
  // The rollup works on this copy, so it sees the new tax without reading the line again. The copy
  // still holds the earlier `updated_at`.
  return { ...line, ...columns };
}
