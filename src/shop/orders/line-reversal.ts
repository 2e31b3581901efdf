import type { OrderItemRow } from '../../db/rows/sales.ts';
import { insertRow, updateRow } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { invertTaxBreakdown, invertTaxSnapshot } from '../../rules/tax/inversion.ts';

const LABELS = { voided: 'Void', refunded: 'Refund' } as const;

/**
 * Ends a line and adds a negative copy of it, whose id is returned. Both rows stay stored. The copy records no stock,
 * and neither row counts in the order's totals.
 */
export function reverseLine(
  line: OrderItemRow,
  status: keyof typeof LABELS,
  at: string,
  mirrorCost: Partial<OrderItemRow> = {},
): number {
  const negated = (amount: Major | null) => 0 - (amount ?? 0);
  const mirrorId = insertRow<OrderItemRow>('order_items', {
    order_id: line.order_id,
    product_id: line.product_id,
    product_name: `${LABELS[status]}: ${line.product_name}`,
    product_sku: line.product_sku,
    quantity: line.quantity,
    tax_type: line.tax_type,
    variant_selection: line.variant_selection,
    modifier_selection: line.modifier_selection,
    unit_price: negated(line.unit_price),
    subtotal: negated(line.subtotal),
    total: negated(line.total),
    tax_amount: negated(line.tax_amount),
    discount_amount: negated(line.discount_amount),
    tax_breakdown: invertTaxBreakdown(line.tax_breakdown),
    tax_snapshot: invertTaxSnapshot(line.tax_snapshot),
    ...mirrorCost,
    status: 'void_adjustment',
    created_at: at,
    updated_at: at,
  });
  updateRow<OrderItemRow>('order_items', line.id, { status, voided_at: at, updated_at: at });
  return mirrorId;
}
