/**
 * The taxes of a paid bill, from nothing but what was stored with it. The stored forms overlap, so the most exact one
 * present is taken and the others supply only what it lacks. The entries always add up to the bill's stored tax.
 */
import type { Decimal } from 'decimal.js';
import { isExcludedFromBillReceipt, isTerminalItemStatus } from '../orders/item-statuses.ts';
import { TaxDecimal, taxSum } from '../tax/decimals.ts';
import type { StoredRecord } from '../tax/records.ts';
import { computeDiscountTaxRatio } from '../tax/scaling.ts';
import {
  extractDocumentLegacyResidualEntries,
  extractItemLegacyEntries,
  shouldExtractDocumentResiduals,
  type TaxedItem,
} from './breakdowns.ts';
import {
  decimalOrNull,
  type Entries,
  reconcileBillTaxEntries,
  type Scale,
  scaleBy,
  scaleHistoricalTaxEntries,
  totalOf,
  unknownEntry,
  ZERO,
} from './entries.ts';
import {
  extractSnapshotEntries,
  hasSnapshotLinesFormat,
  hasSplitAllocatedSnapshot,
  isChargeSnapshot,
  snapshotsIn,
} from './snapshots.ts';

interface Discounted {
  readonly subtotal?: unknown;
  readonly discount_amount?: unknown;
}

type TaxedBill = Discounted & Pick<TaxedItem, 'tax_amount' | 'tax_snapshot' | 'tax_breakdown'>;

/** With its lines as the bill carries them, their taxes already scaled by the order's discount. */
type TaxedOrder = Discounted & { readonly items?: readonly TaxedItem[] };

interface ActiveItem {
  readonly snapshots: readonly StoredRecord[];
  /** Both are empty for a line that has a snapshot. */
  readonly legacy: Entries;
  readonly fallback: Entries;
}

/** What a bill stores, read once. */
interface StoredBill {
  readonly target: Decimal;
  readonly tolerance: Decimal;
  readonly snapshots: readonly StoredRecord[];
  readonly breakdown: unknown;
  readonly items: readonly ActiveItem[];
  /** Whether any line has a snapshot, be it refunded or cancelled. */
  readonly isItemised: boolean;
  /** Scales by the bill's discount. */
  readonly discounted: Scale;
  /** Scales by the bill's discount, unless the lines are already discounted. */
  readonly unprojected: Scale;
}

export function resolveBillHistoricalTaxEntries(
  bill: TaxedBill,
  order: TaxedOrder | undefined,
  fractionDigits: number,
  tolerance: Decimal,
): Entries {
  const stored = readBill(bill, order, fractionDigits, tolerance);
  const entries = hasSplitAllocatedSnapshot(stored.snapshots)
    ? fromSplit(stored)
    : (fromItems(stored) ?? fromDocument(stored));
  return reconcileBillTaxEntries(entries, stored.target, tolerance);
}

function getTaxDiscountRatioDecimal(storedSubtotal: unknown, discount: unknown): Decimal {
  const subtotal = decimalOrNull(storedSubtotal) ?? ZERO;
  return computeDiscountTaxRatio(subtotal.minus(decimalOrNull(discount) ?? 0), subtotal);
}

function readBill(bill: TaxedBill, order: TaxedOrder = {}, fractionDigits: number, tolerance: Decimal): StoredBill {
  const billRatio = getTaxDiscountRatioDecimal(
    bill.subtotal ?? order.subtotal,
    bill.discount_amount ?? order.discount_amount,
  );
  const isProjected = !getTaxDiscountRatioDecimal(order.subtotal, order.discount_amount).eq(1);
  const unprojectedRatio = isProjected ? new TaxDecimal(1) : billRatio;
  const discounted = scaleBy(billRatio, fractionDigits);
  const unprojected = scaleBy(unprojectedRatio, fractionDigits);

  const onReceipt = (order.items ?? []).filter(({ status }) => !isExcludedFromBillReceipt(status));
  const live = onReceipt.filter(({ status }) => !isTerminalItemStatus(status));
  const billTax = decimalOrNull(bill.tax_amount);
  const itemTax = taxSum(live.map((item) => decimalOrNull(item.tax_amount) ?? 0));
  const includesRefunded = billTax && !billTax.isZero() && itemTax.times(unprojectedRatio).lt(billTax.minus(tolerance));
  return {
    target: billTax ?? itemTax,
    tolerance,
    snapshots: snapshotsIn(bill.tax_snapshot),
    breakdown: bill.tax_breakdown,
    items: (includesRefunded ? onReceipt : live).map((item) => readItem(item, discounted, unprojected)),
    isItemised: (order.items ?? []).some((item) => snapshotsIn(item.tax_snapshot).length > 0),
    discounted,
    unprojected,
  };
}

