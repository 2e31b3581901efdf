/*
 * Checks what the migrations produce: the contents of a new database, the equality of schemas
 * reached by different routes, and the behaviour of the stored triggers. Databases are built at a
 * chosen version, altered with SQL where a case needs it, and then brought to the latest version.
 * The route tests compare the resulting definitions with those of a database built directly at the
 * latest version. The trigger tests change rows and read the search indexes, queue and tombstones
 * that the triggers maintain.
 */
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { LATEST_SCHEMA_VERSION, MIGRATIONS } from '../../src/db/migrations/registry.ts';
import { migrateReference } from '../../src/db/migrations/runner.ts';
import { allColumns } from '../../src/db/migrations/schema-edits.ts';
import { getSchemaDefinitions } from '../../src/db/schema/definitions.ts';
import { databaseAt, rows, settingsOf, upgraded } from './schema-history.ts';

/**
 * Virtual tables are counted, but the shadow tables SQLite keeps behind them have a type of their
 * own and drop out, as do views and SQLite's internal tables.
 */
const TABLES = "SELECT name FROM pragma_table_list WHERE type IN ('table', 'virtual') AND name NOT LIKE 'sqlite%'";

describe('a new database', () => {
  it('has its tables, triggers, seeds and built-in tax pack', () => {
    const db = databaseAt(LATEST_SCHEMA_VERSION);
    expect(rows(db, TABLES)).toHaveLength(89);
    expect(rows(db, "SELECT name FROM sqlite_master WHERE type = 'trigger'")).toHaveLength(15);
    expect(allColumns(db, 'order_items')).not.toContain('addons');

    // The device secret is matched only by its shape, so the hash is worked out from the value
    // just read: `pos_` and the first 40 hex digits of the secret's SHA-256.
    const settings = settingsOf(db);
    expect(settings).toMatchObject({
      bill_template: '{"source":"core","id":"classic"}',
      telemetry_enabled: 'true',
      sequence_repair_pending: '1',
      diagnostics_transmission_enabled: 'false',
      loyalty_enabled: 'true',
      cloud_server_url: 'https://cloud.dunmere.invalid',
      cloud_device_secret: expect.stringMatching(/^[\w-]{43}$/),
      cloud_pos_hash: `pos_${createHash('sha256').update(`${settings.cloud_device_secret}`).digest('hex').slice(0, 40)}`,
    });
    // These settings must have no entry at all; one with an empty value would fail too.
    for (const key of [
      'country',
      'loyalty_redemption_rate',
      'cash_drawer_pulse_enabled',
      'diagnostics_consent_change_id',
    ]) {
      expect(settings).not.toHaveProperty(key);
    }
    expect(rows(db, 'SELECT active_version_id, status FROM country_packs')).toEqual([
      ['local-generic@1.0.0', 'active'],
    ]);
    expect(rows(db, 'SELECT id FROM tax_categories')).toHaveLength(6);
    // A single audit entry means that the bundled pack was installed once.
    expect(rows(db, 'SELECT action FROM tax_config_audit')).toEqual([['install_bundled_pack']]);
  });

  it('starts with 25 tables and the cloud outbox, and has the kitchen index from version 121', () => {
    const db = databaseAt(1);
    expect(rows(db, TABLES)).toHaveLength(26);
    expect(allColumns(db, 'order_items')).toContain('addons');
    // The same database is taken on from version 1, first to just before the step that adds the
    // index and then through it.
    migrateReference(db, 120);
    expect(getSchemaDefinitions(db).has('index:idx_order_items_active_kds')).toBe(false);
    migrateReference(db, 121);
    expect(getSchemaDefinitions(db).has('index:idx_order_items_active_kds')).toBe(true);
  });
});

