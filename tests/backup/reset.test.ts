import { existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { getLastLocalBackupAt } from '../../src/backup/local/folder.ts';
import { resetDatabaseForCurrencyChange } from '../../src/backup/reset/currency.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { startCloudLink } from '../../src/links/cloud/service.ts';
import { getPendingCurrencyReset } from '../../src/shop/setup/currency-reset-marker.ts';
import { backupFolder, leftovers, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { createMenu } from '../support/menu.ts';
import { column, rows } from '../support/rows.ts';
import { setupRequest } from '../support/shop.ts';

const shop = useBackupShop({ prepare: ({ owner }) => createMenu(owner) });

const TO_EURO = { ...WITH_PIN, currency: ' eur ', current_currency: 'USD', confirmation_phrase: 'CHANGE TO EUR' };
const changeCurrency = (changes = {}) => shop.owner.post('/api/db-tools/currency-reset', { ...TO_EURO, ...changes });
const wipe = (confirmation_phrase: string) =>
  shop.owner.post('/api/db-tools/initialize', { ...WITH_PIN, confirmation_phrase });

it('wipes all but the owner’s two refusals, and ends every session', async () => {
  upsertSettings({
    local_backup_enabled: 'false',
    support_remote_access: 'declined',
    support_snapshot_consent: 'granted',
  });
  expect(await wipe('initialize')).toMatchObject({ status: 400, body: { error: 'Type "INITIALIZE" to confirm' } });

  const answer = await wipe('INITIALIZE').ok();
  expect(answer).toEqual({
    success: true,
    backupPath: expect.any(String),
    cleanupPending: false,
    localBackupFailed: false,
  });
  expect(existsSync(answer.backupPath)).toBe(true);
  expect(column('SELECT id FROM users UNION ALL SELECT id FROM products')).toEqual([]);
  const settings = ['local_backup_enabled', 'support_remote_access', 'support_snapshot_consent'];
  expect(settings.map((key) => getSettingValue(key))).toEqual(['false', 'declined', null]);
  expect([getLastLocalBackupAt(), leftovers()]).toEqual([null, []]);
  expect((await shop.owner.get('/api/db/tables')).status).toBe(401);
  await shop.anonymous.post('/api/auth/setup/initialize', setupRequest()).ok();
});

it.each([
  ['wipe', () => wipe('INITIALIZE')],
  ['change of currency', () => changeCurrency()],
])('leaves telemetry and the cloud off after a %s, and the next start keeps the new choice', async (_name, reset) => {
  await reset().ok();
  const flags = ['sync', 'orders', 'reports', 'command_polling'].map((name) => `cloud_${name}_enabled`);
  const consents = ['telemetry_enabled', 'anonymous_data_consent', 'diagnostics_consent'];
  expect([...flags, ...consents].map((key) => getSettingValue(key)).join()).toBe('0,0,0,0,false,false,false');

  await shop.anonymous.post('/api/auth/setup/initialize', setupRequest({ product_analytics_level: 'full' })).ok();
  startCloudLink();
  expect(getSettingValue('telemetry_enabled')).toBe('true');
});

it('keeps the menu through a change of currency, without amounts, stock, suppliers or dangling links', async () => {
  getDatabase().exec(`PRAGMA foreign_keys = OFF;
    INSERT INTO suppliers (id, name) VALUES ('s', 'Mill');
    UPDATE products SET supplier_id = 's', last_pack_cost_cents = 900, pack_size = 6;
    UPDATE product_variants SET supplier_id = 's', last_pack_cost_cents = 900;
    UPDATE products SET category_id = 'gone', inventory_product_id = (SELECT id FROM products WHERE name = 'Beans') WHERE name = 'Coffee';
    INSERT INTO addons (id, addon_group_id, name) VALUES ('orphan', 'gone', 'Orphan');
    PRAGMA foreign_keys = ON`);
  expect(await shop.owner.get('/api/db-tools/currency-reset-impact').ok()).toMatchObject({
    currentCurrency: 'USD',
    products: 6,
    addons: 3,
  });

  expect(await changeCurrency().ok()).toMatchObject({
    currency: 'EUR',
    cleanupPending: false,
    localBackupFailed: false,
  });
  const blank = { price: 0, stock_quantity: 0, supplier_id: null, last_pack_cost_cents: null };
  expect(rows('SELECT * FROM products')).toMatchObject(Array(6).fill({ ...blank, cost: 0, pack_size: 6 }));
  expect(rows('SELECT * FROM product_variants')).toMatchObject(Array(2).fill({ ...blank, online_price: null }));
  expect(rows('SELECT price, stock_quantity FROM addons')).toEqual(Array(2).fill({ price: 0, stock_quantity: 0 }));
  expect(
    rows('SELECT p.category_id, base.name FROM products p JOIN products base ON base.id = p.inventory_product_id'),
  ).toEqual([{ category_id: null, name: 'Beans' }]);
  expect(rows('SELECT * FROM addon_group_product')).toHaveLength(2);
  expect(column('SELECT id FROM inventory_movements UNION ALL SELECT id FROM users')).toEqual([]);
  expect(getPendingCurrencyReset()).toEqual({ country: 'US', currency: 'EUR', timezone: 'America/New_York' });
  expect([getSettingValue('currency_symbol'), getLastLocalBackupAt()]).toEqual(['€', '2026-03-10T12:00:00.000Z']);
});

it('refuses a change of currency before anything is written', async () => {
  const stale = 'The active currency changed. Reload settings and try again.';
  for (const [changes, status, error] of [
    [{ currency: 'XTS' }, 400, 'Invalid or unsupported currency'],
    [{ currency: 'usd' }, 409, 'The selected currency is already active'],
    [{ current_currency: 'usd' }, 409, stale],
    [{ confirmation_phrase: 'CHANGE TO eur' }, 400, 'Type "CHANGE TO EUR" to confirm'],
  ] as const) {
    expect(await changeCurrency(changes)).toMatchObject({ status, body: { error } });
  }
  await expect(resetDatabaseForCurrencyChange('EUR', 'GBP')).rejects.toMatchObject({ code: 'ERR_CURRENCY_CHANGED' });
  upsertSettings({ country: 'ZZ' });
  expect(await changeCurrency()).toMatchObject({ status: 500, body: { error: 'Currency reset failed' } });
  expect([backupFolder(), leftovers()]).toEqual([[], []]);
});

it('puts the shop back when the menu does not fit the fresh database', async () => {
  getDatabase().exec("PRAGMA ignore_check_constraints = ON; UPDATE products SET sale_unit = 'barrel'");
  expect((await changeCurrency()).status).toBe(500);
  expect([getSettingValue('currency'), column('SELECT MAX(price) FROM products'), leftovers()]).toEqual([
    'USD',
    [20],
    [],
  ]);
  await shop.owner.get('/api/auth/me').ok();
});
