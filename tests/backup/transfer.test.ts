/*
 * Drives the database export and import endpoints through HTTP, then reads rows, settings and
 * files back to see what really happened. A helper builds the import bodies from the tables that a
 * test names, while bodies of the wrong shape are posted directly. The tests go from a redacted
 * export, through a merge that needs no PIN and imports that do need one, to refused or failed
 * imports that must leave the shop unchanged.
 */
import { existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { leftovers, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { addProduct } from '../support/menu.ts';
import { column, rows } from '../support/rows.ts';

const shop = useBackupShop();

/**
 * The PIN is part of this so that an overwrite gets past the 403 and reaches the check under test.
 */
const REPLACING = { ...WITH_PIN, overwrite: true };
const TEA = { id: 'tea', name: 'Tea' };
/**
 * Starts from zero: a delta of 5 leaves 5 in stock. Cases spread this row and change single fields
 * to make the history agree or disagree with the product.
 */
const OPENING = { id: 1, product_id: 'tea', quantity_delta: 5, stock_after: 5, movement_type: 'adjustment' };

/**
 * The four empty tables are the required ones, so a case names only what it is about. A table
 * passed as undefined replaces its default and drops out of the JSON, which is how a missing table
 * is produced. Options are spread beside `data` and so become top-level fields of the request. A
 * null version is sent as null, because a default applies only to undefined.
 */
function importing(tables: object, options: object = {}, schema_version: unknown = String(LATEST_SCHEMA_VERSION)) {
  const data = { settings: [], categories: [], products: [], users: [], ...tables };
  return shop.owner.post('/api/db/import', { data: { schema_version, data }, ...options });
}

it('exports no hash and no secret', async () => {
  await shop.as('manager');
  upsertSettings({ cloud_api_key: 'very secret', wallet_card_key: 'very secret' });
  const { body, bytes, headers } = await shop.owner.get('/api/db/export');
  expect(headers.get('content-disposition')).toBe('attachment; filename="mirel-export-2026-03-10T12-00-00-000Z.json"');
  // Searches the raw bytes, so a leak under any key or table counts. The middle alternative
  // matches the prefixes of bcrypt hashes.
  expect(bytes.toString()).not.toMatch(/very secret|\$2[aby]\$|_fts/);
  expect(body).toMatchObject({ version: 1, app: 'MirelDesktop', schema_version: String(LATEST_SCHEMA_VERSION) });
  expect(body.redacted_fields).toEqual(
    expect.arrayContaining(['table:kds_pairing_tokens', 'settings.jwt_secret', 'users.pin']),
  );
  expect(body.data).not.toHaveProperty('cloud_sync_outbox');
});

it('merges ordinary data for the permission alone, and lets no name or setting through that it should not', async () => {
  await addProduct(shop.owner, { name: 'Coffee' });
  // The movements are listed out of order on purpose: by id, 0 + 5 = 5 and then 5 - 2 = 3, which
  // agrees with the product's stock of 3. The odd column and table names must be passed over
  // without failing the rows around them.
  const answer = await importing({
    products: [{ ...TEA, sku: 7, stock_quantity: 3, 'name) VALUES (1); DROP TABLE users; --': 1, unknown: 1 }],
    inventory_movements: [
      { ...OPENING, id: 9, quantity_delta: -2, stock_after: 3, movement_type: 'sale' },
      { ...OPENING, actor_user_id: 'stranger', reason: 'Opening' },
    ],
    customers: [{ id: 'c', name: 'Cy', phone: '(212) 555-0142', country_code: '+91' }],
    orders: [
      { order_number: 'A', release_status: null },
      { order_number: 'B', status: 'completed' },
    ],
    settings: [
      { key: 'offline_mode', value: 'true' },
      { key: 'wallet_card_url', value: 'x' },
      { key: 'jwt_secret', value: '[REDACTED]' },
    ],
    'users; DROP TABLE users': [{ id: 1 }],
    sqlite_sequence: [{ name: 'orders', seq: 500 }],
  }).ok();

  expect(answer).toMatchObject({
    message: 'Database imported successfully',
    schemaVersionMismatch: false,
    cleanupPending: false,
  });
  expect(existsSync(answer.backup)).toBe(true);
  // Coffee survives because this import merges, and the numeric sku 7 is stored as text.
  expect(rows('SELECT name, sku FROM products ORDER BY name')).toEqual([
    { name: 'Coffee', sku: null },
    { name: 'Tea', sku: '7' },
  ]);
  // The importing owner becomes the actor, while the actor and reason from the file move to the
  // source columns. The sale came without a reason and gets a standard one.
  expect(rows('SELECT * FROM inventory_movements ORDER BY id')).toMatchObject([
    {
      stock_after: 5,
      reference_type: 'import',
      actor_user_id: shop.owner.id,
      source_actor_user_id: 'stranger',
      source_reason: 'Opening',
    },
    { stock_after: 3, reason: 'Imported inventory movement' },
  ]);
  // The file claimed +91 for this number, yet both stored columns say +1.
  expect(rows('SELECT phone, country_code FROM customers')).toEqual([{ phone: '+12125550142', country_code: '+1' }]);
  // A missing status becomes pending, and a null or missing release status becomes released.
  expect(column("SELECT status || ' ' || release_status FROM orders ORDER BY id")).toEqual([
    'pending released',
    'completed released',
  ]);
  expect(getSettingValue('offline_mode')).not.toBe('true');
  expect(getSettingValue('wallet_card_url')).toBeNull();
});

it('asks for the Master PIN for whatever replaces data or lets someone in', async () => {
  const intruder = { id: 'x', name: 'X', password: 'hash', role: 'owner', is_active: 1 };
  // A truthy 1 counts as overwrite, and a version with a leading zero does not pass for the
  // current one although the number is equal. The last call has no data at all, so its 403 shows
  // that the PIN is checked before the format.
  for (const call of [
    importing({}, { overwrite: 1 }),
    importing({}, {}, `0${LATEST_SCHEMA_VERSION}`),
    importing({ users: [intruder] }),
    importing({ role_permission_overrides: [{}] }),
    shop.owner.post('/api/db/import', { overwrite: true }),
  ]) {
    expect(await call).toMatchObject({ status: 403, body: { error: 'Invalid Master PIN' } });
  }

  await addProduct(shop.owner);
  // A null version is reported as 0 and counts as a mismatch. Nothing asks for overwrite here, yet
  // the product added above is gone afterwards.
  const answer = await importing({ users: [intruder] }, WITH_PIN, null).ok();
  expect(answer).toMatchObject({ schemaVersionMismatch: true, importedSchemaVersion: 0 });
  expect(rows('SELECT * FROM products')).toEqual([]);
  // The imported owner claimed to be active but must not be able to sign in, while the session
  // that ran the import goes on working.
  expect(column('SELECT id FROM users WHERE is_active = 1')).toEqual([shop.owner.id]);
  await shop.owner.get('/api/auth/me').ok();
});

it('leaves the shop as it was when it refuses or fails', async () => {
  const cake = await addProduct(shop.owner, { track_inventory: true, stock_quantity: 2 });
  const state = () => ['products', 'categories', 'settings'].map((table) => rows(`SELECT * FROM ${table}`));
  const before = state();
  const categories = [{ id: 'new', name: 'New' }];
  // Each expected text is the status and the start of the message. Row numbers in messages count
  // from zero: in the supplies case a null cost passes as row 0, and -1 is refused as row 1. The
  // cases that end in 500 mostly carry a valid new category beside the bad row, so a category left
  // behind would reveal an incomplete rollback.
  const cases: [tables: object, error: string, options?: object][] = [
    [{ settings: undefined, users: undefined }, '400 Missing required tables: settings, users'],
    [{ products: {} }, '400 Import tables must be arrays: products'],
    [{ product_variants: [{}, { recipe_multiplier: null }] }, '400 product_variants[1].recipe_multiplier must be'],
    [{ supplies: [{ unit_cost: null }, { unit_cost: -1 }] }, '400 supplies[1].unit_cost must be'],
    [{ products: [{ ...TEA, stock_quantity: 5 }] }, '400 Product imports must include inventory movement history'],
    [
      { products: [{ ...TEA, stock_quantity: 4 }], inventory_movements: [OPENING] },
      '400 Product stock must match the latest',
    ],
    [{ inventory_movements: [] }, '400 Overwrite imports cannot replace existing', REPLACING],
    [
      { products: [{ id: cake.id, name: 'Cake', stock_quantity: 0 }] },
      '400 Product stock replacement is missing',
      REPLACING,
    ],
    [{ orders: [{ order_number: 'A', user_id: 'stranger' }] }, '400 Import contains rows linked to user accounts'],
    [{ categories, products: [{ ...TEA, category_id: 'none' }] }, '500 Import failed'],
    [{ categories, products: [{ id: cake.id, name: 'Twin' }] }, '500 Import failed'],
    [{ categories, products: [{ ...TEA, name: ['Tea'] }] }, '500 Import failed'],
    [{ categories, customers: ['no row'] }, '500 Import failed'],
    [{ categories, inventory_movements: [{ ...OPENING, product_id: cake.id }] }, '500 Import failed'],
  ];
  for (const [tables, error, options] of cases) {
    const { status, body } = await importing(tables, options);
    expect(`${status} ${body.error}`).toContain(error);
  }
  expect((await shop.owner.post('/api/db/import', {})).body.error).toBe('Invalid import file format');
  // Compared once after all the cases, since a trace left by any of them would still be there.
  // Foreign key enforcement must be on again, and no working files may remain.
  expect([state(), column('PRAGMA foreign_keys'), leftovers()]).toEqual([before, [1], []]);
});
