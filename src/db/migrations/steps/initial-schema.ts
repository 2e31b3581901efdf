/*
 * Builds the base schema for the catalog, people, sales and configuration, together with station
 * and tax tables whose scripts come from neighbouring modules. createSchema runs the scripts in a
 * fixed order, and every statement written here uses IF NOT EXISTS, so tables that are already
 * present keep their columns, defaults and checks. A change to a definition here therefore affects
 * only databases that do not have the table yet; others need a separate step.
 */
import type { Database } from 'better-sqlite3';
import { STATION_USERS, USER_ROLE_SQL_CHECK } from './staff.ts';
import { TAX_PACK_TABLES } from './tax-packs.ts';

/**
 * A category and an add-on group can be linked only once, because the pair is the primary key.
 * With foreign keys enforced, deleting either side deletes the link. The second index serves
 * lookups that start from the group, which the primary key cannot do because it is ordered by
 * category first.
 */
export const CATEGORY_ADDON_GROUPS = `
  CREATE TABLE IF NOT EXISTS category_addon_groups (
    category_id TEXT NOT NULL REFERENCES categories(id) ON DELETE CASCADE,
    addon_group_id TEXT NOT NULL REFERENCES addon_groups(id) ON DELETE CASCADE,
    PRIMARY KEY (category_id, addon_group_id)
  );
  CREATE INDEX IF NOT EXISTS idx_category_addon_groups_category ON category_addon_groups (category_id);
  CREATE INDEX IF NOT EXISTS idx_category_addon_groups_group ON category_addon_groups (addon_group_id);
`;

/**
 * Catalog ids are text supplied by whoever inserts the row. A product may point at another product
 * through inventory_product_id, and that target must exist when foreign keys are enforced.
 * sale_unit accepts only the listed spellings, including "fl oz" with its space, and
 * weight_precision runs from 0 to 4. Unlike category_addon_groups, addon_group_product declares no
 * foreign keys, so deleting a product or a group does not remove its links there.
 */
const CATALOG = `
  CREATE TABLE IF NOT EXISTS categories (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    image_url TEXT,
    sort_order INTEGER DEFAULT 0,
    is_active INTEGER DEFAULT 1,
    parent_id TEXT,
    slug TEXT,
    color TEXT,
    icon TEXT,
    deleted_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS products (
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
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_products_category ON products (category_id);
  CREATE INDEX IF NOT EXISTS idx_products_active ON products (is_active);
  CREATE TABLE IF NOT EXISTS addon_groups (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    is_required INTEGER DEFAULT 0,
    min_selection INTEGER DEFAULT 0,
    max_selection INTEGER DEFAULT 1,
    allow_multiple_quantities INTEGER DEFAULT 0,
    is_active INTEGER DEFAULT 1,
    sort_order INTEGER DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS addons (
    id TEXT PRIMARY KEY,
    addon_group_id TEXT NOT NULL REFERENCES addon_groups(id),
    name TEXT NOT NULL,
    price REAL NOT NULL DEFAULT 0,
    tax_category_id TEXT DEFAULT NULL,
    tax_behavior TEXT DEFAULT 'country_default',
    inherit_parent_tax_category INTEGER DEFAULT 1,
    is_active INTEGER DEFAULT 1,
    sort_order INTEGER DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS addon_group_product (
    product_id TEXT NOT NULL,
    addon_group_id TEXT NOT NULL,
    PRIMARY KEY (product_id, addon_group_id)
  );
`;

/**
 * SQLite lets a TEXT PRIMARY KEY be NULL unless NOT NULL is also declared, so a customer row can
 * exist without an id; code that must reach every customer uses rowid instead. The phone_digits
 * column is absent here because addPhoneDigits adds it later as a generated column.
 * loyalty_ledger.customer_id has no foreign key, so ledger rows outlast a deleted customer until
 * something moves or removes them.
 */
