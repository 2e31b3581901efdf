/*
 * Follows an update through the bridge, from check to download to install, with a feed that the
 * test answers by hand. The status is read on request or from pushed messages, and each step is
 * also tried too early, too late or while another is running. Going offline must cancel what is
 * open, and installing must first shut the shop down.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { MASTER_PIN } from '../support/shop.ts';
import { settle, startDesktop } from './desktop.ts';

const OFFLINE = { status: 'offline', reason: 'unknown', error: 'Offline mode is on' };

/**
 * A packaged AppImage with a feed. Its file does nothing when it is started. The updater is set up by its first check, so
 * nothing else goes on the network.
 */
async function startWithFeed() {
  const desktop = await startDesktop({ env: { APPIMAGE: '/usr/bin/true' } });
  const { bridge, updater, dataDir } = desktop;
  // An empty manifest will do. Without it the same launch ends as manifest-missing, as the third
  // row of the next table shows.
  writeFileSync(join(dataDir, 'app-update.yml'), '');
  const owner = await desktop.setUpShop();
  return {
    ...desktop,
    ...updater,
    setOffline: (offline_mode: boolean) => owner.put('/api/settings/offline-mode', { offline_mode }).ok(),
    // The bridge call returns while the request is still open; otherwise the answer below could
    // never be given.
    async offer(version: string) {
      await bridge.checkForUpdates();
      updater.requests.at(-1)?.answer(version);
      await settle();
    },
  };
}

// Each row stops before the feed for a different reason, so the empty request list matters as much
// as the status.
it.each([
  [{}, { status: 'linux-managed' }],
  [{ env: { APPIMAGE: 'x' }, isPackaged: false }, { status: 'dev-mode' }],
  [{ env: { APPIMAGE: 'x' } }, { status: 'check-failed', reason: 'manifest-missing' }],
  [{ env: { MIREL_MATRIX_OFFLINE: '1' } }, OFFLINE],
])('asks no feed when launched as %j', async (launch, status) => {
  const { bridge, updater } = await startDesktop(launch);
  await bridge.checkForUpdates();
  expect(await bridge.getUpdateStatus()).toMatchObject({ ...status, info: { version: '2.4.7' } });
  expect(updater.requests).toEqual([]);
});

it.each([
  [true, 1],
  [false, 0],
])('with automatic checks %s, checks %i times five seconds after the start', async (enabled, checks) => {
  const { bridge, requests } = await startWithFeed();
  const { startUpdates } = await import('../../src/desktop/updates/control.ts');
  await bridge.setAutoUpdateCheck(enabled);
  // The variable is cleared only while startUpdates runs. It is set again before the timer fires,
  // and the check still takes place, so it is read at the start and not five seconds later.
  vi.stubEnv('MIREL_E2E_SKIP_OPTIONAL_NETWORK', '');
  startUpdates();
  vi.stubEnv('MIREL_E2E_SKIP_OPTIONAL_NETWORK', '1');
  vi.advanceTimersByTime(4999);
  expect(requests).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(requests).toHaveLength(checks);
});

it('downloads on approval, and installs for the Master PIN once the database is closed', async () => {
  const { electron, bridge, autoUpdater, offer, sql } = await startWithFeed();
  const pushed = vi.fn();
  bridge.onUpdateStatus(pushed);
  // This is the running version, so nothing becomes available and the download is refused.
  await offer('2.4.7');
  expect((await bridge.downloadUpdate()).error).toBe('No update is waiting to be downloaded');
  await offer('2.5.0');
  expect(pushed).toHaveBeenLastCalledWith({ status: 'available', version: '2.5.0', releaseNotes: 'New' });
  expect(autoUpdater).toMatchObject({ autoDownload: false, autoInstallOnAppQuit: false });
  expect(autoUpdater.downloadUpdate).not.toHaveBeenCalled();
  expect((await bridge.restartAndInstall(MASTER_PIN)).error).toBe('No downloaded update is ready to install.');

  await bridge.downloadUpdate();
  autoUpdater.emit('download-progress', { percent: 40 });
  expect(pushed).toHaveBeenLastCalledWith({ status: 'downloading', percent: 40, version: '2.5.0' });
  autoUpdater.emit('update-downloaded', { version: '2.5.0' });
  // Neither a late error nor a new check may displace a finished download. The last pushed status
  // is still ready-to-install, even after the wrong PIN, which also leaves the server running.
  autoUpdater.emit('error', new Error('late'));
  await bridge.checkForUpdates();
  expect((await bridge.setBetaChannel(true)).error).toMatch(/^A downloaded update is waiting/);
  expect((await bridge.restartAndInstall('0000')).error).toBe('Invalid Master PIN');
  expect(pushed).toHaveBeenLastCalledWith({ status: 'ready-to-install', version: '2.5.0' });
  expect(await bridge.getStatus()).toMatchObject({ server: 'running' });

  // Runs at the moment of installing: a query must already throw because the database is closed.
  // It then quits the app, as an installer would.
  autoUpdater.quitAndInstall.mockImplementation(() => {
    expect(() => sql('SELECT 1').get()).toThrow();
    electron.app.quit();
  });
  expect(await bridge.restartAndInstall(MASTER_PIN)).toEqual({ success: true });
  expect(autoUpdater.quitAndInstall.mock.calls).toEqual([[false, true]]);
  expect(await electron.exitCode).toBe(0);
});

