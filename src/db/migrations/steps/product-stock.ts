/*
 * Builds the stock side of the schema: product variants, the inventory_movements ledger, deducted
 * quantities on order lines and stock for add-ons. Simple additions go through addColumns, while a
 * changed CHECK or NOT NULL goes through rebuildTable, after which the indexes are created again.
 * The steps look at the live schema or data first, so work already done is passed over. The ledger
 * starts from the stock figures on products, which must not be negative.
 */
import type { Database } from 'better-sqlite3';
import { StartupError } from '../../../platform/startup-error.ts';
import { now } from '../../timestamps.ts';
import { addColumns, copyRows, hasColumn, rebuildTable, tableSql } from '../schema-edits.ts';

/**
 * Deleting a product removes its own variants through the cascade. A product that a variant names
 * in inventory_product_id has no cascade, so with foreign keys enforced it cannot be deleted while
 * that link exists.
 */
export const PRODUCT_VARIANTS = `
  CREATE TABLE IF NOT EXISTS product_variants (
    id TEXT PRIMARY KEY,
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    sku TEXT,
    barcode TEXT,
    price REAL NOT NULL,
    online_price REAL DEFAULT NULL,
    cost_price REAL DEFAULT NULL,
    track_inventory INTEGER DEFAULT 0,
    stock_quantity REAL DEFAULT 0,
    low_stock_threshold REAL DEFAULT NULL,
    inventory_product_id TEXT DEFAULT NULL REFERENCES products(id),
    inventory_deduction_quantity REAL DEFAULT 1,
    is_active INTEGER DEFAULT 1,
    sort_order INTEGER DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_product_variants_product ON product_variants (product_id);
  CREATE INDEX IF NOT EXISTS idx_product_variants_barcode ON product_variants (barcode);
`;

/**
 * A movement must change something, so a delta of zero is rejected. Each row also needs an
 * existing user as its actor, which is why openStockLedger has to find one.
 */
const LEDGER = `
  CREATE TABLE IF NOT EXISTS inventory_movements (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    product_id TEXT NOT NULL REFERENCES products(id),
    quantity_delta REAL NOT NULL CHECK (quantity_delta <> 0),
    movement_type TEXT NOT NULL CHECK (movement_type IN ('sale', 'cancel_restore', 'adjustment')),
    reference_type TEXT,
    reference_id TEXT,
    reason TEXT,
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    stock_after REAL NOT NULL,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

/**
 * Kept apart from the table text because addAddonStock must create these again once its rebuild
 * has replaced the table.
 */
const LEDGER_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_inventory_movements_product_created
    ON inventory_movements (product_id, created_at, id);
  CREATE INDEX IF NOT EXISTS idx_inventory_movements_reference ON inventory_movements (reference_type, reference_id);
  CREATE INDEX IF NOT EXISTS idx_inventory_movements_created ON inventory_movements (created_at, id);
`;

/**
 * Treats past lines of products that track inventory now as fully deducted: a line of 3 gets 3.
 * Lines of other products stay at 0, and a line with a deduction already recorded is not
 * overwritten.
 */
export function recordLineStockDeductions(db: Database): void {
  addColumns(db, 'order_items', { inventory_deducted_quantity: 'REAL NOT NULL DEFAULT 0' });
  db.exec(`
    UPDATE order_items SET inventory_deducted_quantity = quantity
    WHERE inventory_deducted_quantity = 0 AND product_id IN (SELECT id FROM products WHERE track_inventory = 1)`);
}

/** Starts the ledger of every product that has stock with an opening balance. */
export function openStockLedger(db: Database): void {
  // This check comes before the ledger is created, so a refusal leaves the schema as it was.
  refuseNegativeStock(db);
  db.exec(LEDGER + LEDGER_INDEXES);
  // The check and the insert share this text so that they select the same products. A product with
  // any movement is passed over, so a second run adds no second opening balance. A null
  // stock_quantity fails the comparison and gets no entry either.
  const unopened = `
    FROM products WHERE stock_quantity != 0
      AND NOT EXISTS (SELECT 1 FROM inventory_movements WHERE product_id = products.id)`;
  // Leaving here lets a database without stock pass even when it has no users yet.
  if (!db.prepare(`SELECT 1 ${unopened}`).get()) return;
  // The comparison yields 1 for owners and 0 for other roles, so descending order puts owners
  // first, the earliest created leading. Without an owner, the earliest user of another role is
  // taken.
  const actor = db.prepare("SELECT id FROM users ORDER BY role = 'owner' DESC, created_at, id LIMIT 1").pluck().get();
  if (actor === undefined) throw new Error('Cannot backfill inventory movements without an existing staff actor');
  // Stock now counts as one movement from zero: a product with 12.5 in stock gets a delta of 12.5
  // and a stock_after of 12.5. The product row itself is not changed.
  db.prepare(
    `INSERT INTO inventory_movements (
       product_id, quantity_delta, movement_type, reference_type, reference_id, reason,
       actor_user_id, stock_after, created_at
     )
     SELECT id, stock_quantity, 'adjustment', 'opening_balance', id, 'Opening balance migrated to inventory ledger',
       ?, stock_quantity, ?
     ${unopened} ORDER BY id`,
  ).run(actor, now());
}

/**
 * Stops the migration at the first product, by id, with stock below zero. Only that one is named,
 * so if several are negative, a retry stops again at the next.
 */
