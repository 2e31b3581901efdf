import bcrypt from 'bcrypt';
import { describe, expect, it } from 'vitest';
import { migrateReference } from '../../src/db/migrations/runner.ts';
import { allColumns } from '../../src/db/migrations/schema-edits.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { databaseAt, rows, settingsOf, upgraded } from './schema-history.ts';

const setting = (key: string, value: string, at = '2024-01-01 00:00:00') =>
  `INSERT OR REPLACE INTO settings VALUES ('${key}', '${value}', '${at}');`;

const bill = (id: number, payments: unknown) =>
  `INSERT INTO bills (id, bill_number, order_id, payment_details)
   VALUES (${id}, 'B${id}', 1, '${typeof payments === 'string' ? payments : JSON.stringify(payments)}');`;

const line = (id: number, addons: string) =>
  `INSERT INTO order_items (id, order_id, product_id, product_name, unit_price, subtotal, total, addons, created_at)
   VALUES (${id}, 1, 'tea', 'Tea', 1, 1, 1, '${addons}', '2024-05-01T10:20:30.123Z');`;

describe('staff', () => {
  it('hashes plain PINs and shuts off only the demo accounts that kept their password', () => {
    const db = upgraded(
      1,
      `INSERT INTO users (id, name, password, pin) VALUES
      ('user-demo-cashier', 'A', '${bcrypt.hashSync('kiwi60718', 4)}', '0417'),
      ('user-demo-chef', 'B', '${bcrypt.hashSync('changed', 4)}', '$2b$kept'),
      ('user-demo-manager', 'C', x'00', '')`,
    );
    expect(rows(db, 'SELECT pin, is_active, tokens_valid_after IS NOT NULL FROM users ORDER BY id')).toEqual([
      [null, 0, 1],
      ['$2b$kept', 1, 0],
      ['', 1, 0],
    ]);
    expect(bcrypt.compareSync('0417', String(rows(db, "SELECT pin_hash FROM users WHERE name = 'A'")))).toBe(true);
  });

  it('keeps a waiter’s stations through the rebuild, and then refuses the old role', () => {
    const db = upgraded(
      50,
      `
      PRAGMA ignore_check_constraints = ON;
      INSERT INTO users (id, name, password, role) VALUES ('a', 'A', 'x', 'waiter'), ('b', 'B', 'x', 'chef');
      PRAGMA ignore_check_constraints = OFF;
      INSERT INTO kitchen_stations (id, name) VALUES ('bar', 'Bar');
      INSERT INTO station_users (user_id, station_id) VALUES ('a', 'bar')`,
    );
    expect(rows(db, 'SELECT role, station_assignments_configured FROM users ORDER BY id')).toEqual([
      ['server', 1],
      ['chef', 0],
    ]);
    expect(db.pragma('foreign_key_check')).toEqual([]);
    expect(() => db.exec("UPDATE users SET role = 'waiter'")).toThrow('CHECK');
  });
});

describe('customers', () => {
  it('merges those who share a number into the earliest, with their history', () => {
    const db = upgraded(
      21,
      `
      INSERT INTO customers (id, name, phone, email, notes, created_at) VALUES
        ('a-late', 'A', '+91 98765-43210', 'late@example.com', 'Late', '2024-02-01'),
        ('b-first', 'B', '098765 43210', '', 'First', '2024-01-01'),
        ('c-raw', 'C', '12', NULL, NULL, '2024-01-01'),
        (NULL, 'No id', '9876543210', NULL, NULL, '2023-01-01'),
        ('d-first', 'D', '9876500000', NULL, NULL, '2024-01-01'),
        ('e-late', 'E', '+919876500000', NULL, NULL, '2024-02-01');
      INSERT INTO orders (id, order_number, customer_id) VALUES
        (1, 'O1', 'a-late'), (2, 'O2', 'c-raw'), (3, 'O3', 'e-late'), (4, 'O4', NULL);
      INSERT INTO bills (bill_number, order_id, customer_id) VALUES ('B1', 1, 'a-late');
      INSERT INTO held_orders (id, table_id, items, customer_id) VALUES ('h', 't', '[]', 'a-late');
      INSERT INTO loyalty_ledger (customer_id, type, amount) VALUES ('a-late', 'credit', 5)`,
    );
    expect(rows(db, 'SELECT id, phone, email, notes FROM customers ORDER BY id')).toEqual([
      ['b-first', '+919876543210', 'late@example.com', 'First'],
      ['c-raw', '12', null, null],
      ['d-first', '+919876500000', null, null],
    ]);
    expect(rows(db, 'SELECT customer_id FROM orders ORDER BY id').flat()).toEqual([
      'b-first',
      'c-raw',
      'd-first',
      null,
    ]);
    for (const table of ['bills', 'held_orders', 'loyalty_ledger']) {
      expect(rows(db, `SELECT customer_id FROM ${table}`)).toEqual([['b-first']]);
    }
  });

  it('leaves raw a number that on the second pass would become another customer’s', () => {
    const db = upgraded(
      23,
      `${setting('country', 'KG')}
      INSERT INTO customers (id, name, phone)
      VALUES ('a', 'A', '+996700123456'), ('b', 'B', '0700123456'), ('c', 'C', '996700123457')`,
    );
    expect(rows(db, 'SELECT phone FROM customers ORDER BY id').flat()).toEqual([
      '+996700123456',
      '0700123456',
      '+996700123457',
    ]);
  });

  it('dates a birthday from the last edit', () => {
    const db = upgraded(
      129,
      `INSERT INTO customers (id, name, birthday, updated_at)
      VALUES ('a', 'A', '1990-01-01', 'edited'), ('b', 'B', NULL, 'edited')`,
    );
    expect(rows(db, 'SELECT birthday_set_at FROM customers ORDER BY id')).toEqual([['edited'], [null]]);
  });
});

