import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
// Compiled here, so that the first test does not spend its time on it.
import '../../src/app/process.ts';

const BACKGROUND = [
  'cloud sync',
  'telemetry',
  'posthog',
  'Google Drive',
  'local backup',
  'Telegram',
  'support Telegram',
];
const COMPANIONS = ['scheduled orders', 'wallet cards', 'support snapshot', 'remote support', 'support Telegram'];

afterEach(() => void vi.useRealTimers());

/** A register of its own, whose services and shell only note when they are called. */
async function loadRegister(overrides: Record<string, object> = {}) {
  vi.resetModules();
  const dataDir = mkdtempSync(join(tmpdir(), 'mirel-test-'));
  Object.assign(process.env, { MIREL_E2E_USER_DATA_DIR: dataDir, PORT: '0', KDS_PORT: '0', SERVER_APP_PORT: '0' });
  const { setHost } = await import('../../src/platform/host.ts');
  const { createWindowlessHost } = await import('../../src/platform/windowless-host.ts');
  const { SERVICES } = await import('../../src/app/services.ts');
  const { runtime, getRuntimeServices } = await import('../../src/app/runtime.ts');
  const { closeDatabase, isDatabaseOpen } = await import('../../src/db/connection.ts');
  onTestFinished(() => {
    closeDatabase();
    rmSync(dataDir, { recursive: true });
  });

  const calls: string[] = [];
  const note = (call: string) => () => void calls.push(call);
  setHost({ ...createWindowlessHost(), showErrorBox: (title, message) => calls.push(`${title}: ${message}`) });
  for (const name of [...BACKGROUND, ...COMPANIONS, 'WhatsApp', 'printer', 'raster surface']) {
    const service = { start: note(`start ${name}`), stop: note(`stop ${name}`), onShutdownRequested() {} };
    Object.assign(SERVICES, { [name]: { ...service, ...overrides[name] } });
  }
  runtime.shell = {
    registerBridge: () => calls.push(`bridge while ${runtime.state}`),
    open: () => calls.push(`window while ${runtime.state}`),
    destroyTray: note('tray'),
    exit: (code) => calls.push(`exit ${code}, database ${isDatabaseOpen() ? 'open' : 'closed'}`),
  };
  return { calls, runtime, getRuntimeServices, ...(await import('../../src/app/process.ts')) };
}

const fail = () => {
  throw new Error('broken');
};

it('starts and stops everything in order, once', async () => {
  const { calls, initialize, exitAfterCleanup, getRuntimeServices } = await loadRegister();
  await initialize();
  expect(calls.splice(0)).toEqual([
    ...['WhatsApp', ...COMPANIONS, ...BACKGROUND, 'printer'].map((name) => `start ${name}`),
    'bridge while starting',
    'window while ready',
  ]);
  expect(getRuntimeServices()).toEqual({ main: true, kds: true, serverApp: true });

  await Promise.all([exitAfterCleanup('signal'), exitAfterCleanup('quit')]);
  expect(calls).toEqual([
    'tray',
    ...['raster surface', ...COMPANIONS, ...BACKGROUND, 'WhatsApp'].map((name) => `stop ${name}`),
    'exit 0, database closed',
  ]);
  expect(getRuntimeServices()).toEqual({ main: false, kds: false, serverApp: false });
});

it.each([
  ['cloud sync', 'open'],
  ['raster surface', 'closed'],
])('goes on after "%s" fails to stop, and exits with 1 and the database %s', async (name, database) => {
  const { calls, initialize, exitAfterCleanup } = await loadRegister({ [name]: { stop: fail } });
  await initialize();
  await exitAfterCleanup('quit');
  expect(calls.slice(-2)).toEqual(['stop WhatsApp', `exit 1, database ${database}`]);
});

it.each([
  [false, 'exit 1, database open'],
  [true, 'stop support Telegram'],
])('ends the shutdown at a step that hangs (installing an update: %s)', async (installing, last) => {
  const stop = vi.fn(() => {
    return new Promise(() => {});
  });
  const { calls, runtime, initialize, exitAfterCleanup } = await loadRegister({ 'cloud sync': { stop } });
  await initialize();
  runtime.isInstallingUpdate = installing;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const left = exitAfterCleanup('signal');
  while (stop.mock.calls.length === 0) await new Promise(setImmediate);
  await vi.advanceTimersByTimeAsync(10_000);
  await left;
  expect(calls.at(-1)).toBe(last);
  expect(calls).not.toContain('stop telemetry');
});

it('shows a failed start, shuts down what was started and exits with 1; WhatsApp alone cannot fail it', async () => {
  const { calls, runtime, initialize } = await loadRegister({ WhatsApp: { start: fail }, telemetry: { start: fail } });
  await initialize();
  const shown = calls.indexOf('Initialization Error: Failed to start Mirel: Error: broken');
  expect(calls.slice(shown - 1, shown + 2)).toEqual(['start cloud sync', calls[shown], 'tray']);
  expect([calls.at(-1), runtime.startupFailure]).toEqual(['exit 1, database closed', true]);
});

it('starts nothing further once a quit has come in between, and exits with 0', async () => {
  let left: Promise<void> | undefined;
  const quit = () => {
    left = register.exitAfterCleanup('quit');
  };
  const onShutdownRequested = vi.fn();
  const register = await loadRegister({ 'cloud sync': { start: quit }, WhatsApp: { onShutdownRequested } });
  await register.initialize();
  await left;
  expect(register.calls.filter((call) => /printer|window|Error|exit/.test(call))).toEqual(['exit 0, database closed']);
  expect(register.runtime.state).toBe('stopping');
  expect(onShutdownRequested).toHaveBeenCalledOnce();
});
