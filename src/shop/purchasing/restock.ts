/*
 * Builds the restock report: which items are low, what to buy of each, and what it costs per
 * supplier and overall. Low supplies come from a query here, products and variants from the stock
 * module, and both are grouped under their supplier. Each group computes and sorts its lines and
 * adds up a subtotal, and the report adds up the subtotals.
 */
import type { SupplierRow } from '../../db/rows/stock.ts';
import { sql } from '../../db/sql.ts';
import { compareTexts, groupBy, indexBy, sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { nameCollator } from '../../rules/regional/formatters.ts';
import {
  compareRestockUrgency,
  computeRestockLine,
  exactAmount,
  type RestockCandidate,
  type RestockLine,
} from '../../rules/stock/restock.ts';
import { getRegionalSnapshot } from '../settings/regional.ts';
import { PURCHASING_COLUMNS } from '../stock/purchasing-fields.ts';
import { listPurchasableStockItems } from '../stock/stock-items.ts';
import { listSuppliers } from '../stock/suppliers.ts';

export interface RestockGroup {
  /** Null for the items without a live supplier. */
  supplier: Pick<SupplierRow, 'id' | 'name' | 'phone'> | null;
  items: RestockLine[];
  /**
   * Items without a price count as 0, so this is only a partial sum when `has_unpriced` is set.
   */
  subtotal_cents: Minor;
  has_unpriced: boolean;
}

export interface RestockReport {
  generated_at: string;
  timezone: string;
  currency: string;
  /**
   * Lets a reader convert the minor amounts without a currency table: 12345 with a factor of 100
   * is 123.45.
   */
  currency_minor_unit_factor: number;
  groups: RestockGroup[];
  /**
   * The number of lines, not of units or packs to buy.
   */
  item_count: number;
  grand_total_cents: Minor;
  has_unpriced: boolean;
}

// Without a threshold, an empty supply matters only when a recipe is about to need it.
const LOW_SUPPLIES = `
  SELECT 'supply' AS kind, id, NULL AS product_id, name, base_unit AS unit, stock_quantity, low_stock_threshold,
    ${PURCHASING_COLUMNS.join(', ')}
  FROM supplies
  WHERE deleted_at IS NULL AND is_active = 1 AND stock_quantity <= COALESCE(low_stock_threshold, 0)
    AND (low_stock_threshold IS NOT NULL OR stock_quantity < 0 OR id IN (
      SELECT i.supply_id FROM recipe_items i JOIN recipes r ON r.id = i.recipe_id WHERE r.is_active = 1))`;

/** Supplies, then products, then variants. */
export function loadRestockCandidates(): RestockCandidate[] {
  // The type argument is not checked against the query, so the selected columns must keep matching
  // `RestockCandidate`. Stock equal to the threshold already counts as low: 5 left with a
  // threshold of 5 is listed.
  return [...sql<RestockCandidate>(LOW_SUPPLIES).all(), ...listPurchasableStockItems({ lowOnly: true })];
}

/** What to order now, supplier by supplier, the most pressing item on top. */
export function getRestockReport({ now = new Date() }: { now?: Date } = {}): RestockReport {
  const { locale, timezone, currency } = getRegionalSnapshot();
  const collator = nameCollator(locale);
  // The key type admits null so that an item without a supplier can be looked up too; it finds
  // nothing.
  const suppliers = indexBy(listSuppliers(), (supplier): string | null => supplier.id);
  // Grouping by the supplier found, not by the stored id, puts items with no supplier and items
  // whose supplier is not in the list into one group, which sorts last. Suppliers of equal name
  // are ordered by id, so the order stays stable.
  const groups = [...groupBy(loadRestockCandidates(), (row) => suppliers.get(row.supplier_id))]
    .map(([supplier, rows]) => toGroup(supplier, rows, collator))
    .sort(({ supplier: a }, { supplier: b }) =>
      a && b ? collator.compare(a.name, b.name) || compareTexts(a.id, b.id) : Number(!a) - Number(!b),
    );
  const total = sumOf(groups, (group) => group.subtotal_cents);
  return {
    generated_at: now.toISOString(),
    timezone,
    currency,
    currency_minor_unit_factor: getCurrencyMinorUnitFactor(currency),
    groups,
    item_count: sumOf(groups, (group) => group.items.length),
    grand_total_cents: exactAmount(total, 'Restock total'),
    has_unpriced: groups.some((group) => group.has_unpriced),
  };
}

function toGroup(supplier: SupplierRow | undefined, rows: RestockCandidate[], collator: Intl.Collator): RestockGroup {
  const items = rows.map(computeRestockLine).sort((a, b) => compareRestockUrgency(a, b, collator));
  const subtotal = sumOf(items, (item) => item.line_total_cents ?? 0);
  return {
    supplier: supplier ? { id: supplier.id, name: supplier.name, phone: supplier.phone } : null,
    items,
    subtotal_cents: exactAmount(subtotal, 'Supplier total'),
    has_unpriced: items.some((item) => item.missing_price),
  };
}
