/*
 * Switches offline mode through its route and follows the effect on a request in flight and on new
 * ones, on the listeners, and on the stored setting. Whether the shop is offline depends on the
 * stored value and on an environment variable, so the variable starts at '0' here to leave the
 * decision to the database.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { getOfflineModeAbortSignal, isOfflineMode, onOfflineModeEnabled } from '../../src/platform/offline-mode.ts';
import { fetchOutside } from '../../src/platform/outbound-http.ts';
import { on } from '../../src/shop/events.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop({ env: { MIREL_MATRIX_OFFLINE: '0' } });
const setOffline = (offline_mode: unknown) => shop.owner.put('/api/settings/offline-mode', { offline_mode });

afterEach(() => vi.unstubAllEnvs());

it('cuts off a request in flight, refuses new ones, and lets them through again when switched off', async () => {
  const peer = await startHttpPeer(({ url }) => (url.pathname === '/held' ? undefined : {}));
  const call = (path: string) => fetchOutside(peer.origin + path, { feature: 'Telegram', timeoutMs: 60_000 });
  const refusal = { code: 'offline_mode', message: 'Telegram is unavailable while Offline mode is on' };
  // The catch is attached at once, because the rejection may arrive while the switch is still
  // being awaited and would then count as unhandled.
  const held = call('/held').catch((error) => error);
  // Waits until the peer has the request; switched earlier, the call would be refused before
  // leaving and nothing would be cut off.
  await vi.waitUntil(() => peer.requests.length === 1, { timeout: 10_000 });

  expect(await setOffline(true).ok()).toEqual({ offline_mode: true });
  expect(await held).toMatchObject(refusal);
  await expect(call('/')).rejects.toMatchObject(refusal);
  expect(peer.requests).toHaveLength(1);

  expect(await setOffline(false).ok()).toEqual({ offline_mode: false });
  expect((await call('/')).status).toBe(200);
});

it('tells the links and then every listener at each switch-on, even when one of them fails', async () => {
  const calls: string[] = [];
  const last = () => calls.push('last');
  on('offlineModeSwitched', ({ offline }) => calls.push(`links ${offline} ${isOfflineMode()}`));
  onOfflineModeEnabled(() => {
    calls.push('failing');
    throw new Error('stuck');
  });
  onOfflineModeEnabled(last);
  // Registered twice, yet 'last' appears once per switch-on below: the same function is kept once.
  onOfflineModeEnabled(last);

  // The second true leaves the state as it is but tells everyone again; switching off reaches just
  // the event.
  for (const offline of [true, true, false]) await setOffline(offline).ok();
  const switchOn = ['links true true', 'failing', 'last'];
  expect(calls).toEqual([...switchOn, ...switchOn, 'links false false']);
});

it('is kept in the database, and counts as off while that is closed', async () => {
  await setOffline(true).ok();
  closeDatabase();
  expect(isOfflineMode()).toBe(false);
  initDatabase(false, true);
  // The signal is aborted straight after reopening, with no new switch, since the state comes from
  // the stored row.
  expect(getOfflineModeAbortSignal().aborted).toBe(true);
});

it('is switched only by the owner, and only with a boolean', async () => {
  const manager = await shop.as('manager');
  expect((await manager.put('/api/settings/offline-mode', { offline_mode: true })).status).toBe(403);
  expect(await setOffline('true')).toMatchObject({ status: 400, body: { error: 'offline_mode must be a boolean' } });
  expect(await manager.get('/api/settings/offline-mode').ok()).toEqual({ offline_mode: false });
});

it('stays on under the environment switch whatever is stored', async () => {
  vi.stubEnv('MIREL_MATRIX_OFFLINE', '1');
  expect(await setOffline(false).ok()).toEqual({ offline_mode: true });
  // The reply gives the state in force, while the table keeps the owner's choice.
  expect(getSettingValue('offline_mode')).toBe('false');
});
