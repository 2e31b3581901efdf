import { one, sql } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { costDecimal, roundCurrencyCost } from '../../rules/stock/costs.ts';
import { LIVE_LINES } from './live-lines.ts';
import type { Bounds } from './report-dates.ts';
import { SETTLED_LINES } from './settled-lines.ts';

export interface CostSums {
  known_cost_quantity: number;
  unknown_cost_quantity: number;
  ex_tax_revenue: Major;
  known_cost_revenue: Major;
  known_ingredient_cost: Major;
}

/** The columns of `CostSums`, and `total_quantity`, over a group of `settled_lines` or `live_lines`. */
export const COST_SUMS = `TOTAL(quantity) AS total_quantity, TOTAL(revenue) AS ex_tax_revenue,
  TOTAL(quantity * cost_known) AS known_cost_quantity, TOTAL(quantity * (1 - cost_known)) AS unknown_cost_quantity,
  TOTAL(revenue * cost_known) AS known_cost_revenue, TOTAL(cost) AS known_ingredient_cost`;

/** Profit is reported only for sales whose cost is known, so that an unknown cost never looks like profit. */
export interface ProfitabilityMetrics {
  net_revenue: Major;
  known_cost_revenue: Major;
  known_cost_quantity: number;
  unknown_cost_quantity: number;
  cost_status: 'known' | 'partial' | 'unknown';
  ingredient_cost: Major | null;
  profit: Major | null;
  margin_percent: number | null;
}

/** Over the lines of the bills paid in the window. */
export function computeSettledProfitabilitySummary(bounds: Bounds, fractionDigits: number) {
  return summarize(`WITH ${SETTLED_LINES} SELECT ${COST_SUMS} FROM settled_lines`, bounds, fractionDigits);
}

/** Over the lines that the orders placed in the window hold now, paid or not. */
export function computePeriodProfitabilitySummary(bounds: Bounds, fractionDigits: number) {
  return summarize(`WITH ${LIVE_LINES} SELECT ${COST_SUMS} FROM live_lines`, bounds, fractionDigits);
}

function summarize(query: string, bounds: Bounds, fractionDigits: number) {
  const sums = one(sql<CostSums & { total_quantity: number }>(query).get(bounds));
  return { total_quantity: sums.total_quantity, ...deriveProfitabilityMetrics(sums, fractionDigits) };
}

export function deriveProfitabilityMetrics(sums: CostSums, fractionDigits: number): ProfitabilityMetrics {
  const { known_cost_quantity, unknown_cost_quantity } = sums;
  const withoutCost: ProfitabilityMetrics = {
    net_revenue: roundCurrencyCost(sums.ex_tax_revenue, fractionDigits),
    known_cost_revenue: 0,
    known_cost_quantity: 0,
    unknown_cost_quantity,
    cost_status: 'unknown',
    ingredient_cost: null,
    profit: null,
    margin_percent: null,
  };
  if (known_cost_quantity <= 0) return withoutCost;

  const revenue = roundCurrencyCost(sums.known_cost_revenue, fractionDigits);
  const cost = roundCurrencyCost(sums.known_ingredient_cost, fractionDigits);
  const profit = roundCurrencyCost(costDecimal(revenue).minus(cost), fractionDigits);
  return {
    ...withoutCost,
    known_cost_revenue: revenue,
    known_cost_quantity,
    cost_status: unknown_cost_quantity > 0 ? 'partial' : 'known',
    ingredient_cost: cost,
    profit,
    margin_percent: revenue > 0 ? roundCurrencyCost(costDecimal(profit).times(100).dividedBy(revenue), 2) : null,
  };
}
