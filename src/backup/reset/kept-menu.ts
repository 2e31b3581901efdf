import type { Database } from 'better-sqlite3';
import { sql } from '../../db/sql.ts';
import type { Fields } from '../../rules/fields.ts';
import { insertSnapshotRows, readAllRows } from '../rows.ts';

/** The menu is kept through a change of currency. Its amounts are not, nor is its stock, which would have no ledger. */

export type MenuSnapshot = ReturnType<typeof captureCurrencyResetMenu>;

const NO_PRICE_OR_STOCK = { price: 0, stock_quantity: 0 };
const DEFAULT_TAX = { tax_category_id: null, tax_behavior: 'country_default' };
/** Suppliers are not kept. */
const NO_PURCHASES = { supplier_id: null, last_pack_cost_cents: null };

const BLANK_PRODUCT = {
  ...NO_PRICE_OR_STOCK,
  ...DEFAULT_TAX,
  ...NO_PURCHASES,
  cost: 0,
  tax_type: 'none',
  tax_rate: 0,
  cb_percent: 0,
  inventory_product_id: null,
};
const BLANK_ADDON = { ...NO_PRICE_OR_STOCK, ...DEFAULT_TAX, inherit_parent_tax_category: 1 };
const BLANK_VARIANT = { ...NO_PRICE_OR_STOCK, ...NO_PURCHASES, online_price: null, cost_price: null };

export function captureCurrencyResetMenu(db: Database) {
  return {
    categories: readAllRows(db, 'categories'),
    products: readAllRows(db, 'products'),
    variants: readAllRows(db, 'product_variants'),
    groups: readAllRows(db, 'addon_groups'),
    addons: readAllRows(db, 'addons'),
    productGroups: readAllRows(db, 'addon_group_product'),
    categoryGroups: readAllRows(db, 'category_addon_groups'),
  };
}

/** Foreign keys are on, so a dangling reference is set to null, or its row is dropped if the reference is required. */
export function restoreCurrencyResetMenu(db: Database, menu: MenuSnapshot): void {
  const [category, product, group] = [keptIn(menu.categories), keptIn(menu.products), keptIn(menu.groups)];
  const products = menu.products.map((row) => ({ ...row, ...BLANK_PRODUCT, category_id: category(row.category_id) }));
  const addons = menu.addons.filter((row) => group(row.addon_group_id)).map((row) => ({ ...row, ...BLANK_ADDON }));
  const variants = menu.variants
    .filter((row) => product(row.product_id))
    .map((row) => ({ ...row, ...BLANK_VARIANT, inventory_product_id: product(row.inventory_product_id) }));
  const productGroups = menu.productGroups.filter((row) => product(row.product_id) && group(row.addon_group_id));
  const categoryGroups = menu.categoryGroups.filter((row) => category(row.category_id) && group(row.addon_group_id));

  insertSnapshotRows(db, 'categories', menu.categories);
  insertSnapshotRows(db, 'addon_groups', menu.groups);
  insertSnapshotRows(db, 'products', products);
  // A product may draw its stock from one that is listed after it.
  const link = sql('UPDATE products SET inventory_product_id = @inventory_product_id WHERE id = @id', db);
  for (const row of menu.products) if (product(row.inventory_product_id)) link.run(row);
  insertSnapshotRows(db, 'addons', addons);
  insertSnapshotRows(db, 'product_variants', variants);
  insertSnapshotRows(db, 'addon_group_product', productGroups);
  insertSnapshotRows(db, 'category_addon_groups', categoryGroups);
}

/** Makes a function that returns an id unchanged if one of these rows has it, and null otherwise. */
function keptIn(rows: readonly Fields[]): (id: unknown) => unknown {
  const ids = new Set(rows.map(({ id }) => id));
  return (id) => (ids.has(id) ? id : null);
}