describe('orders', () => {
  it('moves add-ons into rows, and ISO times into the stored form', () => {
    const addons = [
      { id: 'milk', name: 'Milk', price: 0.5, quantity: 2.7 },
      { id: 'gone', name: 'Ice', quantity: 0 },
      { price: 1 },
      null,
    ];
    const db = upgraded(
      24,
      `INSERT INTO addons (id, addon_group_id, name) VALUES ('milk', 'g', 'Milk');
      ${line(1, JSON.stringify(addons))} ${line(2, 'null')} ${line(3, '[]')}
      UPDATE order_items SET updated_at = '2024-05-01 10:20:30.123'`,
    );
    expect(rows(db, 'SELECT addon_id, addon_name, price, quantity, created_at FROM order_item_addons')).toEqual([
      ['milk', 'Milk', 0.5, 2, '2024-05-01 10:20:30'],
      [null, 'Ice', 0, 1, '2024-05-01 10:20:30'],
    ]);
    expect(rows(db, 'SELECT DISTINCT created_at, updated_at FROM order_items')).toEqual([
      ['2024-05-01 10:20:30', '2024-05-01 10:20:30.123'],
    ]);
    expect(allColumns(db, 'order_items')).not.toContain('addons');
  });

  it.each(['[{broken', '[{"price":1}]'])('keeps the old column for the add-on text %s', (text) => {
    const db = upgraded(29, line(1, text) + line(2, '[{"name":"Ice"}]'));
    expect(rows(db, 'SELECT addons FROM order_items WHERE id = 1')).toEqual([[text]]);
    expect(rows(db, 'SELECT order_item_id FROM order_item_addons')).toEqual([[2]]);
  });

  it('gives ids to tables and categories that have none', () => {
    const db = upgraded(11, "INSERT INTO tables (number) VALUES ('1'); INSERT INTO categories (name) VALUES ('Tea')");
    expect(rows(db, 'SELECT tables.id, categories.id FROM tables, categories')).toEqual([['tbl-1', 'cat-1']]);
  });
});

