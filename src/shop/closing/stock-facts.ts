/*
 * Builds the stock report of one business day: what moved, where counts differed from the books,
 * and what those differences are worth. The day's window is fixed first and the movement read,
 * since handover lines take their units from it. Handovers, product counts and supply counts then
 * each become findings of one common shape, which are split into difference lines, first entries
 * and matches. A Day object carries the window, the currency factor and a shared cache of recipe
 * costs through these steps. The facts that may explain a shortage are looked up last, for lines
 * already found short.
 */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Major, Minor } from '../../rules/money.ts';
import type { DayStockFacts, StockCountLine, StockItemKind, StockMovementRow } from '../../rules/stock/stock-hints.ts';
import { businessDayWindow } from '../drawer/business-days.ts';
import { parseHandover } from '../drawer/handover-record.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { SHIFT_HANDOVER_REASON } from '../stock/counts.ts';
import { MADE_SINCE_START, ORIGINAL_MOVEMENTS } from '../stock/original-movements.ts';
import { getRecipeByProduct } from '../stock/recipes.ts';
import {
  daysBefore,
  deliveredUnitCost,
  earlierSupplyShortages,
  isFirstProductCount,
  isFirstSupplyCount,
  restoredSincePreviousCount,
} from './stock-history.ts';
import { shiftStockMovement, shownQuantity } from './stock-movement.ts';

/**
 * Length of the span for the handover statistics, counted back from the end of the reported window
 * and not from its start.
 */
const HANDOVER_WINDOW_DAYS = 7;

/** What one counted line says: the books were right, this is the starting stock, or there is a difference. */
type Finding = { is: 'match' } | { is: 'first'; name: string } | { is: 'difference'; line: StockCountLine };

/**
 * Made afresh for each report. In recipeCosts a null means that the product was looked up and has
 * no cost, while a missing key means that it was not looked up yet.
 */
interface Day {
  readonly start: string;
  readonly end: string;
  readonly minorFactor: number;
  /** Recipe costs by product, as far as they have been looked up. */
  readonly recipeCosts: Map<string, Major | null>;
}

/**
 * The ledger keeps the change and the balance after it, so the balance before the count is
 * stock_after less quantity_delta.
 */
interface StockTakeRow extends Pick<StockCountLine, 'id' | 'name' | 'unit' | 'at' | 'counted_by'> {
  movement_id: number;
  reference_id: string | null;
  quantity_delta: number;
  stock_after: number;
}

/**
 * Shared by both ledgers, so each query must name its movements m and its users u. The empty name
 * covers a movement whose user is not found by the left join.
 */
const STOCK_TAKE_COLUMNS = `
  m.id AS movement_id, m.reference_id, m.quantity_delta, m.stock_after, m.created_at AS at,
  COALESCE(u.name, '') AS counted_by`;

/** One business day's movement, its count differences at cost, and the facts that may explain them. */
export function dayStockFacts(businessDate: string): DayStockFacts {
  const [start, dayEnd] = businessDayWindow(businessDate);
  // While the day is still running, the window ends now: a report read at 15:00 covers the
  // movements before 15:00. The end itself is excluded in the queries.
  const end = toDbTimestamp(Math.min(Number(parseDbTimestamp(dayEnd)), Date.now()));
  const day: Day = { start, end, minorFactor: getTenantMinorUnitFactor(), recipeCosts: new Map() };
  const { products, supplies } = shiftStockMovement(start, end);

  const findings = [...handoverFindings(day, products), ...productFindings(day), ...supplyFindings(day)];
  // The order of this list matters: cancelled_before and earlier_shortages refer to its lines by
  // position, so it must not be sorted or filtered apart from them.
  const counts = findings.flatMap((finding) => (finding.is === 'difference' ? [finding.line] : []));
  const firstNames = findings.flatMap((finding) => (finding.is === 'first' ? [finding.name] : []));
  // Line values have no sign, so both sums come out positive: two units short at 150 add 300 to
  // the short value. Lines without a price add 0 here and show up in unpriced_count.
  const valueWhere = (test: (diff: number) => boolean) =>
    sumOf(counts, (line) => (test(line.diff) ? (line.value_cents ?? 0) : 0));
  return {
    business_date: businessDate,
    rows: [...tagged('product', products), ...tagged('supply', supplies)],
    counts,
    matched_count: findings.filter((finding) => finding.is === 'match').length,
    first_entered: { count: firstNames.length, names: firstNames },
    unpriced_count: counts.filter((line) => line.value_cents === null).length,
    ...handoverStatistics(end),
    short_value_cents: valueWhere((diff) => diff < 0),
    extra_value_cents: valueWhere((diff) => diff > 0),
    cancelled_before: byShortLine(counts, (line) => restoredSincePreviousCount(line, start)),
    earlier_shortages: byShortLine(counts, (line) => (line.item_kind === 'supply' ? earlierSupplyShortages(line) : 0)),
  };
}

