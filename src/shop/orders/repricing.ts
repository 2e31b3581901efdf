/** The one sequence with which every change to a live order ends: lines, discount, charges, taxes, order row. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Major } from '../../rules/money.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';
import { type EngineChargeUpdate, resolveEngineCharges } from './charges.ts';
import { findOrderCustomer } from './records.ts';
import { calculateOrderTotals, recomputeOrderTotals } from './totals.ts';

type DiscountedOrder = Pick<OrderRow, 'subtotal' | 'discount_type' | 'discount_value' | 'discount_amount'>;

interface RepricingOptions {
  /** Other columns that change in the same write. The pricing sees them. */
  changes?: Partial<OrderRow>;
  /** Calculates the order discount for the new subtotal. Without it, the stored discount is applied again. */
  discount?: (subtotal: Major, decimals: number) => Major;
  /** Changes the result of the charges engine before it is used. */
  adjustCharges?: (update: EngineChargeUpdate) => EngineChargeUpdate;
}

/** Takes the order as it was read before its lines changed, and gives it as now stored. Bills are left to the caller. */
export function repriceOrder(stored: OrderRow, { changes, discount, adjustCharges }: RepricingOptions = {}): OrderRow {
  const order = { ...stored, ...changes };
  const tenantInfo = getTenantTaxContext();
  const decimals = getCurrencyFractionDigits(tenantInfo.currency);
  const totals = calculateOrderTotals(order.id);
  const { subtotal } = totals;
  const discountAmount = discount?.(subtotal, decimals) ?? resolveOrderLevelDiscountAmount(order, subtotal, decimals);
  const resolved = resolveEngineCharges(order, subtotal, discountAmount);
  const charges = resolved && adjustCharges ? adjustCharges(resolved) : resolved;

  const { taxRollup, total } = recomputeOrderTotals({
    tenantInfo,
    chargeContext: order,
    customer: findOrderCustomer(order),
    totals,
    discountAmount,
    appliedCharges: charges?.appliedCharges,
    chargeColumnOverrides: charges?.chargeColumnOverrides,
  });
  const columns = {
    ...changes,
    subtotal,
    tax_amount: taxRollup.taxAmount,
    tax_breakdown: JSON.stringify(taxRollup.breakdowns),
    tax_snapshot: taxRollup.snapshotJson,
    discount_amount: discountAmount,
    total,
    service_charge: (charges?.columns ?? order).service_charge ?? 0,
    packaging_charge: (charges?.columns ?? order).packaging_charge ?? 0,
    charges_breakdown: charges?.chargesJson ?? order.charges_breakdown,
    round_off: 0,
    updated_at: now(),
  };
  updateRow<OrderRow>('orders', order.id, columns);
  return { ...order, ...columns };
}

/**
 * A percentage follows the subtotal, and a flat amount that was cut down returns in full when the subtotal grows again.
 * An old row that holds an amount but no value has the amount scaled or capped.
 */
function resolveOrderLevelDiscountAmount(order: DiscountedOrder, subtotal: Major, decimals: number): Major {
  if (subtotal <= 0) return 0;
  const amount = order.discount_amount ?? 0;
  const value = order.discount_value ?? 0;
  const capped = (discount: Major) => (discount > 0 ? Math.min(subtotal, roundToPlaces(discount, decimals)) : 0);

  if (order.discount_type !== 'percentage')
    return capped(order.discount_type === 'amount' && value > 0 ? value : amount);
  if (value > 0) return capped((subtotal * value) / 100);
  return order.subtotal > 0 ? capped(amount * (subtotal / order.subtotal)) : 0;
}