describe('every road ends at the same schema', () => {
  // Built afresh for each comparison, so no test can alter the reference of another.
  const latest = () => getSchemaDefinitions(databaseAt(LATEST_SCHEMA_VERSION));

  it('stopping at each version and running its step twice', () => {
    const db = databaseAt(0);
    for (const { version, up } of MIGRATIONS) {
      migrateReference(db, version);
      // `migrateReference` has just applied this step, so the direct call is its second run on a
      // schema that already has the change. The single audit entry below shows that the tax pack
      // is not installed again.
      up(db);
    }
    expect(getSchemaDefinitions(db)).toEqual(latest());
    expect(rows(db, 'SELECT action FROM tax_config_audit')).toHaveLength(1);
  });

  it('running the whole history over a current database', () => {
    // Setting the version back to 0 makes every step run over tables that are already current. The
    // rows are there to show that no step loses data; the two idempotency rows share a key and
    // differ only in the user.
    const db = upgraded(
      LATEST_SCHEMA_VERSION,
      `
      INSERT INTO users (id, name, password, login_pin_hash) VALUES ('u', 'Ann', 'x', 'hash');
      INSERT INTO order_idempotency VALUES ('u', 'key', 'h', '{}', 't'), ('v', 'key', 'h', '{}', 't');
      PRAGMA user_version = 0`,
    );
    expect(getSchemaDefinitions(db)).toEqual(latest());
    expect(rows(db, 'SELECT login_pin_hash FROM users')).toEqual([['hash']]);
    expect(rows(db, 'SELECT user_id FROM order_idempotency')).toEqual([['u'], ['v']]);
  });

  it('from the narrower tables of an early release', () => {
    // Each table maps to the columns taken from it, separated by spaces. `kitchen_stations:
    // 'printer_id'` becomes `ALTER TABLE kitchen_stations DROP COLUMN printer_id;`.
    const lacking = {
      users: 'pin_hash terms_accepted_at',
      tables: 'is_active reservation_customer_id',
      customers: 'country_code tag_counts',
      kitchen_stations: 'printer_id',
      printers: 'cash_drawer_pulse_enabled text_size',
      addon_groups: 'allow_multiple_quantities',
      addons: 'tax_category_id tax_behavior inherit_parent_tax_category',
      products:
        'cb_percent tags tax_category_id tax_behavior sale_unit allow_fractional_quantity weight_precision inventory_product_id inventory_deduction_quantity',
      orders:
        'delivery_address expected_payment_method delivery_note service_charge charges_breakdown tax_snapshot packaging_tax_category_id delivery_tax_category_id service_charge_tax_category_id',
      order_items: 'inventory_deducted_quantity inventory_product_id tax_snapshot',
      bills: 'tax_snapshot service_charge charges_breakdown',
      country_packs: 'disclaimer_acknowledged_at disclaimer_acknowledged_by',
    };
    const drops = Object.entries(lacking).flatMap(([table, columns]) =>
      columns.split(' ').map((column) => `ALTER TABLE ${table} DROP COLUMN ${column};`),
    );
    // Besides the dropped columns, four tables go and two columns come that version 1 does not
    // have. The steps must cope with both and still end at the reference schema.
    const db = upgraded(
      1,
      `${drops.join('')}
      DROP TABLE station_users; DROP TABLE category_addon_groups; DROP TABLE cloud_sync_outbox; DROP TABLE tax_rules;
      ALTER TABLE customers ADD COLUMN loyalty_points INTEGER;
      ALTER TABLE printers ADD COLUMN usb_device_path TEXT;
      INSERT INTO products (id, name, price) VALUES ('tea', 'Tea', 2.5)`,
    );
    expect(getSchemaDefinitions(db)).toEqual(latest());
    // The product was inserted before the upgrade, while `inventory_deduction_quantity` did not
    // exist, so its 1 comes from the migration.
    expect(rows(db, 'SELECT id, price, inventory_deduction_quantity FROM products')).toEqual([['tea', 2.5, 1]]);
  });

  it('from the other edition, which skipped purchasing and Telegram', () => {
    // A database at 116 that claims to be at 119 never runs steps 117 to 119 by number. Whatever
    // they add to the schema must therefore come from a later step.
    expect(getSchemaDefinitions(upgraded(116, 'PRAGMA user_version = 119'))).toEqual(latest());
  });
});

