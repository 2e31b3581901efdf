import { expect, it, onTestFinished, vi } from 'vitest';
import { createBackupUnlocked } from '../../src/backup/files/create.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { startWalletCardSync, stopWalletCardSync, triggerWalletCardSync } from '../../src/links/wallet-card/sync.ts';
import { log } from '../../src/platform/log.ts';
import { storeCustomer } from '../customers/fixtures.ts';
import { clock } from '../support/clock.ts';
import { addCustomer, giveBonus, giveStamps } from '../support/customers.ts';
import { rowsOf } from '../support/rows.ts';
import { startCardService, useWalletShop } from './service-stand-in.ts';

const shop = useWalletShop();

const status = () => shop.owner.get('/api/wallet-card').ok();
const queue = () => rowsOf('wallet_card_sync_queue');

async function connectedWithAida() {
  const service = await startCardService(shop);
  await service.connect();
  const aida = await addCustomer(shop.owner, { phone: '0700123456' });
  await giveStamps(shop.owner, aida, 7);
  return { service, aida };
}

it('pushes everyone in batches of a hundred, and sets unusable phones aside', async () => {
  for (let n = 0; n < 250; n++) storeCustomer(`c${n}`, `+996${700100000 + n}`, { is_active: n % 2 });
  storeCustomer('junk', '12');
  storeCustomer('silent', null);
  await giveStamps(shop.owner, { id: 'silent' }, 1);
  const service = await startCardService(shop);
  await service.connect();
  await triggerWalletCardSync();

  expect(service.pushes().map((items) => items.length)).toEqual([99, 100, 51]);
  const keys = service.requestsTo('balances').map(({ headers }) => headers['idempotency-key']);
  expect(new Set(keys).size).toBe(3);
  expect(await status()).toMatchObject({ queued: 0, invalid_phone: 1, last_sync_at: new Date().toISOString() });
});

it('sends a change that arrives during a push again', async () => {
  const { service, aida } = await connectedWithAida();
  const held = service.hold('balances');
  const run = triggerWalletCardSync();
  const answer = await held;
  await giveBonus(shop.owner, aida, 129.7);
  answer({});
  await run;
  await triggerWalletCardSync();

  const card = { phone: '+996700123456', card_code: aida.loyalty_code, stamps: 7 };
  expect(service.pushes()).toMatchObject([[{ ...card, points: 0 }], [{ ...card, points: 129 }]]);
  expect(queue()).toEqual([]);
});

it('backs off after each failure, until the customer changes again', async () => {
  const { service, aida } = await connectedWithAida();
  service.answers.balances = 500;
  for (const seconds of [30, 60, 120, 240, 480, 960, 1800]) {
    await triggerWalletCardSync();
    await triggerWalletCardSync();
    expect(queue()).toMatchObject([{ next_attempt_at: new Date(Date.now() + seconds * 1000).toISOString() }]);
    if (seconds < 1800) clock.advance({ seconds });
  }
  expect([service.pushes().length, (await status()).last_error]).toEqual([7, 'http_500']);

  service.answers.balances = {};
  await giveStamps(shop.owner, aida, 1);
  await triggerWalletCardSync();
  expect(await status()).toMatchObject({ queued: 0, last_error: null });
});

it('logs an outage once, and its end', async () => {
  const { service } = await connectedWithAida();
  const lines: string[] = [];
  for (const level of ['info', 'warn'] as const) {
    const spy = vi.spyOn(log, level).mockImplementation((...parts) => void lines.push(parts.join(' ')));
    onTestFinished(() => spy.mockRestore());
  }
  upsertSettings({ wallet_card_url: 'http://127.0.0.1:1' });
  for (let minute = 0; minute < 5; minute++) {
    await triggerWalletCardSync();
    clock.advance({ minutes: 1 });
  }
  upsertSettings({ wallet_card_url: service.origin });
  clock.advance({ hours: 1 });
  await triggerWalletCardSync();
  expect(lines).toEqual([
    '[WalletCard] request failed: TypeError',
    '[WalletCard] reading new cards failed: network',
    '[WalletCard] send failed: network',
    '[WalletCard] The service answers again',
    '[WalletCard] New cards are read again',
    '[WalletCard] Balances are sent again',
  ]);
});

it('falls silent once the key is refused, until the owner connects again', async () => {
  const { service } = await connectedWithAida();
  service.answers.balances = 403;
  await triggerWalletCardSync();
  service.answers.balances = {};
  const sent = service.requests.length;
  await shop.owner.post('/api/wallet-card/sync').ok();
  await triggerWalletCardSync();
  expect([service.requests.length, (await status()).last_error]).toEqual([sent, 'pos_key_invalid']);
  await service.connect();
  expect(await status()).toMatchObject({ queued: 0, last_error: null });
});

it('clears the card of a number that was given up, but not of one that was only respelled', async () => {
  const { service, aida } = await connectedWithAida();
  await shop.owner.put(`/api/customers/${aida.id}`, { phone: '0700123457' }).ok();
  await triggerWalletCardSync();
  const cleared = { phone: '+996700123456', stamps: 0, points: 0, updated_at: expect.any(String) };
  expect(service.pushes()).toEqual([[expect.objectContaining({ phone: '+996700123457', stamps: 7 }), cleared]]);

  for (let n = 0; n < 60; n++) storeCustomer(`c${n}`, `0${700100000 + n}`);
  await shop.owner.post('/api/customers/admin/repair-phones').ok();
  await triggerWalletCardSync();
  await triggerWalletCardSync();
  expect(service.pushes().map((items) => items.length)).toEqual([2, 60]);
  expect(rowsOf('wallet_card_phone_tombstones')).toEqual([]);
});

it('clears a card again when its number is taken and given up once more during the push', async () => {
  const { service, aida } = await connectedWithAida();
  const changePhone = (phone: string) => shop.owner.put(`/api/customers/${aida.id}`, { phone }).ok();
  await changePhone('0700123457');
  // The trigger dates it by SQLite's clock, which may not have moved by the second time.
  sql("UPDATE wallet_card_phone_tombstones SET removed_at = '2020-01-01T00:00:00.000Z'").run();
  const held = service.hold('balances');
  const run = triggerWalletCardSync();
  const answer = await held;
  await changePhone('0700123456');
  await changePhone('0700123457');
  answer({});
  await run;
  await triggerWalletCardSync();

  const ofOldNumber = service
    .pushes()
    .flat()
    .filter(({ phone }) => phone === '+996700123456');
  expect(ofOldNumber).toMatchObject([{ stamps: 0, updated_at: '2020-01-01T00:00:00.000Z' }, { stamps: 0 }]);
  expect(rowsOf('wallet_card_phone_tombstones')).toEqual([]);
});

it('settles a push that is answered during a backup', async () => {
  const { service } = await connectedWithAida();
  const held = service.hold('balances');
  const run = triggerWalletCardSync();
  const answer = await held;
  await withDatabaseMaintenanceLock((signal) => {
    answer({});
    return createBackupUnlocked(signal);
  });
  await run;
  expect(await status()).toMatchObject({ queued: 0, last_error: null });
});

it('sweeps by itself, and sends everyone again each hour', async () => {
  const { service } = await connectedWithAida();
  await triggerWalletCardSync();
  startWalletCardSync(5);
  clock.advance({ hours: 2 });
  await vi.waitUntil(() => service.pushes().length === 2, { timeout: 10_000 });
  stopWalletCardSync();
  await triggerWalletCardSync();
  expect(service.pushes()).toMatchObject([[{ stamps: 7 }], [{ stamps: 7 }]]);
});
