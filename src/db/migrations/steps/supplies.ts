/*
 * Sets up stock keeping: supplies, recipes, purchasing, consignment and ingredient costs. The SQL
 * strings create the tables, and the functions add purchasing and cost columns to tables that
 * already exist. Purchase prices are whole minor units, while the ingredient costs are REAL values
 * in major units, and `addIngredientCosts` converts the first into the second using the digits of
 * the store's currency. It can do so only once `addPurchasing` or an equivalent step has given
 * `supplies` its pack columns.
 */
import type { Database } from 'better-sqlite3';
import { getCurrencyFractionDigits } from '../../../rules/regional/currencies.ts';
import { resolveTenantCurrency } from '../../../rules/regional/regional-snapshot.ts';
import { addColumns, hasColumn } from '../schema-edits.ts';
import { readSetting } from '../setting-edits.ts';

/**
 * The unique index on `product_id` allows one recipe for each product, and an inactive recipe
 * counts too. Deleting a recipe removes its items, but with foreign keys enforced a supply cannot
 * be deleted while an item or a movement refers to it; `deleted_at` allows it to be retired
 * instead. A movement stores its signed change together with the stock after it, so +5 on a stock
 * of 10 would be recorded with `stock_after` 15.
 */
export const SUPPLIES_AND_RECIPES = `
  CREATE TABLE IF NOT EXISTS supplies (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    base_unit TEXT NOT NULL CHECK (base_unit IN ('each', 'g', 'kg', 'ml', 'l')),
    stock_quantity REAL NOT NULL DEFAULT 0,
    low_stock_threshold REAL,
    is_active INTEGER NOT NULL DEFAULT 1,
    deleted_at TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_supplies_name ON supplies (name COLLATE NOCASE);
  CREATE INDEX IF NOT EXISTS idx_supplies_deleted ON supplies (deleted_at);
  CREATE TABLE IF NOT EXISTS supply_movements (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    supply_id TEXT NOT NULL REFERENCES supplies(id),
    quantity_delta REAL NOT NULL,
    movement_type TEXT NOT NULL
      CHECK (movement_type IN ('receive', 'count', 'adjustment', 'waste', 'recipe_depletion', 'recipe_restore')),
    unit TEXT NOT NULL CHECK (unit IN ('each', 'g', 'kg', 'ml', 'l')),
    stock_after REAL NOT NULL,
    reason TEXT,
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    reference_type TEXT,
    reference_id TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_supply_movements_supply_created ON supply_movements (supply_id, created_at, id);
  CREATE INDEX IF NOT EXISTS idx_supply_movements_reference ON supply_movements (reference_type, reference_id);
  CREATE INDEX IF NOT EXISTS idx_supply_movements_created ON supply_movements (created_at, id);
  CREATE TABLE IF NOT EXISTS recipes (
    id TEXT PRIMARY KEY,
    product_id TEXT NOT NULL REFERENCES products(id),
    yield_quantity REAL NOT NULL DEFAULT 1 CHECK (yield_quantity > 0),
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_recipes_product ON recipes (product_id);
  CREATE TABLE IF NOT EXISTS recipe_items (
    id TEXT PRIMARY KEY,
    recipe_id TEXT NOT NULL REFERENCES recipes(id) ON DELETE CASCADE,
    supply_id TEXT NOT NULL REFERENCES supplies(id),
    quantity REAL NOT NULL CHECK (quantity > 0),
    unit TEXT NOT NULL CHECK (unit IN ('each', 'g', 'kg', 'ml', 'l')),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_recipe_items_recipe ON recipe_items (recipe_id);
`;

/**
 * The partial unique index lets a user store a given idempotency key once; two users may use the
 * same key, and receipts without a key are not limited. Costs may be NULL when unknown, but not
 * negative, and a cost of 0 is accepted. `created_at` has no default, so each insert has to supply
 * it.
 */
const PURCHASING = `
  CREATE TABLE IF NOT EXISTS suppliers (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    phone TEXT,
    note TEXT,
    deleted_at TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_suppliers_name ON suppliers (name COLLATE NOCASE);
  CREATE TABLE IF NOT EXISTS purchase_receipts (
    id TEXT PRIMARY KEY,
    item_kind TEXT NOT NULL CHECK (item_kind IN ('supply', 'product', 'variant')),
    supply_id TEXT REFERENCES supplies(id),
    product_id TEXT REFERENCES products(id),
    variant_id TEXT REFERENCES product_variants(id),
    supplier_id TEXT REFERENCES suppliers(id),
    packs REAL NOT NULL CHECK (packs > 0),
    pack_size REAL NOT NULL CHECK (pack_size > 0),
    quantity REAL NOT NULL CHECK (quantity > 0),
    pack_cost_cents INTEGER CHECK (pack_cost_cents IS NULL OR pack_cost_cents >= 0),
    total_cost_cents INTEGER CHECK (total_cost_cents IS NULL OR total_cost_cents >= 0),
    currency_code TEXT NOT NULL,
    paid_from_cash INTEGER NOT NULL DEFAULT 0 CHECK (paid_from_cash IN (0, 1)),
    expense_id TEXT REFERENCES expenses(id),
    note TEXT,
    idempotency_key TEXT,
    request_hash TEXT,
    response_json TEXT,
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_purchase_receipts_idempotency
    ON purchase_receipts (created_by, idempotency_key)
    WHERE idempotency_key IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_purchase_receipts_created ON purchase_receipts (created_at, id);
`;