function tagged(item_kind: StockItemKind, rows: StockMovementRow[]): DayStockFacts['rows'] {
  return rows.map((row) => ({ item_kind, ...row }));
}

/**
 * Keyed by position in counts, with no entry for lines that are over or have nothing to tell. For
 * differences of -2, +1 and -3 with measures of 4 and 0 for the two short lines, the result holds
 * only position 0 with 4.
 */
function byShortLine(counts: StockCountLine[], measure: (line: StockCountLine) => number): Record<number, number> {
  const amounts: Record<number, number> = {};
  for (const [position, line] of counts.entries()) {
    const amount = line.diff < 0 ? measure(line) : 0;
    if (amount > 0) amounts[position] = shownQuantity(amount);
  }
  return amounts;
}

function handoversBetween(start: string, end: string) {
  return sql<Pick<CashSessionRow, 'id' | 'opened_at' | 'handover_json'>>(
    `SELECT id, opened_at, handover_json FROM cash_sessions
     WHERE handover_json IS NOT NULL AND opened_at >= ? AND opened_at < ? ORDER BY opened_at, id`,
  )
    .all(start, end)
    .flatMap((shift) => {
      // A record that parseHandover gives nothing for is left out, and the other shifts are still
      // reported.
      const handover = parseHandover(shift.handover_json);
      return handover ? [{ shift, handover }] : [];
    });
}

function handoverFindings(day: Day, products: StockMovementRow[]): Finding[] {
  // Holds only the products of the movement list, so a product that is no longer active or tracked
  // falls back to 'each' below.
  const units = new Map(products.map((product) => [product.id, product.unit]));
  return handoversBetween(day.start, day.end).flatMap(({ shift, handover }) =>
    handover.rows.map(({ product_id: id, name, expected, counted }): Finding => {
      // Rounded before the test, so that float residue is no difference: 0.3 counted against 0.1 +
      // 0.2 expected is a match.
      const diff = shownQuantity(counted - expected);
      if (diff === 0) return { is: 'match' };
      // Tested after the match, so a first handover that agrees with the books counts as matched
      // and not as starting stock.
      if (isFirstProductCount(id, shift.opened_at)) return { is: 'first', name };
      const line: StockCountLine = {
        source: 'handover',
        item_kind: 'product',
        id,
        name,
        unit: units.get(id) ?? 'each',
        at: shift.opened_at,
        counted_by: handover.counted_by,
        previous_cashier: handover.previous?.cashier_name || null,
        expected: shownQuantity(expected),
        counted: shownQuantity(counted),
        diff,
        value_cents: productValue(day, id, shift.opened_at, diff),
        group: `handover:${shift.id}`,
      };
      return { is: 'difference', line };
    }),
  );
}

/** The ledger holds only the pools that a count changed, so none of these is a match. */
function productFindings(day: Day): Finding[] {
  // Counts booked by a shift handover are excluded because handoverFindings already reports them
  // from the shift's record; they would appear twice. IS NOT also keeps the rows whose reason is
  // null, which a plain inequality would lose.
  return sql<StockTakeRow>(
    `SELECT p.id, p.name, COALESCE(NULLIF(p.sale_unit, ''), 'each') AS unit, ${STOCK_TAKE_COLUMNS}
     FROM ${ORIGINAL_MOVEMENTS} m JOIN products p ON p.id = m.product_id LEFT JOIN users u ON u.id = m.actor_user_id
     WHERE m.reference_type = 'stock_count' AND m.variant_id IS NULL AND m.reason IS NOT @handover
       AND ${MADE_SINCE_START} AND m.created_at < @end
     ORDER BY m.created_at, m.id`,
  )
    .all({ handover: SHIFT_HANDOVER_REASON, start: day.start, end: day.end })
    .map((row) => {
      if (isFirstProductCount(row.id, row.at)) return { is: 'first', name: row.name };
      return stockTakeDifference('product', row, (diff) => productValue(day, row.id, row.at, diff));
    });
}

