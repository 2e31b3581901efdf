/*
 * Rebuilds past stock counts from the ledgers, where one count is the set of rows sharing a
 * reference id. listStockCounts first picks the newest batches, then fetches the product lines for
 * all of them in one query and the supply lines batch by batch, and summarize values the lines and
 * totals them. With includeProducts false, product rows are kept out of both the batch list and
 * the lines, so a count of products alone does not appear.
 */
import { JSON_LIST, sql } from '../../db/sql.ts';
import { groupBy } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { costDecimal, roundCurrencyCost } from '../../rules/stock/costs.ts';
import { roundQuantity } from '../../rules/stock/units.ts';
import { plainSum } from '../../rules/tax/decimals.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';
import { MADE_BY_COUNT, ORIGINAL_MOVEMENTS } from './original-movements.ts';

interface CountBatch {
  count_id: string;
  created_at: string;
  reason: string | null;
  actor_name: string | null;
}

interface CountedRow {
  kind: 'supply' | 'product' | 'variant';
  item_id: string;
  name: string;
  unit: string;
  counted: number;
  delta: number;
  /**
   * Null when no cost is known; such a line has no value and stays out of the totals.
   */
  unit_cost: Major | null;
}

export interface CountSummary extends CountBatch {
  lines: (CountedRow & { before: number; value: Major | null })[];
  shortage_value: Major;
  surplus_value: Major;
  net_value: Major;
  unpriced_lines: number;
}

/**
 * The rows of one count are folded with MIN and MAX. The `?` after AND is 0 or 1 and switches the
 * product ledger off or on. The left join keeps a count whose user row is gone.
 */
const BATCHES = `
  SELECT reference_id AS count_id, MIN(m.created_at) AS created_at, MAX(m.reason) AS reason, MAX(u.name) AS actor_name
  FROM (
    SELECT reference_id, created_at, reason, actor_user_id FROM supply_movements
    WHERE reference_type = 'stock_count' AND movement_type = 'count'
    UNION ALL
    SELECT reference_id, created_at, reason, actor_user_id FROM ${ORIGINAL_MOVEMENTS} m
    WHERE ${MADE_BY_COUNT} AND ?
  ) m LEFT JOIN users u ON u.id = m.actor_user_id
  GROUP BY reference_id ORDER BY 2 DESC, 1 DESC LIMIT ?`;

const SUPPLY_LINES = `
  SELECT 'supply' AS kind, m.supply_id AS item_id, s.name, m.unit, m.stock_after AS counted, m.quantity_delta AS delta,
    m.unit_cost_after AS unit_cost
  FROM supply_movements m JOIN supplies s ON s.id = m.supply_id
  WHERE m.reference_type = 'stock_count' AND m.reference_id = ? AND m.movement_type = 'count'
  ORDER BY s.name COLLATE NOCASE, m.id`;

// A pool has no running cost, so it is valued at the last priced delivery before the count.
const PRODUCT_LINES = `
  SELECT IIF(m.variant_id IS NULL, 'product', 'variant') AS kind, COALESCE(m.variant_id, m.product_id) AS item_id,
    p.name || COALESCE(' (' || v.name || ')', '') AS name, COALESCE(p.sale_unit, 'each') AS unit,
    m.stock_after AS counted, m.quantity_delta AS delta,
    (SELECT r.pack_cost_cents / IIF(r.pack_size > 0, r.pack_size, 1.0) / ? FROM purchase_receipts r
     WHERE r.product_id = m.product_id AND r.variant_id IS m.variant_id AND r.pack_cost_cents IS NOT NULL
       AND r.created_at <= m.created_at
     ORDER BY r.created_at DESC, r.rowid DESC LIMIT 1) AS unit_cost,
    m.reference_id AS count_id
  FROM ${ORIGINAL_MOVEMENTS} m
  JOIN products p ON p.id = m.product_id
  LEFT JOIN product_variants v ON v.id = m.variant_id
  WHERE ${MADE_BY_COUNT} AND m.reference_id IN ${JSON_LIST}
  ORDER BY 3 COLLATE NOCASE, m.id`;

/** Past shelf counts, newest first. Product lines show purchase prices, which not everyone may see. */
export function listStockCounts(limit: number, { includeProducts }: { includeProducts: boolean }): CountSummary[] {
  const digits = resolveDbCurrencyFractionDigits();
  const batches = sql<CountBatch>(BATCHES).all(Number(includeProducts), limit);
  const countIds = JSON.stringify(batches.map(({ count_id }) => count_id));
  // The divisor is bound first because its `?` stands in the select list. With two decimals it is
  // 100, so a pack of 12 that cost 1200 minor units gives a unit cost of 1.
  const productRows = includeProducts
    ? sql<CountedRow & { count_id: string }>(PRODUCT_LINES).all(10 ** digits, countIds)
    : [];
  const productsByCount = groupBy(productRows, ({ count_id }) => count_id);
  return batches.map((batch) => {
    const supplies = sql<CountedRow>(SUPPLY_LINES).all(batch.count_id);
    const products = (productsByCount.get(batch.count_id) ?? []).map(({ count_id: _, ...row }) => row);
    return summarize(batch, [...supplies, ...products], digits);
  });
}

function summarize(batch: CountBatch, rows: CountedRow[], digits: number): CountSummary {
  const worth = ({ delta, unit_cost }: CountedRow) => (unit_cost === null ? null : costDecimal(delta).times(unit_cost));
  // The empty list makes flatMap drop a line without a cost instead of counting it as zero.
  const values = rows.flatMap((row) => worth(row) ?? []);
  const shortage = plainSum(values.filter((value) => value.lt(0)));
  const surplus = plainSum(values.filter((value) => value.gte(0)));
  // Totals are rounded once, from unrounded values, so they can differ from the sum of the rounded
  // lines. Deltas of -2 at cost 5 and 1 at cost 4 give shortage -10, surplus 4 and net -6.
  return {
    ...batch,
    lines: rows.map((row) => {
      const { counted, delta, unit_cost, ...item } = row;
      const value = worth(row);
      // Counted 8 with delta -2 means 10 before. Rounding removes float residue, as in 0.3 - 0.1.
      const before = roundQuantity(counted - delta);
      return { ...item, before, counted, delta, unit_cost, value: value && roundCurrencyCost(value, digits) };
    }),
    shortage_value: roundCurrencyCost(shortage, digits),
    surplus_value: roundCurrencyCost(surplus, digits),
    net_value: roundCurrencyCost(shortage.plus(surplus), digits),
    unpriced_lines: rows.filter((row) => row.unit_cost === null && row.delta !== 0).length,
  };
}
