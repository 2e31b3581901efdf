/** Gaps in the setup that make the profit wrong without causing an error. The owner fixes each on its own screen. */
import { sql } from '../../db/sql.ts';
import { toDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';
import type { Minor } from '../../rules/money.ts';
import { computePayroll } from '../payroll/payroll.ts';
import type { ItemQuantity } from './day-profit.ts';
import type { Bounds } from './report-dates.ts';
import { SETTLED_LINES } from './settled-lines.ts';
import { stockExpenseIds } from './stock-expenses.ts';

const WINDOW_MS = 30 * DAY_MS;
const ITEM_LIMIT = 10;

interface DatedAmount {
  name: string;
  amount_cents: Minor;
  date: string;
}

export function runAccountingCheck() {
  const time = Date.now();
  const bounds = { start: toDbTimestamp(time - WINDOW_MS), end: toDbTimestamp(time) };
  const sold = soldWithoutRecipe(bounds);
  return {
    window_start: bounds.start,
    window_end: bounds.end,
    checks: [
      check('sold_without_cost', sold.withoutCost),
      check('recipe_supplies_without_price', recipeSuppliesWithoutPrice()),
      check('staff_without_rate', staffWithoutRate(bounds)),
      check('manual_stock_expenses', manualStockExpenses(bounds)),
      check('uncounted_handover', uncountedHandover(bounds)),
      check('not_stock_counted', sold.notCounted),
    ],
  };
}

function check<Item>(key: string, rows: readonly Item[]) {
  return { key, count: rows.length, items: rows.slice(0, ITEM_LIMIT) };
}

/** Only products whose next sale would lack a cost as well. */
const LACKS_COST = `NOT s.cost_known AND COALESCE(v.last_pack_cost_cents, p.last_pack_cost_cents, 0) <= 0
  AND COALESCE(v.cost_price, 0) <= 0 AND COALESCE(p.cost, 0) <= 0`;

/** The product's stock is not tracked, so a delivery never increases it. */
const NOT_COUNTED =
  'i.recipe_snapshot IS NULL AND COALESCE(p.track_inventory, 0) = 0 AND p.inventory_product_id IS NULL';

/** Quantities sold of products that are not deleted and have no active recipe. The lines are read once for both lists. */
function soldWithoutRecipe(bounds: Bounds) {
  const rows = sql<{ name: string; without_cost: number | null; not_counted: number | null }>(`
    WITH ${SETTLED_LINES}
    SELECT s.product_name AS name, SUM(s.quantity) FILTER (WHERE ${LACKS_COST}) AS without_cost,
      SUM(s.quantity) FILTER (WHERE ${NOT_COUNTED}) AS not_counted
    FROM settled_lines AS s
    CROSS JOIN order_items AS i ON i.id = s.order_item_id
    CROSS JOIN products AS p ON p.id = s.product_id
    LEFT JOIN product_variants AS v ON v.id = i.variant_id
    WHERE p.deleted_at IS NULL AND NOT EXISTS (SELECT 1 FROM recipes WHERE product_id = p.id AND is_active = 1)
    GROUP BY s.product_name ORDER BY s.product_name`).all(bounds);
  const largestFirst = (column: 'without_cost' | 'not_counted'): ItemQuantity[] =>
    rows
      .flatMap(({ name, [column]: quantity }) => (quantity === null ? [] : [{ name, quantity }]))
      .sort((a, b) => b.quantity - a.quantity);
  return { withoutCost: largestFirst('without_cost'), notCounted: largestFirst('not_counted') };
}

function recipeSuppliesWithoutPrice() {
  return sql<{ name: string }>(`
    SELECT DISTINCT s.name FROM recipes AS r
    JOIN products AS p ON p.id = r.product_id
    JOIN recipe_items AS line ON line.recipe_id = r.id
    JOIN supplies AS s ON s.id = line.supply_id
    WHERE r.is_active = 1 AND p.is_active = 1 AND p.deleted_at IS NULL
      AND s.deleted_at IS NULL AND COALESCE(s.unit_cost, 0) <= 0
    ORDER BY s.name`).all();
}

function staffWithoutRate({ start, end }: Bounds) {
  const { unrated } = computePayroll(start, end, end);
  return unrated.filter(({ shift_count }) => shift_count > 0).map(({ name }) => ({ name }));
}

/** Expenses typed by hand into a stock category. They are probably counted a second time as the cost of goods sold. */
function manualStockExpenses({ start }: Bounds): DatedAmount[] {
  const expenses = sql<{ id: string; category_id: string }>('SELECT id, category_id FROM expenses').all();
  const stock = stockExpenseIds(expenses);
  const stockCategories = new Set(expenses.filter(({ id }) => stock.has(id)).map(({ category_id }) => category_id));
  return sql<DatedAmount & { id: string; category_id: string }>(`
    SELECT id, category_id, description AS name, amount_minor AS amount_cents, incurred_on AS date FROM expenses
    WHERE incurred_on >= ? AND voided_at IS NULL ORDER BY incurred_on DESC, created_at DESC`)
    .all(start.slice(0, 10))
    .filter(({ id, category_id }) => !stock.has(id) && stockCategories.has(category_id))
    .map(({ name, amount_cents, date }) => ({ name, amount_cents, date }));
}

/** Only the float was counted: the shortage is takings that left the drawer without a recorded hand-over. */
function uncountedHandover({ start }: Bounds): DatedAmount[] {
  return sql<DatedAmount>(`
    SELECT 'Z#' || c.z_number || ' · ' || COALESCE(u.name, '') AS name, -c.variance_cents AS amount_cents,
      c.business_date AS date
    FROM cash_closures AS c LEFT JOIN users AS u ON u.id = c.closed_by
    WHERE c.scope = 'session' AND c.created_at >= ? AND c.variance_cents < 0
      AND c.counted_cash_cents = c.opening_float_cents AND COALESCE(c.safe_drop_cents, 0) = 0
    ORDER BY c.created_at DESC, c.id DESC`).all(start);
}