function supplyFindings({ start, end, minorFactor }: Day): Finding[] {
  // The cost stored with the count comes first, and the supply's present cost only fills in where
  // none was stored.
  return sql<StockTakeRow & { cost: Major | null }>(
    `SELECT s.id, s.name, s.base_unit AS unit, COALESCE(m.unit_cost_after, s.unit_cost) AS cost, ${STOCK_TAKE_COLUMNS}
     FROM supply_movements m JOIN supplies s ON s.id = m.supply_id LEFT JOIN users u ON u.id = m.actor_user_id
     WHERE m.movement_type = 'count' AND m.created_at >= ? AND m.created_at < ?
     ORDER BY m.created_at, m.id`,
  )
    .all(start, end)
    .map((row) => {
      // Unlike the product query, this one can return counts that changed nothing, and they are
      // the matches. A change of 0.0004 also rounds to none.
      if (shownQuantity(row.quantity_delta) === 0) return { is: 'match' };
      // Goes by movement id instead of time, so that movements with the same timestamp still have
      // an order.
      if (isFirstSupplyCount(row.id, row.movement_id)) return { is: 'first', name: row.name };
      return stockTakeDifference('supply', row, (diff) => valueAt(row.cost, diff, minorFactor));
    });
}

/**
 * The value comes as a function so that it is worked out from the rounded difference that the line
 * shows. A balance of 7 after a change of -3 gives 10 expected and 7 counted. Without a reference
 * id, the line forms its own group; the letter keeps product movement 5 apart from supply movement
 * 5.
 */
function stockTakeDifference(kind: StockItemKind, row: StockTakeRow, value: (diff: number) => Minor | null): Finding {
  const diff = shownQuantity(row.quantity_delta);
  const line: StockCountLine = {
    source: 'count',
    item_kind: kind,
    id: row.id,
    name: row.name,
    unit: row.unit,
    at: row.at,
    counted_by: row.counted_by,
    previous_cashier: null,
    expected: shownQuantity(row.stock_after - diff),
    counted: shownQuantity(row.stock_after),
    diff,
    value_cents: value(diff),
    group: `count:${row.reference_id ?? `${kind === 'product' ? 'p' : 's'}${row.movement_id}`}`,
  };
  return { is: 'difference', line };
}

/** At the price of a delivery; for a product that the shop makes itself, at the cost of its recipe. */
function productValue({ recipeCosts, minorFactor }: Day, id: string, at: string, diff: number): Minor | null {
  const delivered = deliveredUnitCost(id, at);
  // A delivery price is already in minor units, so the currency factor is not applied: 2.5 units
  // at 120 make 300. A price of 0 is still a price and does not lead on to the recipe.
  if (delivered !== undefined) return Math.round(Math.abs(diff) * delivered);
  // Asks has and not get, so that a product without a recipe cost is looked up once and not again
  // for each line.
  if (!recipeCosts.has(id)) recipeCosts.set(id, getRecipeByProduct(id)?.unit_cost ?? null);
  return valueAt(recipeCosts.get(id) ?? null, diff, minorFactor);
}

/**
 * No cost stays null, which the report counts as unpriced; 0 would claim that the difference is
 * worth nothing. Three units at 1.2 with a factor of 100 make 360.
 */
function valueAt(unitCost: Major | null, diff: number, minorFactor: number): Minor | null {
  return unitCost === null ? null : Math.round(Math.abs(diff) * unitCost * minorFactor);
}

/** A handover of an empty shelf matches even if nobody counts, so it is left out. */
function handoverStatistics(end: string): Pick<DayStockFacts, 'handovers_all_match' | 'handovers_total'> {
  const shelves = handoversBetween(daysBefore(end, HANDOVER_WINDOW_DAYS), end)
    .map(({ handover }) => handover.rows)
    .filter((rows) => rows.some((row) => row.expected > 0));
  // One differing row takes the whole handover out of handovers_all_match, but it still counts in
  // the total.
  return {
    handovers_all_match: shelves.filter((rows) => rows.every((row) => row.counted === row.expected)).length,
    handovers_total: shelves.length,
  };
}