const PEOPLE = `
  CREATE TABLE IF NOT EXISTS customers (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    email TEXT,
    phone TEXT,
    country_code TEXT DEFAULT '+91',
    address TEXT,
    notes TEXT,
    tag_counts TEXT DEFAULT NULL,
    is_active INTEGER DEFAULT 1,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS users (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    email TEXT UNIQUE,
    password TEXT NOT NULL,
    role TEXT NOT NULL DEFAULT 'cashier' ${USER_ROLE_SQL_CHECK},
    pin TEXT,
    pin_hash TEXT,
    category_ids TEXT,
    is_active INTEGER DEFAULT 1,
    terms_accepted_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS loyalty_ledger (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    customer_id TEXT NOT NULL,
    bill_id INTEGER,
    type TEXT NOT NULL,
    amount REAL NOT NULL,
    description TEXT,
    expires_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
`;

/**
 * Orders, their lines and bills have integer AUTOINCREMENT ids, which are not reused after a
 * delete, while tables, users and customers have text ids. Lines store the product's name and unit
 * price, so a later catalog edit leaves past sales unchanged. INTEGER affinity on quantity does
 * not round: 1.5 is stored as 1.5. orders.customer_id and bills.customer_id have no foreign key,
 * which lets the customer merge delete duplicates before it moves their orders. A table's
 * reservation does have one, and is cleared when its customer is deleted. An order may have
 * several bills, as order_id is not unique.
 */
const SALES = `
  CREATE TABLE IF NOT EXISTS tables (
    id TEXT PRIMARY KEY,
    number TEXT NOT NULL UNIQUE,
    capacity INTEGER DEFAULT 4,
    status TEXT DEFAULT 'available',
    floor TEXT,
    section TEXT,
    position_x REAL,
    position_y REAL,
    kitchen_station_id TEXT,
    is_active INTEGER DEFAULT 1,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    reservation_customer_id TEXT REFERENCES customers(id) ON DELETE SET NULL
  );
  CREATE TABLE IF NOT EXISTS orders (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    order_number TEXT UNIQUE NOT NULL,
    table_id TEXT,
    customer_id TEXT,
    user_id TEXT REFERENCES users(id),
    type TEXT DEFAULT 'takeaway',
    delivery_address TEXT DEFAULT NULL,
    expected_payment_method TEXT DEFAULT NULL,
    delivery_note TEXT DEFAULT NULL,
    guest_count INTEGER,
    special_instructions TEXT,
    packaging_charge REAL DEFAULT 0,
    delivery_charge REAL DEFAULT 0,
    service_charge REAL DEFAULT 0,
    charges_breakdown TEXT,
    status TEXT DEFAULT 'pending',
    subtotal REAL DEFAULT 0,
    tax_amount REAL DEFAULT 0,
    tax_breakdown TEXT,
    tax_snapshot TEXT DEFAULT NULL,
    packaging_tax_category_id TEXT DEFAULT NULL,
    delivery_tax_category_id TEXT DEFAULT NULL,
    service_charge_tax_category_id TEXT DEFAULT NULL,
    discount_amount REAL DEFAULT 0,
    discount_type TEXT,
    discount_value REAL,
    discount_reason TEXT,
    round_off REAL DEFAULT 0,
    total REAL DEFAULT 0,
    cooking_started_at TEXT,
    ready_at TEXT,
    served_at TEXT,
    completed_at TEXT,
    cancelled_at TEXT,
    cancellation_reason TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_orders_status ON orders (status);
  CREATE INDEX IF NOT EXISTS idx_orders_created ON orders (created_at);
  CREATE INDEX IF NOT EXISTS idx_orders_user ON orders (user_id);
  CREATE TABLE IF NOT EXISTS order_items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    order_id INTEGER NOT NULL REFERENCES orders(id),
    product_id TEXT NOT NULL,
    product_name TEXT NOT NULL,
    product_sku TEXT,
    unit_price REAL NOT NULL,
    quantity INTEGER NOT NULL DEFAULT 1,
    inventory_deducted_quantity REAL NOT NULL DEFAULT 0,
    inventory_product_id TEXT DEFAULT NULL,
    subtotal REAL NOT NULL,
    tax_amount REAL DEFAULT 0,
    tax_breakdown TEXT,
    tax_snapshot TEXT DEFAULT NULL,
    tax_type TEXT,
    discount_amount REAL DEFAULT 0,
    total REAL NOT NULL,
    variant_selection TEXT,
    modifier_selection TEXT,
    addons TEXT,
    special_instructions TEXT,
    status TEXT DEFAULT 'pending',
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_order_items_order ON order_items (order_id);
  CREATE TABLE IF NOT EXISTS bills (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_number TEXT UNIQUE NOT NULL,
    order_id INTEGER NOT NULL REFERENCES orders(id),
    customer_id TEXT,
    subtotal REAL DEFAULT 0,
    tax_amount REAL DEFAULT 0,
    tax_breakdown TEXT,
    tax_snapshot TEXT DEFAULT NULL,
    discount_amount REAL DEFAULT 0,
    discount_type TEXT,
    discount_value REAL,
    discount_reason TEXT,
    delivery_charge REAL DEFAULT 0,
    packaging_charge REAL DEFAULT 0,
    service_charge REAL DEFAULT 0,
    charges_breakdown TEXT,
    round_off REAL DEFAULT 0,
    total REAL DEFAULT 0,
    paid_amount REAL DEFAULT 0,
    balance REAL DEFAULT 0,
    payment_status TEXT DEFAULT 'unpaid',
    payment_details TEXT,
    paid_at TEXT,
    printed_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_bills_order ON bills (order_id);
`;

