import { PAID_IN_WINDOW } from '../drawer/settled-bills.ts';

/** Of the order line `i`: what it sold for before tax, and whether its cost was known at the sale. */
export const LINE_REVENUE = "(i.subtotal - IIF(i.tax_type = 'inclusive', COALESCE(i.tax_amount, 0), 0))";
export const COST_KNOWN = '(i.ingredient_cost_known IS 1 AND i.ingredient_cost IS NOT NULL)';

/**
 * Defines `settled_lines` in a WITH clause: the order lines sold on the bills paid in [`@start`, `@end`). A refunded line
 * was sold and counts. A guest check holds only its share of the lines that it carries, and `quantity`, `revenue` (before
 * tax) and `cost` (null unless known) are scaled by that share. Amounts are in major units.
 */
export const SETTLED_LINES = settledLinesOf(PAID_IN_WINDOW);

/** `SETTLED_LINES` for the bills `b` that meet another condition, which comes from code only. */
export function settledLinesOf(billCondition: string): string {
  return `settled_lines AS (
  SELECT bill_id, order_item_id, product_id, product_name, share, quantity, cost_known,
    line_revenue * share AS revenue, IIF(cost_known, ingredient_cost * share, NULL) AS cost
  FROM (
    SELECT b.id AS bill_id, i.id AS order_item_id, i.product_id, i.product_name, i.ingredient_cost,
      IIF(carried.bill_id IS NULL, 1, COALESCE(CAST(carried.quantity AS REAL) / i.quantity, 0)) AS share,
      COALESCE(carried.quantity, i.quantity) AS quantity,
      ${LINE_REVENUE} AS line_revenue,
      ${COST_KNOWN} AS cost_known
    FROM bills AS b
    CROSS JOIN order_items AS i ON i.order_id = b.order_id
    LEFT JOIN bill_items AS carried ON b.split_group_id <> '' AND carried.bill_id = b.id AND carried.order_item_id = i.id
    WHERE (${billCondition})
      AND COALESCE(i.status, '') NOT IN ('cancelled', 'voided', 'void_adjustment')
      AND (COALESCE(b.split_group_id, '') = '' OR carried.bill_id IS NOT NULL)))`;
}

const carriedPart = (amount: string) =>
  `COALESCE(IIF(s.share = 1, ${amount}, 1.0 * ${amount} * s.quantity / i.quantity), 0)`;

/**
 * Defines `exported_lines` as well: the settled lines of orders that still exist, with the amounts that the sales exports
 * show. They are not rounded, so a share is multiplied before it is divided.
 */
export const EXPORTED_LINES = `${SETTLED_LINES},
  exported_lines AS (
    SELECT s.*, i.product_sku, o.order_number, o.type AS order_type, o.customer_id AS order_customer_id,
      ${carriedPart('(i.subtotal + COALESCE(i.discount_amount, 0))')} AS gross_item_sales,
      ${carriedPart('i.discount_amount')} AS item_discounts,
      ${carriedPart('i.subtotal')} AS net_item_sales,
      ${carriedPart('i.tax_amount')} AS tax_amount
    FROM settled_lines AS s CROSS JOIN order_items AS i ON i.id = s.order_item_id CROSS JOIN orders AS o ON o.id = i.order_id)`;
