/** The products of the daily sales, and the profit on them. */
import { sql } from '../../../db/sql.ts';
import { groupBy } from '../../../rules/lists.ts';
import type { Major } from '../../../rules/money.ts';
import { published, taxSum } from '../../../rules/tax/decimals.ts';
import { COST_SUMS, type CostSums, deriveProfitabilityMetrics, type ProfitabilityMetrics } from '../profitability.ts';
import type { Bounds } from '../report-dates.ts';
import { EXPORTED_LINES } from '../settled-lines.ts';

const DAILY_SALES_ORDER_DISCOUNT_ITEM_ID = 'order_discounts';
export const DAILY_SALES_ORDER_DISCOUNT_ITEM_NAME = 'Order discounts';

/** Uses the name stored on the lines, so a renamed product counts as two. */
interface Product {
  product_id: string;
  product_name: string;
  product_sku: string | null;
}

interface Sales {
  quantity: number;
  gross_item_sales: Major;
  item_discounts: Major;
  /** With the tax where the price includes it. */
  net_item_sales: Major;
  tax_amount: Major;
}

export type ItemSums = Product & Sales & CostSums;

export interface DailySalesItemRow extends Product, Sales {
  ingredient_cost: Major | null;
  profit: Major | null;
  margin_percent: number | null;
  cost_status: ProfitabilityMetrics['cost_status'] | null;
}

export function readItemSums(bounds: Bounds): ItemSums[] {
  return sql<ItemSums>(`
    WITH ${EXPORTED_LINES}
    SELECT CAST(product_id AS TEXT) AS product_id, product_name, product_sku, TOTAL(quantity) AS quantity,
      TOTAL(gross_item_sales) AS gross_item_sales, TOTAL(item_discounts) AS item_discounts,
      TOTAL(net_item_sales) AS net_item_sales, TOTAL(tax_amount) AS tax_amount, ${COST_SUMS}
    FROM exported_lines GROUP BY product_id, product_name, product_sku`).all(bounds);
}

function sumField(sums: readonly ItemSums[], field: keyof (Sales & CostSums)) {
  return taxSum(sums.map((row) => row[field]));
}

function metricsOf(sums: readonly ItemSums[], fractionDigits: number): ProfitabilityMetrics {
  const total = (field: keyof CostSums) => sumField(sums, field).toNumber();
  const costs = {
    known_cost_quantity: total('known_cost_quantity'),
    unknown_cost_quantity: total('unknown_cost_quantity'),
    ex_tax_revenue: total('ex_tax_revenue'),
    known_cost_revenue: total('known_cost_revenue'),
    known_ingredient_cost: total('known_ingredient_cost'),
  };
  return deriveProfitabilityMetrics(costs, fractionDigits);
}

export function computeProfitabilityMetrics(sums: readonly ItemSums[], fractionDigits: number) {
  const metrics = metricsOf(sums, fractionDigits);
  return {
    known_cost_net_item_sales: metrics.known_cost_revenue,
    ingredient_cost_total: metrics.ingredient_cost,
    gross_profit_total: metrics.profit,
    gross_margin_percent: metrics.margin_percent,
    cost_coverage_status: metrics.cost_status,
  };
}

/** One row a product, best seller first. A last row of the order discounts makes the columns agree with the summary. */
export function finalizeItemRows(sums: readonly ItemSums[], orderDiscounts: Major, fractionDigits: number) {
  const products = groupBy(sums, (row) => JSON.stringify([row.product_id, row.product_name, row.product_sku]));
  const rows = [...products.values()].flatMap((days) => itemRow(days, fractionDigits)).sort(bySalesThenName);
  return orderDiscounts === 0 ? rows : [...rows, orderDiscountRow(orderDiscounts)];
}

function itemRow(days: readonly ItemSums[], fractionDigits: number): DailySalesItemRow[] {
  const { ingredient_cost, profit, margin_percent, cost_status } = metricsOf(days, fractionDigits);
  const total = (field: keyof Sales) => published(sumField(days, field));
  return days.slice(0, 1).map(({ product_id, product_name, product_sku }) => ({
    product_id,
    product_name,
    product_sku,
    quantity: total('quantity'),
    gross_item_sales: total('gross_item_sales'),
    item_discounts: total('item_discounts'),
    net_item_sales: total('net_item_sales'),
    tax_amount: total('tax_amount'),
    ingredient_cost,
    profit,
    margin_percent,
    cost_status,
  }));
}

function bySalesThenName(a: DailySalesItemRow, b: DailySalesItemRow): number {
  return (
    b.net_item_sales - a.net_item_sales ||
    a.product_name.localeCompare(b.product_name) ||
    Number(b.product_sku === null) - Number(a.product_sku === null) ||
    (a.product_sku ?? '').localeCompare(b.product_sku ?? '')
  );
}

function orderDiscountRow(total: Major): DailySalesItemRow {
  return {
    product_id: DAILY_SALES_ORDER_DISCOUNT_ITEM_ID,
    product_name: DAILY_SALES_ORDER_DISCOUNT_ITEM_NAME,
    product_sku: null,
    quantity: 0,
    gross_item_sales: 0,
    item_discounts: total,
    net_item_sales: -total,
    tax_amount: 0,
    ingredient_cost: null,
    profit: null,
    margin_percent: null,
    cost_status: null,
  };
}

export function isDailySalesOrderDiscountRow({ product_id, product_sku }: Product): boolean {
  return product_id === DAILY_SALES_ORDER_DISCOUNT_ITEM_ID && product_sku === null;
}