/**
 * kitchen_stations refers to printers before that table is created, which SQLite allows: it looks
 * up the parent table when rows are written, not when the child is declared. With foreign keys
 * enforced, deleting a printer leaves its stations in place with printer_id set to NULL. Settings
 * are one text value per key, so numbers and flags are stored as strings.
 */
const CONFIGURATION = `
  CREATE TABLE IF NOT EXISTS settings (
    key TEXT PRIMARY KEY,
    value TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS kitchen_stations (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    category_ids TEXT,
    printer_id TEXT REFERENCES printers(id) ON DELETE SET NULL,
    printer_ip TEXT,
    printer_port INTEGER DEFAULT 9100,
    printer_name TEXT,
    is_active INTEGER DEFAULT 1,
    sort_order INTEGER DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS kds_pairing_tokens (
    id TEXT PRIMARY KEY,
    token TEXT UNIQUE NOT NULL,
    station_id TEXT,
    expires_at TEXT NOT NULL,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS printers (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    connection_type TEXT NOT NULL CHECK (connection_type IN ('network', 'usb', 'webusb')),
    ip_address TEXT,
    port INTEGER DEFAULT 9100,
    is_default INTEGER DEFAULT 0,
    cash_drawer_pulse_enabled INTEGER NOT NULL DEFAULT 0,
    paper_width TEXT DEFAULT '80mm',
    text_size TEXT NOT NULL DEFAULT 'normal' CHECK (text_size IN ('normal', 'large', 'extra_large')),
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
`;

/** The first 25 tables. Those that an early release already made stay as they are; later steps bring them up to date. */
export function createSchema(db: Database): void {
  // The order matters little for foreign keys but does for indexes, since CREATE INDEX fails if
  // its table or column is missing. A table kept from an early release must therefore already have
  // the columns indexed here, such as orders.user_id for idx_orders_user. Each script holds
  // several statements, which exec can run in one call whereas a prepared statement holds just
  // one.
  for (const script of [CATALOG, CATEGORY_ADDON_GROUPS, PEOPLE, SALES, CONFIGURATION, STATION_USERS, TAX_PACK_TABLES]) {
    db.exec(script);
  }
}