describe('stored triggers', () => {
  // Bob has no phone, and the order names no customer, so an order item can be tied to Ann only
  // through the loyalty rows that a test adds.
  const SALE = `
    INSERT INTO customers (id, name, phone) VALUES ('ann', 'Ann Lee', '+996 700-123456'), ('bob', 'Bob', NULL);
    INSERT INTO orders (id, order_number) VALUES (1, 'ORD-0042');
    INSERT INTO order_items (id, order_id, product_id, product_name, unit_price, subtotal, total)
    VALUES (7, 1, 'tea', 'Tea', 1, 1, 1);`;

  it('index the rows that were there, and follow later changes', () => {
    // The rows exist before the upgrade, so the first searches test the filling of the index and
    // the later ones its triggers.
    const db = upgraded(114, SALE);
    // The inner quotes make the text one phrase. It may match inside a word or across a space, as
    // `n le` does in `Ann Lee`, and `700123` is found although the stored phone has a hyphen after
    // 700.
    const found = (index: string, text: string) =>
      rows(db, `SELECT rowid FROM ${index}_search_fts('"${text}"')`).length;
    expect([found('orders', '004'), found('customers', 'n le'), found('customers', '700123')]).toEqual([1, 1, 1]);
    db.exec("UPDATE orders SET order_number = 'X-777'; UPDATE customers SET phone = '+15551' WHERE id = 'ann'");
    // The old text must be gone as well as the new text found, or searches would return rows that
    // no longer match.
    expect([found('orders', '004'), found('customers', '700123')]).toEqual([0, 0]);
    expect([found('orders', '777'), found('customers', '555')]).toEqual([1, 1]);
    db.exec('DELETE FROM orders; DELETE FROM customers');
    expect([found('orders', '777'), found('customers', '555')]).toEqual([0, 0]);
  });

  // Revision 2 means that the change touched the queued row, and 1 that it left it alone. Updates
  // that assign the same value, or alter only a stamp quantity, must not count.
  it.each([
    ["INSERT INTO loyalty_ledger (customer_id, type, amount) VALUES ('ann', 'credit', 1)", 2],
    ["UPDATE loyalty_ledger SET description = 'x'", 2],
    ['DELETE FROM loyalty_ledger', 2],
    ["INSERT INTO loyalty_stamp_events (customer_id, kind, quantity, created_at) VALUES ('ann', 'adjust', 1, 't')", 2],
    ["DELETE FROM loyalty_stamp_events WHERE kind = 'earn'", 2],
    ["UPDATE order_items SET status = 'voided'", 2],
    ["UPDATE orders SET status = 'cancelled'", 2],
    ["UPDATE customers SET phone = '+15551' WHERE id = 'ann'", 2],
    ['UPDATE orders SET status = status; UPDATE order_items SET status = status', 1],
    ['UPDATE customers SET phone = phone; UPDATE loyalty_stamp_events SET quantity = 2', 1],
  ])('leave the wallet-card queue after "%s" at revision %i', (change, rev) => {
    // Item 7 carries two stamp events for Ann, so voiding it or cancelling its order reaches her
    // twice over, yet the revision may rise only from 1 to 2.
    const db = upgraded(
      142,
      `${SALE}
      INSERT INTO loyalty_ledger (customer_id, type, amount) VALUES ('ann', 'credit', 5);
      INSERT INTO loyalty_stamp_events (customer_id, kind, quantity, order_item_id, created_at)
      VALUES ('ann', 'earn', 1, 7, 't'), ('ann', 'redeem', 1, 7, 't')`,
    );
    db.exec(`INSERT INTO wallet_card_sync_queue VALUES ('ann', 'old', 1, 3, 'old', 'phone_invalid'); ${change}`);
    // A touched row gets new times and its 3 goes back to 0, while `phone_invalid` stays. An
    // untouched row keeps every value.
    const time = rev === 1 ? 'old' : expect.stringMatching(/T.*\.\d{3}Z$/);
    expect(rows(db, 'SELECT * FROM wallet_card_sync_queue')).toEqual([
      ['ann', time, rev, rev === 1 ? 3 : 0, time, 'phone_invalid'],
    ]);
  });

  it('remember a number that was given up, and queue a customer who had none', () => {
    const db = upgraded(142, SALE);
    // Appending the row id gives each customer a different number. Ann's old number is recorded,
    // whereas Bob's NULL leaves nothing to record but still puts him in the queue.
    db.exec("UPDATE customers SET phone = '+1555' || rowid");
    expect(rows(db, 'SELECT phone FROM wallet_card_phone_tombstones')).toEqual([['+996 700-123456']]);
    expect(rows(db, 'SELECT customer_id FROM wallet_card_sync_queue ORDER BY 1')).toEqual([['ann'], ['bob']]);
  });

  it('drop the customer of a reservation with the status', () => {
    const db = databaseAt(LATEST_SCHEMA_VERSION);
    db.exec(`
      INSERT INTO tables (id, number, status, reservation_customer_id)
      VALUES ('a', '1', 'reserved', 'ann'), ('b', '2', 'reserved', 'bob');
      UPDATE tables SET status = CASE id WHEN 'a' THEN 'occupied' ELSE 'reserved' END`);
    expect(rows(db, 'SELECT reservation_customer_id FROM tables ORDER BY id')).toEqual([[null], ['bob']]);
  });
});
