import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { databaseRoutes } from '../../src/api/routes/database.ts';
import { databaseToolsRoutes } from '../../src/api/routes/database-tools.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { useBackupShop, WITH_PIN } from '../support/backup.ts';
import { emailOf, MASTER_PIN, PASSWORD } from '../support/shop.ts';

const shop = useBackupShop();

it('keeps every route from a manager', async () => {
  const manager = await shop.as('manager');
  for (const [mount, { routes }] of Object.entries({
    '/api/db': databaseRoutes,
    '/api/db-tools': databaseToolsRoutes,
  })) {
    for (const [method, path] of routes) {
      const reply = await manager.call(method, mount + path);
      expect(reply, path).toMatchObject({ status: 403, body: { permission: 'database.manage' } });
    }
  }
});

it('counts wrong Master PINs once for all routes, owner recovery included', async () => {
  for (const path of [
    '/api/db/backup',
    '/api/db-tools/initialize',
    '/api/db-tools/currency-reset',
    '/api/db-tools/master-pin/reset',
  ]) {
    expect(await shop.owner.post(path, { master_pin: '0000' })).toMatchObject({
      status: 403,
      body: { error: 'Invalid Master PIN' },
    });
  }
  const recovery = { email: emailOf('owner'), master_pin: '0000', new_password: PASSWORD };
  expect((await shop.anonymous.post('/api/auth/recover-password', recovery)).status).toBe(429);
  expect((await shop.owner.post('/api/db/backup', WITH_PIN)).status).toBe(429);
});

it('sets a first Master PIN freely, and changes one only for the current one', async () => {
  const reset = (body: object) => shop.owner.post('/api/db-tools/master-pin/reset', body);
  expect((await reset({ ...WITH_PIN, pin: '12345', confirm_pin: '12345' })).body.error).toBe(
    'PIN must be exactly 4 digits',
  );
  expect((await reset({ ...WITH_PIN, pin: '1234', confirm_pin: 1234 })).body.error).toBe('PINs do not match');
  await reset({ ...WITH_PIN, pin: ' 1234 ', confirm_pin: '1234' }).ok();
  expect((await shop.owner.post('/api/db/backup', { master_pin: MASTER_PIN })).status).toBe(403);

  rmSync(join(shop.dataDir, 'master-pin.enc'));
  expect(await shop.owner.get('/api/db-tools/master-pin/status').ok()).toMatchObject({ available: true, isSet: false });
  await reset({ pin: 5678, confirm_pin: '5678' }).ok();
  await shop.owner.post('/api/db/backup', { master_pin: '5678' }).ok();
});

it('finds a lost index and brings it back when asked', async () => {
  const id = 'missing_index:inventory_movements.idx_inventory_movements_created';
  const fix = (body: object) => shop.owner.post('/api/db-tools/apply-safe-fixes', body);
  getDatabase().exec('DROP INDEX idx_inventory_movements_created');
  expect((await shop.owner.get('/api/db-tools/health-check').ok()).findings).toMatchObject([{ id }]);
  for (const findingIds of [null, id, [1]]) expect((await fix({ findingIds })).status).toBe(400);
  expect((await fix({ findingIds: [] }).ok()).applied).toEqual([]);
  expect((await fix({}).ok()).applied).toEqual([id]);
});

it('counts the rows of every table', async () => {
  const { tables } = await shop.owner.get('/api/db/tables').ok();
  expect(tables).toContainEqual({ name: 'users', rows: 1 });
  expect(tables).toContainEqual({ name: 'orders_search_fts', rows: 0 });
  expect(JSON.stringify(tables)).not.toContain('sqlite_');
});