describe('payments', () => {
  it('leaves a reference with its first bill, apart for each method, and records the clash', () => {
    const db = upgraded(
      48,
      bill(1, [
        { method: 'card', transaction_id: 'T', timestamp: 't1' },
        { method: 'cash', transaction_id: ' ' },
      ]) +
        bill(2, { method: 'card', transaction_id: 'T', timestamp: 't2' }) +
        bill(3, [{ method: 'wallet', transaction_id: 'T', timestamp: 't3' }]) +
        bill(4, '{broken'),
      49,
    );
    const conflicts = () => rows(db, 'SELECT bill_id, created_at FROM payment_transaction_ref_conflicts');
    const references = () => rows(db, 'SELECT method, bill_id FROM payment_transaction_refs ORDER BY method');
    expect(conflicts()).toEqual([['2', 't1']]);
    migrateReference(db, 51);
    expect(references()).toEqual([['card', '1']]);
    migrateReference(db, 52);
    expect(references()).toEqual([
      ['card', '1'],
      ['wallet', '3'],
    ]);
    expect(conflicts()).toEqual([
      ['2', 't1'],
      ['1', 't1'],
      ['3', 't3'],
      ['2', 't2'],
    ]);
  });

  it('finds the owners of replay records where it can', () => {
    const db = upgraded(
      52,
      `
      INSERT INTO orders (id, order_number, user_id) VALUES (1, 'O1', 'ann'); ${bill(1, [])}
      INSERT INTO payment_idempotency VALUES ('a', '1', 'h', '{}', 't'), ('b', '9', 'h', '{}', 't');
      INSERT INTO order_idempotency VALUES ('a', 'h', '{"order":{"user_id":7}}', 't'), ('b', 'h', '{broken', 't')`,
    );
    const owners = (table: string) => rows(db, `SELECT user_id FROM ${table} ORDER BY idempotency_key`).flat();
    expect(owners('payment_idempotency')).toEqual(['ann', 'legacy']);
    expect(owners('order_idempotency')).toEqual(['7', 'legacy']);
  });

  it('files the references of UPI payments under the new method, so that they cannot be used again', () => {
    const paidBy = (method: string) => [{ method, transaction_id: 'T' }];
    const db = upgraded(48, bill(1, paidBy('upi')) + bill(2, paidBy('card')));
    expect(rows(db, 'SELECT method, bill_id FROM payment_transaction_refs ORDER BY bill_id')).toEqual([
      ['custom:1', '1'],
      ['card', '2'],
    ]);
  });

  it('keeps UPI as a method only for a store that used it', () => {
    const db = upgraded(
      57,
      bill(1, [{ method: 'upi' }, { method: 'cash' }]) + bill(2, { method: 'Upi' }) + bill(3, '{upi'),
    );
    expect(rows(db, 'SELECT id, name, sort_order FROM payment_methods')).toEqual([[1, 'UPI', 10]]);
    expect(rows(db, 'SELECT payment_details FROM bills').flat()).toEqual([
      '[{"method":"UPI","payment_method_id":1},{"method":"cash"}]',
      '{"method":"UPI","payment_method_id":1}',
      '{upi',
    ]);
    expect(rows(upgraded(57, bill(1, [{ method: 'cash' }])), 'SELECT id FROM payment_methods')).toEqual([]);
  });
});

describe('stock', () => {
  it('opens the ledger in the owner’s name and records what lines took', () => {
    const db = upgraded(
      29,
      `${line(1, '')}
      INSERT INTO users (id, name, password, role) VALUES ('a', 'A', 'x', 'chef'), ('z', 'Z', 'x', 'owner');
      INSERT INTO products (id, name, track_inventory, stock_quantity) VALUES ('tea', 'Tea', 1, 3.5), ('pie', 'Pie', 1, 0)`,
    );
    expect(
      rows(
        db,
        'SELECT product_id, quantity_delta, stock_after, reference_type, actor_user_id FROM inventory_movements',
      ),
    ).toEqual([['tea', 3.5, 3.5, 'opening_balance', 'z']]);
    expect(rows(db, 'SELECT inventory_deducted_quantity FROM order_items')).toEqual([[1]]);
  });

  it.each([
    ['no region', '', 0.025, 3],
    ['yen', setting('country', 'JP'), 2.5, 300],
    ['dinars', setting('country', 'KW') + setting('currency', 'KWD'), 0.0025, 0.3],
  ])('derives unit costs from pack prices in %s', (_, region, beans, cups) => {
    const db = upgraded(
      119,
      `${region} INSERT INTO supplies (id, name, base_unit, pack_size, last_pack_cost_cents)
      VALUES ('a', 'Beans', 'g', 500, 1250), ('b', 'Cups', 'each', NULL, 300), ('c', 'Salt', 'g', 5, NULL)`,
    );
    expect(rows(db, 'SELECT unit_cost FROM supplies ORDER BY id').flat()).toEqual([beans, cups, null]);
  });
});