function refuseNegativeStock(db: Database): void {
  const product = db
    .prepare<[], { id: string; name: string; stock_quantity: number }>(
      'SELECT id, name, stock_quantity FROM products WHERE stock_quantity < 0 ORDER BY id LIMIT 1',
    )
    .get();
  if (!product) return;
  throw new StartupError(
    `Cannot migrate inventory movements while product ${product.id} has negative stock_quantity ` +
      `(${product.stock_quantity}). Correct the stock quantity and retry the migration. ` +
      `The product is "${product.name}". "Upgrading" in docs/operations.md has the command.`,
  );
}

const PRODUCTS_AT_87 = `
    id TEXT PRIMARY KEY,
    category_id TEXT REFERENCES categories(id),
    name TEXT NOT NULL,
    description TEXT,
    price REAL NOT NULL DEFAULT 0,
    cost REAL DEFAULT 0,
    sku TEXT,
    barcode TEXT,
    sale_unit TEXT NOT NULL DEFAULT 'each'
      CHECK (sale_unit IN ('each', 'kg', 'g', 'lb', 'ml', 'cl', 'l', 'fl oz', 'oz')),
    allow_fractional_quantity INTEGER NOT NULL DEFAULT 0,
    weight_precision INTEGER NOT NULL DEFAULT 3 CHECK (weight_precision BETWEEN 0 AND 4),
    image_url TEXT,
    is_active INTEGER DEFAULT 1,
    sort_order INTEGER DEFAULT 0,
    track_inventory INTEGER DEFAULT 0,
    stock_quantity REAL DEFAULT 0,
    low_stock_threshold REAL DEFAULT 5,
    tax_type TEXT DEFAULT 'none',
    tax_rate REAL DEFAULT 0,
    tax_category_id TEXT DEFAULT NULL,
    tax_behavior TEXT DEFAULT 'country_default',
    cb_percent REAL DEFAULT 0,
    tags TEXT,
    inventory_product_id TEXT DEFAULT NULL REFERENCES products(id),
    inventory_deduction_quantity REAL DEFAULT 1,
    deleted_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP`;

/**
 * If either column is missing, products is rebuilt, even when its sale units are already up to
 * date.
 */
const STOCK_LINK_COLUMNS = ['inventory_product_id', 'inventory_deduction_quantity'];

export function addVolumeUnitsAndStockLinks(db: Database): void {
  // The pattern searches the stored CREATE TABLE text. It cannot run past a closing bracket, so
  // 'ml' has to appear within the list of sale units and not in some later column.
  const sellsByVolume = /sale_unit[^)]*'ml'/.test(tableSql(db, 'products') ?? '');
  if (!sellsByVolume || !STOCK_LINK_COLUMNS.every((column) => hasColumn(db, 'products', column))) {
    // Dropping a table in SQLite drops its indexes too, so their SQL is read before the rebuild
    // and run again afterwards. Indexes that SQLite makes for keys have null sql and are left out,
    // as are those whose names do not start with idx_products_.
    const indexes = db
      .prepare<[], string>(
        `SELECT sql FROM sqlite_master
         WHERE type = 'index' AND tbl_name = 'products' AND name GLOB 'idx_products_*' AND sql IS NOT NULL`,
      )
      .pluck()
      .all();
    rebuildTable(db, 'products', PRODUCTS_AT_87, (rebuilt) => copyRows(db, 'products', rebuilt, STOCK_LINK_COLUMNS));
    for (const index of indexes) db.exec(index);
  }
  addColumns(db, 'order_items', { inventory_product_id: 'TEXT DEFAULT NULL' });
}

/**
 * product_id may be null here so that a row can belong to an add-on. variant_id and addon_id have
 * no foreign key, so the schema does not stop a ledger row from outliving what it names.
 */
const LEDGER_AT_104 = `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    product_id TEXT DEFAULT NULL REFERENCES products(id),
    quantity_delta REAL NOT NULL CHECK (quantity_delta <> 0),
    movement_type TEXT NOT NULL CHECK (movement_type IN ('sale', 'cancel_restore', 'adjustment')),
    reference_type TEXT,
    reference_id TEXT,
    reason TEXT,
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    stock_after REAL NOT NULL,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    imported_by_user_id TEXT REFERENCES users(id),
    import_batch_id TEXT,
    source_actor_user_id TEXT,
    source_reference_type TEXT,
    source_reference_id TEXT,
    source_reason TEXT,
    source_created_at TEXT,
    variant_id TEXT DEFAULT NULL,
    addon_id TEXT DEFAULT NULL`;

/** An add-on's stock has no product, so the ledger may no longer demand one. */
export function addAddonStock(db: Database): void {
  addColumns(db, 'addons', {
    track_inventory: 'INTEGER DEFAULT 0',
    stock_quantity: 'REAL DEFAULT 0',
    low_stock_threshold: 'REAL DEFAULT 0',
  });
  addColumns(db, 'order_item_addons', { inventory_deducted_quantity: 'REAL NOT NULL DEFAULT 0' });
  // Added outside the rebuild, so a ledger that already allows a null product_id gets the column
  // as well.
  addColumns(db, 'inventory_movements', { addon_id: 'TEXT DEFAULT NULL' });
  // The notnull column is 1 while product_id is still declared NOT NULL. After the rebuild it is
  // 0, so a second run stops at the next check. The name is quoted because NOTNULL is an SQLite
  // keyword.
  const demandsProduct = db
    .prepare(`SELECT 1 FROM pragma_table_info('inventory_movements') WHERE name = 'product_id' AND "notnull" = 1`)
    .get();
  if (!demandsProduct) return;
  rebuildTable(db, 'inventory_movements', LEDGER_AT_104, (rebuilt) => copyRows(db, 'inventory_movements', rebuilt));
  db.exec(LEDGER_INDEXES);
}