/**
 * `quantity` is above zero for both kinds, so `kind` alone tells a settlement from a return. The
 * index leads with product and variant, which lets the entries of one item be read in time order,
 * with `id` settling equal times.
 */
export const CONSIGNMENT_SETTLEMENTS = `
  CREATE TABLE IF NOT EXISTS consignment_settlements (
    id TEXT PRIMARY KEY,
    kind TEXT NOT NULL CHECK (kind IN ('settlement', 'return')),
    supplier_id TEXT REFERENCES suppliers(id),
    product_id TEXT NOT NULL REFERENCES products(id),
    variant_id TEXT REFERENCES product_variants(id),
    quantity REAL NOT NULL CHECK (quantity > 0),
    amount_minor INTEGER CHECK (amount_minor IS NULL OR amount_minor >= 0),
    currency_code TEXT,
    through_movement_id INTEGER,
    expense_id TEXT REFERENCES expenses(id),
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_consignment_settlements_item
    ON consignment_settlements (product_id, variant_id, created_at, id);
`;

const PURCHASED_ITEM_TABLES = ['supplies', 'products', 'product_variants'];

export function addPurchasing(db: Database): void {
  // Comes first because `supplier_id` below refers to `suppliers`, which this SQL creates.
  db.exec(PURCHASING);
  for (const table of PURCHASED_ITEM_TABLES) {
    // With foreign keys on, SQLite accepts an added column with a REFERENCES clause only if its
    // default is NULL. Rows that already exist therefore start with no supplier, and the other
    // columns also start as NULL, which their checks allow.
    addColumns(db, table, {
      supplier_id: 'TEXT DEFAULT NULL REFERENCES suppliers(id)',
      pack_label: 'TEXT DEFAULT NULL',
      pack_size: 'REAL DEFAULT NULL CHECK (pack_size IS NULL OR pack_size > 0)',
      par_level: 'REAL DEFAULT NULL CHECK (par_level IS NULL OR par_level >= 0)',
      last_pack_cost_cents: 'INTEGER DEFAULT NULL CHECK (last_pack_cost_cents IS NULL OR last_pack_cost_cents >= 0)',
    });
  }
}

export function addPurchaseCategory(db: Database): void {
  for (const table of PURCHASED_ITEM_TABLES) addColumns(db, table, { purchase_category: 'TEXT DEFAULT NULL' });
}

/** A supply's first unit cost, in major units, is its last pack price spread over the pack. */
export function addIngredientCosts(db: Database): void {
  addColumns(db, 'supplies', { unit_cost: 'REAL DEFAULT NULL' });
  // `unit_cost_after` lets a movement keep the supply's cost as it stood after that movement, in
  // the way `stock_after` keeps the stock.
  addColumns(db, 'supply_movements', {
    unit_cost: 'REAL DEFAULT NULL',
    total_cost: 'REAL DEFAULT NULL',
    unit_cost_after: 'REAL DEFAULT NULL',
  });
  // Existing order items get a NULL cost with the known flag at 0, so an unknown cost stays
  // distinct from a real cost of zero.
  addColumns(db, 'order_items', {
    ingredient_cost: 'REAL DEFAULT NULL',
    ingredient_cost_known: 'INTEGER NOT NULL DEFAULT 0',
  });
  // A database from the other edition gets its purchasing columns only at version 122.
  if (!hasColumn(db, 'supplies', 'last_pack_cost_cents') || !hasColumn(db, 'supplies', 'pack_size')) return;
  // A last pack price of 1250 with two currency digits and a pack size of 5 gives 1250 / 100 / 5 =
  // 2.5. With no currency digits the divisor is 1 and the result is 250. A pack size of NULL or 0
  // counts as 1, which avoids a division by zero. Only rows without a unit cost are filled, so a
  // cost set earlier is kept.
  db.prepare(
    `UPDATE supplies
     SET unit_cost = ROUND(CAST(last_pack_cost_cents AS REAL) / ? / COALESCE(NULLIF(pack_size, 0), 1), 10)
     WHERE unit_cost IS NULL AND last_pack_cost_cents IS NOT NULL`,
  ).run(10 ** currencyDigits(db));
}

/**
 * The result is the exponent of the divisor: 2 digits give 100, 3 give 1000. Both the currency
 * lookup and the digit lookup sit in the `try`, so an error in either falls back to 2 and the step
 * goes on. The settings are read outside it, so a database error still surfaces.
 */
function currencyDigits(db: Database): number {
  const currency = readSetting(db, 'currency') ?? '';
  const country = readSetting(db, 'country') ?? '';
  try {
    return getCurrencyFractionDigits(resolveTenantCurrency(currency, country));
  } catch {
    // The store has no regional settings yet.
    return 2;
  }
}
