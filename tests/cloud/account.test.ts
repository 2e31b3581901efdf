import { expect, it, onTestFinished, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { isDatabaseMaintenanceActive, withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { sqlValue } from '../../src/db/sql.ts';
import { refreshRegistrationProfile } from '../../src/links/cloud/auto-registration.ts';
import { waitForBackgroundWork } from '../../src/links/cloud/background.ts';
import { deleteCloudData } from '../../src/links/cloud/deletion.ts';
import { sendHeartbeat } from '../../src/links/cloud/heartbeat.ts';
import { sendOrderStatus } from '../../src/links/cloud/order-events.ts';
import { shutdownCloudLink, startCloudLink } from '../../src/links/cloud/service.ts';
import { getCloudStatus } from '../../src/links/cloud/status.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { until } from '../support/clock.ts';
import { REPLACEMENTS, wipeDatabase } from '../support/replacements.ts';
import { emailOf, MASTER_PIN, useShop } from '../support/shop.ts';
import { API_KEY, startAdminService } from './admin-service.ts';

const shop = useShop({ host: { isDesktopShell: true }, setup: { country_selected: true } });
const CLOUD = '/api/settings/cloud';
const REGISTER = 'POST /api/pos/register';
const DELETE = 'POST /api/pos/cloud-data/delete';
const STATUS = 'GET /api/cloud-data/deletion-request/status';
const PENDING = { status: ' Pending ', request_id: 'r 1', status_token: 'token&of-the-request' };

const allSettings = () => sqlValue<string>('SELECT group_concat(value) FROM settings').get();
const deleteData = () =>
  shop.owner.post(`${CLOUD}/delete-data`, { master_pin: MASTER_PIN, confirmation: 'DELETE CLOUD DATA' });

it('registers after failures with a doubling wait, and asks once for the welcome mail', async () => {
  const admin = await startAdminService({ [REGISTER]: () => [503, {}] });
  await admin.switchOn({ cloud_api_key: '', cloud_registration_status: 'unregistered', cloud_sync_enabled: '1' });
  vi.useRealTimers();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const attemptsAfter = async (ms: number) => {
    vi.advanceTimersByTime(ms);
    await waitForBackgroundWork();
    return admin.callsTo(REGISTER).length;
  };
  refreshRegistrationProfile();
  expect([await attemptsAfter(0), await attemptsAfter(1000), await attemptsAfter(1999)]).toEqual([1, 2, 2]);
  expect(getCloudStatus().cloud_last_error).toBe('Cloud registration failed');

  admin.handlers[REGISTER] = () => [200, { api_key: API_KEY, pos_id: 'pos-1' }];
  expect(await attemptsAfter(1)).toBe(3);
  admin.handlers[REGISTER] = () => [200, {}];
  await shop.owner.put('/api/settings/business', { business_name: 'Renamed' }).ok();
  await waitForBackgroundWork();

  expect(getCloudStatus()).toMatchObject({
    cloud_registration_status: 'registered',
    cloud_pos_id: 'pos-1',
    cloud_last_error: null,
  });
  expect(admin.callsTo(REGISTER)[3]?.body).toMatchObject({
    device_secret_hash: sha256Hex(getSettingValue('cloud_device_secret') ?? ''),
    run_mode: 'dev',
    business: { name: 'Renamed', contact_name: 'Olive Owner', country: 'US', country_source: 'user', currency: 'USD' },
  });
  expect(admin.callsTo('POST /api/pos/email/verification').map(({ body }) => body)).toEqual([
    { product_updates: false, marketing: false, source: 'signup' },
  ]);
  expect(allSettings()).not.toContain(API_KEY);
});

it.each([
  ['keeps', 'a backup', () => createBackup(), ['registered', 'pos-1']],
  ['drops', 'a wipe', wipeDatabase, ['unregistered', null]],
])('%s a registration that is answered while %s waits for it', async (_verb, _name, maintain, stored) => {
  let maintenance: Promise<unknown> | undefined;
  const admin = await startAdminService({
    async [REGISTER]() {
      maintenance = maintain();
      await until(isDatabaseMaintenanceActive);
      return [200, { api_key: API_KEY, pos_id: 'pos-1' }];
    },
  });
  await admin.switchOn({ cloud_registration_status: 'unregistered', cloud_sync_enabled: '1' });
  refreshRegistrationProfile();
  await waitForBackgroundWork();
  await maintenance;
  expect([getSettingValue('cloud_registration_status'), getSettingValue('cloud_pos_id')]).toEqual(stored);
});

it('shows only the public fields of the account, and says why a mail was refused', async () => {
  const admin = await startAdminService({
    'GET /api/pos/email-preferences': () => [200, { email: 'a@b.c', verified: true, marketing: true, token: 'x' }],
    'POST /api/pos/email/verification': () => [429, { error: 'Slow down' }],
  });
  await admin.switchOn();
  expect(await shop.owner.post(`${CLOUD}/test`).ok()).toMatchObject({ ok: true, status: { cloud_connected: true } });
  await shop.owner.put(`${CLOUD}/account/preferences`, { marketing: true, other: 1 }).ok();
  expect(admin.callsTo('PUT /api/pos/email-preferences')[0]?.body).toEqual({ marketing: true });
  expect(getSettingValue('email_marketing')).toBe('true');
  expect(await shop.owner.get(`${CLOUD}/account`).ok()).toEqual({
    email: 'a@b.c',
    verified: true,
    verified_at: null,
    verification_sent_at: null,
    product_updates: false,
    marketing: true,
    cloud_account_available: true,
    deletion_request: null,
  });
  expect((await shop.owner.post(`${CLOUD}/account/verification`)).body.error).toBe(
    'Dunmere rejected the request (HTTP 429): Slow down',
  );

  expect(await shop.owner.post(`${CLOUD}/stop-all`).ok()).toMatchObject({ cloud_services_disabled_by_user: true });
  expect(admin.calls.at(-1)).toMatchObject({ route: 'POST /api/pos/diagnostics-consent', body: { enabled: false } });
  expect(getSettingValue('telemetry_enabled')).toBe('false');
});

it('recovers a password only through a trusted server', async () => {
  const admin = await startAdminService({
    'GET /api/pos/email-preferences': () => [200, { verified: true }],
    'POST /api/pos/password-reset/request': () => [200, { reset_id: 'reset-0001' }],
    'POST /api/pos/password-reset/reset-0001/redeem': () => [409, { status: 'pending' }],
  });
  await admin.switchOn();
  const recover = (step: string) =>
    shop.anonymous.post(`/api/auth/recover-password/cloud/${step}`, {
      reset_id: 'reset-0001',
      new_password: 'brand new words',
    });
  expect((await recover('request')).body.code).toBe('email_recovery_unavailable');
  expect(admin.calls).toEqual([]);

  vi.stubEnv('HARBRIN_ALLOW_DEV_CLOUD_RECOVERY', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await recover('request').ok()).toMatchObject({ step: 'reset', reset_id: 'reset-0001' });
  expect((await recover('complete')).status).toBe(409);
  admin.handlers['POST /api/pos/password-reset/reset-0001/redeem'] = () => [200, {}];
  await recover('complete').ok();
  await shop.anonymous.post('/api/auth/login', { email: emailOf('owner'), password: 'brand new words' }).ok();
  expect(JSON.stringify(admin.calls)).not.toContain('brand new words');
});

it('keeps a pairing code until it expires, and revokes the devices only on rotation', async () => {
  const admin = await startAdminService({
    'POST /api/pos/pairing-code': ({ revoke_devices }) => [
      200,
      { code: revoke_devices ? 'NEW' : 'OLD', expires_at: '2026-03-10T13:00:00Z' },
    ],
    'GET /api/pos/devices': () => [200, { devices: [{ id: 'phone' }] }],
  });
  await admin.switchOn();
  const code = async () => (await shop.owner.get('/api/mobile/pairing-code').ok()).pairing_code;
  expect([await code(), await code()]).toEqual(['OLD', 'OLD']);
  expect((await shop.owner.post('/api/mobile/rotate-code').ok()).qr_data_url).toMatch(/^data:image\/png/);
  expect(await code()).toBe('NEW');
  expect(admin.callsTo('POST /api/pos/pairing-code')).toHaveLength(2);
  expect(await shop.owner.get('/api/mobile/devices').ok()).toEqual({ devices: [{ id: 'phone' }] });

  admin.handlers['POST /api/pos/pairing-code'] = () => [200, {}];
  expect((await shop.owner.post('/api/mobile/rotate-code')).status).toBe(502);
  expect(await code()).toBe('NEW');
});

it('keeps no backup waiting for an answer of the service', async () => {
  const waits: unknown[] = [];
  const answering = (body: object) => async (): Promise<[number, object]> => {
    await withDatabaseMaintenanceLock(() => {}, undefined, 2000).catch((error) => waits.push(error));
    return [200, body];
  };
  const handlers = {
    'GET /api/pos/devices': answering({}),
    'POST /api/pos/pairing-code': answering({ code: 'NEW' }),
    'GET /api/pos/email-preferences': answering({}),
    [STATUS]: answering({ status: 'cancelled' }),
    'POST /api/pos/diagnostics-consent': answering({}),
    [DELETE]: answering(PENDING),
  };
  const admin = await startAdminService(handlers);
  await admin.switchOn({ cloud_deletion_request_id: 'r', cloud_deletion_status_token: 'token' });
  await shop.owner.get('/api/mobile/devices').ok();
  await shop.owner.post('/api/mobile/rotate-code').ok();
  expect(await shop.owner.get(`${CLOUD}/account`).ok()).toMatchObject({
    cloud_account_available: true,
    deletion_request: { status: 'cancelled' },
  });
  expect(getSettingValue('cloud_deletion_request_id')).toBe('');
  await shop.owner.put(`${CLOUD}/account/preferences`, { marketing: true }).ok();
  await shop.owner.post(`${CLOUD}/stop-all`).ok();
  await deleteData().ok();
  for (const route of Object.keys(handlers))
    expect(admin.calls.some((call) => call.route.startsWith(route))).toBe(true);
  expect(waits).toEqual([]);
});

it('does not write what an earlier identity was told into a new shop', async () => {
  const admin = await startAdminService({
    async 'GET /api/pos/email-preferences'() {
      await wipeDatabase();
      return [200, { verified: true }];
    },
  });
  await admin.switchOn();
  expect((await shop.owner.get(`${CLOUD}/account`)).status).toBe(502);
  expect(getSettingValue('cloud_email_verified')).not.toBe('true');
});

it('cuts an open request off when offline mode is switched on', async () => {
  const admin = await startAdminService({ 'GET /api/pos/devices': () => new Promise(() => {}) });
  await admin.switchOn({ cloud_command_polling_enabled: '1' });
  const devices = shop.owner.get('/api/mobile/devices');
  await until(() => admin.calls.length > 0 && getCloudStatus().cloud_relay_mode === 'websocket');
  await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
  expect((await devices).status).toBe(502);
  expect(getCloudStatus().cloud_relay_mode).toBe('disconnected');
  await shop.owner.put('/api/settings/offline-mode', { offline_mode: false }).ok();
  await until(() => admin.relay.sockets.length === 2);
});

it('deletes through pending to final, over a restart, and makes no new identity', async () => {
  const queued = () => sqlValue<number>('SELECT COUNT(*) FROM cloud_sync_outbox').get();
  let whenAsked: unknown;
  const admin = await startAdminService({
    'POST /api/pos/events': () => [500, {}],
    [DELETE]() {
      whenAsked = [queued(), getSettingValue('cloud_sync_enabled')];
      return [200, PENDING];
    },
    [STATUS]: () => [500, {}],
  });
  await admin.switchOn({ cloud_sync_enabled: '1', telemetry_anon_id: 'before' });
  sendOrderStatus('q1', 'ready');
  await waitForBackgroundWork();
  expect(queued()).toBe(1);

  expect(await deleteData().ok()).toEqual({ status: 'pending', request_id: 'r 1' });
  expect(whenAsked).toEqual([0, '0']);
  expect(allSettings()).not.toContain(PENDING.status_token);
  expect(getSettingValue('telemetry_anon_id')).not.toBe('before');
  expect((await deleteData()).status).toBe(502);
  expect(admin.callsTo(DELETE)).toHaveLength(1);

  await shutdownCloudLink();
  startCloudLink();
  expect((await shop.owner.get(`${CLOUD}/delete-data/status`)).status).toBe(502);
  expect(getCloudStatus()).toMatchObject({ cloud_deletion_status: 'failed', cloud_deletion_outcome: 'unknown' });
  admin.handlers[STATUS] = () => [200, { ...PENDING, status: 'completed', reviewed_at: null }];
  expect((await shop.owner.get(`${CLOUD}/delete-data/status`).ok()).deletion_request).toEqual({
    id: 'r 1',
    status: 'completed',
    reviewed_at: null,
  });
  expect(admin.calls.at(-1)?.route).toBe(`${STATUS}?id=r%201&token=token%26of-the-request`);
  expect(admin.calls.at(-1)?.headers.authorization).toBeUndefined();

  await shutdownCloudLink();
  startCloudLink();
  expect(getCloudStatus()).toMatchObject({
    cloud_registration_status: 'deleted',
    cloud_pos_hash: null,
    cloud_deletion_blocked: true,
  });
  expect([getSettingValue('cloud_api_key'), getSettingValue('cloud_device_secret')]).toEqual(['', '']);
});

it('lets a deletion that a shutdown cut off before its answer be asked for again', async () => {
  const admin = await startAdminService({ [DELETE]: () => new Promise(() => {}) });
  await admin.switchOn();
  const cutOff = deleteData();
  await until(() => admin.callsTo(DELETE).length);
  await shutdownCloudLink();
  expect((await cutOff).status).toBe(502);
  startCloudLink();
  expect(getCloudStatus().cloud_deletion_status).toBe('pending');

  admin.handlers[DELETE] = () => [200, PENDING];
  expect(await deleteData().ok()).toEqual({ status: 'pending', request_id: 'r 1' });
});

it.each([
  ['keeps', 'a restore', ['pending', 'r 1']],
  ['drops', 'a wipe', [null, null]],
])('stores the intent to delete before the request leaves, and %s the answer that comes after %s', async (...row) => {
  const [, replacement, afterwards] = row;
  const stored = () => [getSettingValue('cloud_deletion_status'), getSettingValue('cloud_deletion_request_id')];
  const replace = await REPLACEMENTS.find(([name]) => name === replacement)?.[1](shop);
  let whenAsked: unknown;
  const admin = await startAdminService({
    async [DELETE]() {
      whenAsked = stored();
      await replace?.();
      return [200, PENDING];
    },
  });
  await admin.switchOn();
  await deleteCloudData();
  expect([whenAsked, stored()]).toEqual([['pending', ''], afterwards]);
});

it('stays off when a heartbeat is answered after the owner has stopped all services', async () => {
  const admin = await startAdminService({
    async 'POST /api/pos/heartbeat'() {
      await shop.owner.post(`${CLOUD}/stop-all`).ok();
      return [200, { features: { cloud_sync_enabled: true, cloud_orders_enabled: true } }];
    },
  });
  await admin.switchOn({ cloud_sync_enabled: '1' });
  await sendHeartbeat();
  expect(admin.callsTo('POST /api/pos/heartbeat')).toHaveLength(1);
  expect(getCloudStatus()).toMatchObject({
    cloud_sync_enabled: false,
    cloud_orders_enabled: false,
    cloud_connected: false,
  });
});

it.each([
  [403, {}, 'rejected'],
  [200, { status: 'cancelled' }, 'rejected'],
  [200, { status: 'pending', request_id: 'r' }, 'unknown'],
])(
  'records a deletion answered %i %j as %s, and lets it be tried again and cancelled',
  async (status, answer, outcome) => {
    const admin = await startAdminService({ [DELETE]: () => [status, answer] });
    await admin.switchOn();
    expect((await deleteData()).body.error).toBe('Cloud data deletion failed');
    expect(getCloudStatus()).toMatchObject({ cloud_deletion_status: 'failed', cloud_deletion_outcome: outcome });
    admin.handlers[DELETE] = () => [200, PENDING];
    await deleteData().ok();
    expect(await shop.owner.post(`${CLOUD}/delete-data/cancel`, { master_pin: MASTER_PIN }).ok()).toEqual({
      status: 'cancelled',
    });
    expect(getCloudStatus()).toMatchObject({
      cloud_registration_status: 'registered',
      cloud_deletion_blocked: false,
      cloud_services_disabled_by_user: true,
    });
  },
);