it('relaunches the running version when the install fails', async () => {
  const { electron, bridge, autoUpdater, offer } = await startWithFeed();
  await offer('2.5.0');
  await bridge.downloadUpdate();
  autoUpdater.emit('update-downloaded', { version: '2.5.0' });
  await bridge.restartAndInstall(MASTER_PIN);
  // The shop has been shut down for the install by now, so the process cannot simply carry on.
  // Releasing the lock belongs to starting the AppImage again.
  autoUpdater.emit('error', new Error('The installer did not start'));
  expect(await electron.exitCode).toBe(0);
  expect(electron.app.releaseSingleInstanceLock).toHaveBeenCalledOnce();
});

it('cancels work in flight for offline mode, and takes no late word from it', async () => {
  const { bridge, autoUpdater, requests, setOffline } = await startWithFeed();
  await bridge.checkForUpdates();
  await setOffline(true);
  expect(requests[0]?.token?.cancelled).toBe(true);
  expect(await bridge.getUpdateStatus()).toMatchObject(OFFLINE);

  await setOffline(false);
  // The cancelled request has not ended yet, so the new check waits and the count stays at 1.
  // Answering the old one lets the second request begin, and its version 9.9.9 is ignored.
  await bridge.checkForUpdates();
  expect(requests).toHaveLength(1);
  requests[0]?.answer('9.9.9');
  await settle();
  expect(await bridge.getUpdateStatus()).toMatchObject({ status: 'checking' });
  requests[1]?.answer('2.5.0');
  await settle();

  await bridge.downloadUpdate();
  await setOffline(true);
  // Progress that arrives after the cancellation must not turn the offline status back into
  // downloading.
  autoUpdater.emit('download-progress', { percent: 41 });
  expect(autoUpdater.downloadUpdate.mock.lastCall?.[0].cancelled).toBe(true);
  expect(await bridge.getUpdateStatus()).toMatchObject(OFFLINE);
  expect(await bridge.downloadUpdate()).toEqual({ success: false, error: OFFLINE.error });
});

it('changes channel one request at a time, and finds the way back to stable', async () => {
  const { bridge, autoUpdater, requests } = await startWithFeed();
  expect((await bridge.setBetaChannel(1)).error).toBe('enabled must be a boolean');
  // The second change is refused, not queued, so the beta channel stays in force.
  const [first, second] = await Promise.all([bridge.setBetaChannel(true), bridge.setBetaChannel(false)]);
  expect([first.success, second.error]).toEqual([true, expect.stringMatching(/in progress/)]);
  expect(await bridge.getBetaChannel()).toBe(true);
  // Setting the channel turns allowDowngrade on in the updater, so the app has to set it back to
  // false afterwards.
  expect([autoUpdater.channel, autoUpdater.allowPrerelease, autoUpdater.allowDowngrade]).toEqual(['beta', true, false]);

  // Changing the channel has started a check by itself, which is the request that fails here.
  requests[0]?.fail(new Error('HTTP 404'));
  await settle();
  expect(await bridge.getUpdateStatus()).toMatchObject({ status: 'check-failed', reason: 'manifest-missing' });
  expect(await bridge.setBetaChannel(false)).toEqual({ success: true });
  // The channel cannot be unset once it has a value, so the way back to stable is by the name
  // 'latest'.
  expect([autoUpdater.channel, autoUpdater.allowPrerelease]).toEqual(['latest', false]);
});
