import { sql } from '../../db/sql.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Minor, toMinor } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { COST_SUMS, type CostSums } from './profitability.ts';
import { SETTLED_LINES } from './settled-lines.ts';

type ProductSums = CostSums & { product_id: string; name: string; total_quantity: number };

/** What each product sold and earned on the bills paid in a window, most profitable first. */
export function productBreakdown(start: string, end: string) {
  const factor = getTenantMinorUnitFactor();
  const lines = sql<ProductSums>(`
    WITH ${SETTLED_LINES}
    SELECT CAST(product_id AS TEXT) AS product_id, MAX(product_name) AS name, ${COST_SUMS}
    FROM settled_lines WHERE share > 0 GROUP BY product_id HAVING total_quantity > 0`)
    .all({ start, end })
    .map((sums) => productLine(sums, factor))
    .sort((a, b) => b.revenue_cents - a.revenue_cents || a.name.localeCompare(b.name));

  const total = sumOf(lines, (line) => Math.max(line.revenue_cents, 0));
  let rankedAbove = 0;
  const classed = lines.map((line) => {
    const sales_class = salesClass(rankedAbove, total);
    rankedAbove += Math.max(line.revenue_cents, 0);
    return { ...line, sales_class };
  });
  const profitOf = (line: { profit_cents: Minor | null }) => line.profit_cents ?? Number.MIN_SAFE_INTEGER;
  return classed.sort((a, b) => profitOf(b) - profitOf(a));
}

function productLine(sums: ProductSums, factor: number) {
  const cost = sums.known_cost_quantity > 0 ? toMinor(sums.known_ingredient_cost, factor) : null;
  const costedRevenue = toMinor(sums.known_cost_revenue, factor);
  return {
    product_id: sums.product_id,
    name: sums.name,
    quantity: Math.round(sums.total_quantity * 100) / 100,
    revenue_cents: toMinor(sums.ex_tax_revenue, factor),
    cost_cents: cost,
    profit_cents: cost === null ? null : costedRevenue - cost,
    cost_percent: cost === null || costedRevenue <= 0 ? null : Math.round((cost * 1000) / costedRevenue) / 10,
    unknown_cost_quantity: Math.round(sums.unknown_cost_quantity * 100) / 100,
  };
}

/** The class depends on the revenue of the products ranked above this one, so the top seller is always a hit. */
function salesClass(rankedAbove: Minor, total: Minor): 'hit' | 'steady' | 'slow' {
  if (total <= 0 || rankedAbove * 100 < total * 80) return 'hit';
  return rankedAbove * 100 < total * 95 ? 'steady' : 'slow';
}