describe('settings', () => {
  const USER = "INSERT INTO users (id, name, password) VALUES ('u', 'U', 'x');";
  const PRINTERS = `INSERT INTO printers (id, name, connection_type, is_default, cash_drawer_pulse_enabled)
    VALUES ('w', 'A', 'webusb', 1, 0), ('n', 'B', 'network', 0, 1)`;
  const syncPending = {
    diagnostics_consent_sync_pending: 'true',
    diagnostics_consent_change_id: expect.any(String),
    diagnostics_transmission_enabled: 'false',
  };

  it.each([
    ['a seeded cloud switch', 39, setting('cloud_sync_enabled', '0'), { cloud_sync_enabled: '1' }],
    [
      'a chosen cloud switch',
      39,
      setting('cloud_sync_enabled', '0', '2024-01-01T00:00:00Z'),
      { cloud_sync_enabled: '0' },
    ],
    ['a worded cloud flag', 45, setting('cloud_orders_enabled', 'true'), { cloud_orders_enabled: '1' }],
    [
      'a store from before telemetry',
      27,
      "DELETE FROM settings WHERE key = 'telemetry_enabled'",
      { telemetry_enabled: 'false' },
    ],
    [
      'the old tax number',
      56,
      `${setting('gstin', '29A')} DELETE FROM settings WHERE key = 'tax_registration_number'`,
      { tax_registration_number: '29A' },
    ],
    [
      'an old cloud error',
      61,
      setting('cloud_last_error', 'token=abc'),
      { cloud_last_error: 'Cloud service request failed' },
    ],
    [
      'a core template',
      71,
      setting('bill_template', ' Compact '),
      { bill_template: '{"source":"core","id":"compact"}' },
    ],
    [
      'a pack template',
      71,
      `${setting('bill_template', 'gst')} INSERT INTO installed_print_templates VALUES ('gst', '', '', '', '', '', '', '', '', '', '')`,
      { bill_template: '{"source":"pack","id":"gst"}' },
    ],
    ['an unknown template', 71, setting('bill_template', 'gone'), { bill_template: 'gone' }],
    ['the drawer pulse', 79, PRINTERS, { cash_drawer_pulse_enabled: 'true' }],
    [
      'diagnostics never chosen',
      109,
      USER,
      { diagnostics_transmission_enabled: 'true', diagnostics_consent_sync_pending: 'false' },
    ],
    [
      'diagnostics refused',
      109,
      USER + setting('diagnostics_consent', 'false'),
      { ...syncPending, diagnostics_settings_explicit: 'true' },
    ],
    ['diagnostics switched off', 109, USER + setting('diagnostics_settings_explicit', 'true'), syncPending],
  ])('carries over %s', (_, version, script, expected) => {
    expect(settingsOf(upgraded(version, script))).toMatchObject(expected);
  });
});

it('rewrites a receipt template in canonical form only when its checksum holds', () => {
  const loose = JSON.stringify(
    {
      format: 'harbrin-merchant-print-template',
      schemaVersion: 1,
      documentType: 'receipt',
      blocks: [{ kind: 'totals' }],
    },
    null,
    2,
  );
  const canonical =
    '{"blocks":[{"kind":"totals"}],"documentType":"receipt","format":"harbrin-merchant-print-template","schemaVersion":1}';
  const db = databaseAt(72);
  const insert = db.prepare(
    "INSERT INTO merchant_print_templates (id, name, payload_json, previous_payload_json, checksum) VALUES (?, 'T', ?, ?, ?)",
  );
  insert.run('a', loose, loose, sha256Hex(loose));
  insert.run('b', loose, '{broken', sha256Hex(loose));
  insert.run('c', loose, null, 'tampered');
  migrateReference(db);
  expect(rows(db, 'SELECT payload_json, previous_payload_json, checksum FROM merchant_print_templates')).toEqual([
    [canonical, canonical, sha256Hex(canonical)],
    [canonical, '{broken', sha256Hex(canonical)],
    [loose, null, 'tampered'],
  ]);
});

it('carries messages, and the other edition’s attempts, through both rebuilds', () => {
  const db = upgraded(
    95,
    `
    INSERT INTO whatsapp_messages (id, phone_e164, direction, body) VALUES (5, '+1', 'outbound', 'Hello');
    CREATE TABLE whatsapp_message_attempts (id INTEGER PRIMARY KEY, message_id, external_message_id, created_at);
    INSERT INTO whatsapp_message_attempts VALUES (1, 5, 'x', 't'), (2, 5, 'x', 't'), (3, 6, 'orphan', 't')`,
  );
  expect(rows(db, 'SELECT id, body, cash_closure_id FROM whatsapp_messages')).toEqual([[5, 'Hello', null]]);
  expect(rows(db, 'SELECT id FROM whatsapp_message_attempts')).toEqual([[1]]);
  expect(db.pragma('foreign_key_check')).toEqual([]);
});