function readItem(item: TaxedItem, discounted: Scale, unprojected: Scale): ActiveItem {
  const snapshots = snapshotsIn(item.tax_snapshot);
  if (snapshots.length > 0) return { snapshots, legacy: [], fallback: [] };
  const legacy = extractItemLegacyEntries(item, discounted, unprojected);
  const tax = decimalOrNull(item.tax_amount) ?? ZERO;
  return { snapshots, legacy, fallback: legacy.length > 0 || tax.isZero() ? legacy : [unknownEntry(unprojected(tax))] };
}

const hasSnapshot = (item: ActiveItem) => item.snapshots.length > 0;
const fallbacksOf = ({ items }: StoredBill) => items.flatMap((item) => item.fallback);

function residuals({ target, tolerance, breakdown }: StoredBill, covered: Entries): Entries {
  return shouldExtractDocumentResiduals(covered, target, tolerance)
    ? extractDocumentLegacyResidualEntries(breakdown, covered, tolerance)
    : [];
}

function fromSplit(bill: StoredBill): Entries {
  const shares = bill.snapshots.flatMap((snapshot) =>
    extractSnapshotEntries([snapshot], !bill.isItemised && !isChargeSnapshot(snapshot)),
  );
  const covered = [...shares, ...fallbacksOf(bill)];
  return [...covered, ...residuals(bill, covered)];
}

/** Null when there are no lines, or none of them is detailed anywhere. */
function fromItems(bill: StoredBill): Entries | null {
  const billsOwn = bill.snapshots.filter((snapshot) => !isChargeSnapshot(snapshot));
  const isDetailed = (item: ActiveItem) => billsOwn.length > 0 || hasSnapshot(item) || item.legacy.length > 0;
  if (!bill.items.some(isDetailed)) return null;

  const items =
    billsOwn.length > 0
      ? [...extractSnapshotEntries(billsOwn), ...fallbacksOf(bill)]
      : bill.items.flatMap((item) => entriesOfItem(item, bill));
  const charges = extractSnapshotEntries(bill.snapshots.filter(isChargeSnapshot));
  const others = [...charges, ...residuals(bill, [...items, ...charges])];

  // A rounding remainder belongs to the items, which were scaled, and not to a charge.
  const itemTarget = bill.target.minus(totalOf(others));
  const sum = totalOf(items);
  const isNear = !sum.isZero() && itemTarget.minus(sum).abs().lte(bill.tolerance);
  return [...(isNear ? reconcileBillTaxEntries(items, itemTarget, bill.tolerance) : items), ...others];
}

function entriesOfItem(item: ActiveItem, { discounted, unprojected }: StoredBill): Entries {
  if (!hasSnapshot(item)) return item.fallback;
  const scale = hasSnapshotLinesFormat(item.snapshots) ? unprojected : discounted;
  return scaleHistoricalTaxEntries(extractSnapshotEntries(item.snapshots), scale);
}

function fromDocument(bill: StoredBill): Entries {
  if (bill.snapshots.length === 0) return extractDocumentLegacyResidualEntries(bill.breakdown, [], bill.tolerance);
  const covered = extractSnapshotEntries(bill.snapshots);
  return [...covered, ...residuals(bill, covered)];
}
