import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { walletCardIssuer } from '../../src/links/wallet-card/card-issue.ts';
import { triggerWalletCardSync } from '../../src/links/wallet-card/sync.ts';
import { host } from '../../src/platform/host.ts';
import { log } from '../../src/platform/log.ts';
import { addCustomer, enableStampCard } from '../support/customers.ts';
import { rowsOf } from '../support/rows.ts';
import { KEY, PROGRAM, startCardService, useWalletShop } from './service-stand-in.ts';

const shop = useWalletShop();

const status = () => shop.owner.get('/api/wallet-card').ok();
const storedKeys = () => rowsOf('settings').filter(({ key }) => String(key).startsWith('wallet_card_'));

describe('connecting', () => {
  it('keeps the origin and the program, and the key out of the file, the answers and the log', async () => {
    const service = await startCardService(shop);
    const connected = await service.put({ url: `${service.origin}/admin?x=1`, key: ` ${KEY} ` }).ok();
    await triggerWalletCardSync();
    expect(connected).toMatchObject({
      connected: true,
      url: service.origin,
      key_hint: '****cdef',
      info: { program_id: 'p1', program_type: 'stamp', stamps_required: 5, title: 'Coffee card' },
      block: null,
    });
    expect(service.requestsTo('events')[0]?.headers.authorization).toBe(`Bearer ${KEY}`);
    expect(getDatabase().serialize().includes(KEY)).toBe(false);

    const warn = vi.spyOn(log, 'warn');
    onTestFinished(() => warn.mockRestore());
    expect(await service.put({ key: `${KEY}\nx` })).toMatchObject({ status: 502, body: { code: 'network' } });
    expect(warn.mock.calls).toEqual([['[WalletCard] request failed:', 'TypeError']]);

    upsertSettings({ wallet_card_key: Buffer.from('sealed on another machine').toString('base64') });
    expect(await status()).toMatchObject({ connected: false, url: '', key_hint: '' });
    expect((await shop.owner.post('/api/wallet-card/sync')).body.code).toBe('not_connected');
  });

  it.each([
    [{ url: 'http://cards.example.invalid' }, undefined, 400, { code: 'invalid_input' }],
    [{ key: 'k'.repeat(81) }, undefined, 400, { code: 'invalid_input' }],
    [{ program_id: 'coupon' }, undefined, 400, { code: 'program_not_found' }],
    [{}, { data: [PROGRAM, { ...PROGRAM, id: 'p2' }] }, 400, { code: 'program_required' }],
    [{}, { data: [{ ...PROGRAM, stamps_required: 9 }] }, 400, { code: 'stamp_mismatch', pos: 5, card: 9 }],
    [{}, 403, 400, { code: 'pos_key_invalid' }],
    [{}, 302, 502, { code: 'http_302' }],
    [{}, [], 502, { code: 'bad_response' }],
  ])('refuses case %# and stores nothing', async (fields, programs, status, body) => {
    const service = await startCardService(shop);
    service.answers.programs = programs ?? service.answers.programs;
    expect(await service.put(fields)).toMatchObject({ status, body });
    expect(storedKeys()).toEqual([]);
  });

  it('refuses without secure storage', async () => {
    expect((await status()).connected).toBe(false);
    const available = vi.spyOn(host().secureStorage, 'isEncryptionAvailable').mockReturnValue(false);
    onTestFinished(() => available.mockRestore());
    const reply = await (await startCardService(shop)).put();
    expect(reply).toMatchObject({ status: 503, body: { code: 'encryption_unavailable' } });
  });

  it('sends nothing in offline mode, or while the card counts differently', async () => {
    const service = await startCardService(shop);
    await service.connect();
    await addCustomer(shop.owner, { phone: '0700123456' });
    const syncNow = () => shop.owner.post('/api/wallet-card/sync').ok().then(triggerWalletCardSync);

    await enableStampCard(shop.owner, { rewardEvery: 10 });
    await syncNow();
    expect(await status()).toMatchObject({ block: { pos: 9, card: 5 }, last_error: 'stamp_mismatch', queued: 1 });
    expect(service.pushes()).toEqual([]);

    await enableStampCard(shop.owner);
    await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
    const sent = service.requests.length;
    await syncNow();
    expect(await service.put()).toMatchObject({ status: 503, body: { code: 'offline' } });
    expect([service.requests.length, (await status()).last_error]).toEqual([sent, 'offline']);
  });
});

describe('a late answer to an earlier connection', () => {
  it.each([401, { data: [], next_after: 77 }])('does not touch the new one: %j', async (late) => {
    const service = await startCardService(shop);
    const held = service.hold('events');
    await service.put().ok();
    const answer = await held;
    await service.put({ key: 'a new key' }).ok();
    const oldRun = triggerWalletCardSync();
    answer(late);
    await oldRun;
    expect([(await status()).last_error, getSettingValue('wallet_card_events_after')]).toEqual([null, '0']);
  });

  it('brings nothing back after a disconnect', async () => {
    const service = await startCardService(shop);
    const aida = await addCustomer(shop.owner, { phone: '0700123456' });
    const held = [service.hold('balances'), service.hold('customers')];
    await service.put().ok();
    const work = [triggerWalletCardSync(), walletCardIssuer.issueWalletCard(aida, aida.phone)];
    const answers = await Promise.all(held);

    expect(await shop.owner.delete('/api/wallet-card').ok()).toMatchObject({ connected: false, info: null, queued: 0 });
    for (const answer of answers) answer({ card_url: 'https://cards.example.invalid/late' });
    await Promise.all(work);
    expect([storedKeys(), rowsOf('wallet_card_links'), rowsOf('wallet_card_sync_queue')]).toEqual([[], [], []]);
  });
});
