/*
 * Pins down what the shop does while the cloud link is off or has no real server to talk to.
 * Requests go through the shop's own API as owner or manager, and the outcome is then read from
 * the response, the settings store or both. Several tests write settings directly to create a
 * state that the API refuses to produce, and then restart or reload the link so that it picks them
 * up.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { reloadCloudLink } from '../../src/links/cloud/activity.ts';
import { shutdownCloudLink, startCloudLink } from '../../src/links/cloud/service.ts';
import { signedFetch } from '../../src/links/cloud/signed-request.ts';
import { host } from '../../src/platform/host.ts';
import { readSecretSetting } from '../../src/shop/settings/secret-settings.ts';
import { MASTER_PIN, useShop } from '../support/shop.ts';

const shop = useShop({ setup: { product_analytics_level: 'full' } });
const CLOUD = '/api/settings/cloud';
const UNAVAILABLE = 'Cloud services are not available in Pellic';
const NO_ACCOUNT = 'Cloud account services are unavailable while Cloud services are stopped or unregistered';

/**
 * The shutdown is awaited so that the old link has finished before the new one starts.
 */
async function restart(): Promise<void> {
  await shutdownCloudLink();
  startCloudLink();
}

it('keeps the telemetry choice over a restart, but takes it along with a flag that it finds on', async () => {
  await restart();
  expect(getSettingValue('telemetry_enabled')).toBe('true');
  // One cloud flag found on is enough to clear all three consents. Diagnostics consent is set to
  // true here so that its later 'false' proves a write.
  upsertSettings({ cloud_reports_enabled: '1', diagnostics_consent: true });
  await restart();
  expect(
    ['telemetry_enabled', 'anonymous_data_consent', 'diagnostics_consent'].map((key) => getSettingValue(key)),
  ).toEqual(['false', 'false', 'false']);
  expect(await shop.owner.get(CLOUD).ok()).toMatchObject({
    cloud_server_url: 'https://cloud.dunmere.invalid',
    cloud_sync_enabled: false,
    cloud_reports_enabled: false,
    cloud_command_polling_enabled: false,
    cloud_services_disabled_by_user: true,
    cloud_registration_status: 'unregistered',
    cloud_relay_mode: 'disconnected',
    cloud_last_error: null,
  });
});

// The first two rows switch a flag on with other spellings of true and add a store id, which must
// not be saved either. In the third, the invalid address wins over the 409, so validation comes
// before the availability check. The deletion row has the right PIN, which leaves the lower-case
// confirmation as the reason for refusal.
it.each([
  ['PUT', CLOUD, { cloud_orders_enabled: 'ON', cloud_store_id: 's' }, 409, UNAVAILABLE],
  ['PUT', CLOUD, { cloud_sync_enabled: 1, cloud_store_id: 's' }, 409, UNAVAILABLE],
  ['PUT', CLOUD, { cloud_sync_enabled: true, cloud_server_url: 'http://a.example' }, 400, 'Invalid cloud settings'],
  ['POST', `${CLOUD}/register`, {}, 409, UNAVAILABLE],
  ['POST', `${CLOUD}/test`, {}, 502, 'Cloud test failed'],
  ['PUT', `${CLOUD}/account/preferences`, {}, 409, NO_ACCOUNT],
  ['POST', `${CLOUD}/account/verification`, {}, 409, NO_ACCOUNT],
  [
    'POST',
    `${CLOUD}/delete-data`,
    { master_pin: MASTER_PIN, confirmation: 'delete cloud data' },
    400,
    'Type DELETE CLOUD DATA to confirm',
  ],
  ['POST', `${CLOUD}/delete-data/cancel`, { master_pin: MASTER_PIN }, 502, 'Could not cancel deletion request'],
  ['POST', '/api/mobile/rotate-code', {}, 409, expect.stringContaining('This POS hasn’t been claimed')],
  ['GET', '/api/mobile/devices', undefined, 502, 'Could not reach Dunmere'],
])('refuses %s %s %j and changes nothing', async (method, path, body, status, error) => {
  // Reloading before the snapshot keeps anything the reload itself writes out of the comparison.
  reloadCloudLink();
  const before = await shop.owner.get('/api/settings').ok();
  expect(await shop.owner.call(method, path, body)).toMatchObject({ status, body: { error } });
  expect(await shop.owner.get('/api/settings').ok()).toEqual(before);
});

it('leaves credentials, the account and pairing to the owner', async () => {
  const manager = await shop.as('manager');
  // A manager may switch a flag off, and sending a masked key along does not count as changing a
  // credential.
  await manager.put(CLOUD, { cloud_sync_enabled: 'no', cloud_api_key: '****abcd' }).ok();
  const refused = [
    manager.put(CLOUD, { cloud_store_id: '' }),
    manager.post(`${CLOUD}/stop-all`),
    manager.get('/api/mobile/pairing-code'),
  ];
  for (const call of refused) expect((await call).status).toBe(403);
  // Even the owner gets 403 here, because the master PIN is absent although the confirmation text
  // is right.
  expect((await shop.owner.post(`${CLOUD}/delete-data`, { confirmation: 'DELETE CLOUD DATA' })).status).toBe(403);
});

it('stores the key encrypted or not at all, and never over it its mask', async () => {
  // The address is normalised on saving: scheme and host become lower case, and the default port,
  // trailing slash, query and fragment are dropped.
  await shop.owner.put(CLOUD, { cloud_api_key: 'secret-4321', cloud_server_url: 'HTTPS://A.invalid:443/b/?c#d' }).ok();
  expect(getSettingValue('cloud_api_key')).toMatch(/^enc:[\w+/=]+$/);
  const { settings } = await shop.owner.get('/api/settings').ok();
  expect(settings).toMatchObject({ cloud_api_key: '****4321', cloud_server_url: 'https://a.invalid/b' });
  // A settings form sends back the mask it was shown. The stored key must survive that, which the
  // read of the full key further down confirms.
  await shop.owner.put(CLOUD, { cloud_api_key: settings.cloud_api_key }).ok();

  const available = vi.spyOn(host().secureStorage, 'isEncryptionAvailable').mockReturnValue(false);
  onTestFinished(() => available.mockRestore());
  // Without encryption the whole request fails, so the store id sent in the same body stays unset
  // too.
  expect((await shop.owner.put(CLOUD, { cloud_api_key: 'other', cloud_store_id: 's' })).status).toBe(400);
  expect([readSecretSetting('cloud_api_key'), getSettingValue('cloud_store_id')]).toEqual(['secret-4321', null]);
  // A stored value that cannot be decrypted reads as empty instead of throwing.
  upsertSettings({ cloud_api_key: 'enc:AAAA' });
  expect(readSecretSetting('cloud_api_key')).toBe('');
});

it('fails the placeholder server as unreachable without asking the network', async () => {
  // The link has to look registered, or the request would stop at the 409 for a missing account
  // before any address is considered.
  upsertSettings({
    cloud_api_key: 'plain',
    cloud_registration_status: 'registered',
    cloud_services_disabled_by_user: false,
  });
  reloadCloudLink();
  expect((await shop.owner.post(`${CLOUD}/account/verification`)).body.error).toBe(
    'Could not reach Dunmere (ENOTFOUND)',
  );
  // Spying starts after the request above, so the count covers just the signedFetch call. The
  // TypeError is the same type that a real fetch rejects with when the network fails.
  const sent = vi.spyOn(globalThis, 'fetch');
  onTestFinished(() => sent.mockRestore());
  await expect(signedFetch('pos/devices')).rejects.toThrow(TypeError);
  expect(sent).not.toHaveBeenCalled();
});
