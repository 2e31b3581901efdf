/** Runs the real desktop entry, with the whole register behind it, on the stand-ins. Timers stand still. */
import { setImmediate } from 'node:timers/promises';
import { runInNewContext } from 'node:vm';
import { buildSync } from 'esbuild';
import { onTestFinished, vi } from 'vitest';
// Compiled here, so that the first test does not spend its time on it.
import '../../src/app/process.ts';
import { Client, type Json } from '../support/client.ts';
import { emptyFolder } from '../support/process.ts';
import { emailOf, PASSWORD, setupRequest } from '../support/shop.ts';
import { createElectron, type FakeElectron, type Page } from './electron-stand-in.ts';
import { createUpdater } from './updater-stand-in.ts';

interface Launch {
  dataDir?: string;
  isPackaged?: boolean;
  hasLock?: boolean;
  env?: Record<string, string>;
  /** Replaces properties of `process`. */
  process?: object;
}

/**
 * The entry may listen to these on the process, which outlives a single test, so disguiseProcess
 * puts their listeners back.
 */
const PROCESS_EVENTS = ['SIGTERM', 'SIGINT', 'SIGHUP', 'uncaughtException', 'unhandledRejection'];
/**
 * Bundles by script name, kept for later calls because building one is slow compared with running
 * it.
 */
const scripts = new Map<string, string>();

/** Lets every promise that needs no timer or socket settle. */
export const settle = () => setImmediate();

/** Loads the entry. Electron has not yet reported that it is ready. */
export async function loadDesktop({
  dataDir = emptyFolder(),
  isPackaged = true,
  hasLock = true,
  ...launch
}: Launch = {}) {
  const electron = createElectron({ dataDir, isPackaged, hasLock });
  const updater = createUpdater();
  // A fresh module registry makes the entry run again on each call. The mocks must be registered
  // before the imports below, since doMock is not hoisted and affects only later imports.
  vi.resetModules();
  vi.doMock('electron', () => electron.exported);
  vi.doMock('electron-updater', () => updater.exported);
  const env = { MIREL_E2E_USER_DATA_DIR: dataDir, MIREL_E2E_DB_PATH: `${dataDir}/mirel.db`, ...launch.env };
  // Port 0 lets the system pick a free port, so the actual number has to come from getPorts.
  // Values from the launch are spread last and win.
  for (const [name, value] of Object.entries({ PORT: '0', KDS_PORT: '0', SERVER_APP_PORT: '0', ...env })) {
    vi.stubEnv(name, value);
  }
  const versions = { ...process.versions, electron: '45.0.0' };
  // Done before the import, so that the entry already sees the changed properties while it loads.
  const restoreProcess = disguiseProcess({ platform: 'linux', versions, resourcesPath: dataDir, ...launch.process });

  await import('../../src/desktop/main.ts');
  // Imported after the entry and from the same registry, so these are the very modules that it
  // uses, with their state.
  const { stopRegister } = await import('../../src/app/register.ts');
  const { getPorts } = await import('../../src/platform/ports.ts');
  const { sql } = await import('../../src/db/sql.ts');
  // Only these two are faked: settle relies on a real setImmediate, and the server's sockets go on
  // working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The register stops first, while the environment and process properties it was started with are
  // still in place.
  onTestFinished(async () => {
    await stopRegister();
    vi.useRealTimers();
    vi.unstubAllEnvs();
    restoreProcess();
  });
  return { electron, updater, dataDir, getPorts, sql };
}

export async function startDesktop(launch?: Launch) {
  const loaded = await loadDesktop(launch);
  const { electron, getPorts } = loaded;
  // Must be asked for before becomeReady, because an event that was emitted earlier is not
  // replayed.
  const opened = electron.next('load');
  electron.becomeReady();
  const window: FakeElectron['windows'][number] = await opened;
  // The port is read only once a window has begun to load.
  const api = new Client(`http://127.0.0.1:${getPorts().server}`);

  /** First-run setup, which sets the Master PIN. Gives the owner's client. */
  async function setUpShop(): Promise<Client> {
    await api.post('/api/auth/setup/initialize', setupRequest()).ok();
    const { access_token } = await api.post('/api/auth/login', { email: emailOf('owner'), password: PASSWORD }).ok();
    return new Client(api.origin, async () => access_token);
  }

  return { ...loaded, window, setUpShop, bridge: runBridgeScript(electron, window.webContents).desktopBridge };
}

/** Runs a bundled bridge script as a sandbox would, in the page's current document. Gives the page's globals. */
export function runBridgeScript(electron: FakeElectron, page: Page, name = 'main-window'): Json {
  const globals: Json = {};
  // The frame and the inbox are those of the document at this moment. After a navigation this
  // bridge still sends as the old frame and no longer hears the page's messages.
  const event = { sender: page, senderFrame: page.mainFrame };
  const { inbox } = page;
  const ipcRenderer = {
    on: inbox.on.bind(inbox),
    removeListener: inbox.removeListener.bind(inbox),
    send: (channel: string, message: unknown) => electron.ipcMain.emit(channel, event, message),
    // The copy keeps whatever a listener sets on the event, such as returnValue, off the event
    // that the other calls share.
    sendSync: (channel: string, message: unknown) => electron.ipcMain.emit(channel, { ...event }, message),
    async invoke(channel: string, ...args: unknown[]) {
      const handler = electron.handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for ${channel}`);
      // Cloning both ways imitates the process boundary: a function in an argument or a result
      // throws, and neither side can change the other's objects.
      return structuredClone(await handler(event, ...structuredClone(args)));
    },
  };
  const contextBridge = { exposeInMainWorld: (key: string, value: unknown) => Reflect.set(globals, key, value) };
  const require = (id: string) => (id === 'electron' ? { contextBridge, ipcRenderer } : undefined);
  // The new context has no Node globals beyond those listed, so a script that reaches for another
  // one fails here.
  runInNewContext(bundled(name), { require, crypto, process: { platform: process.platform } });
  return globals;
}

function bundled(name: string): string {
  const entryPoints = [`src/desktop/preload/${name}.ts`];
  // Everything but Electron is bundled in, which is why the require above needs to know no other
  // module.
  const bundle = () => buildSync({ entryPoints, bundle: true, format: 'cjs', external: ['electron'], write: false });
  const script = scripts.get(name) ?? bundle().outputFiles[0]?.text ?? '';
  scripts.set(name, script);
  return script;
}

/** Gives what puts the process back, without the listeners that the entry adds to it. */
function disguiseProcess(properties: object): () => void {
  const watched: [NodeJS.EventEmitter, string][] = [
    ...PROCESS_EVENTS.map((name): [NodeJS.EventEmitter, string] => [process, name]),
    [process.stdout, 'error'],
    [process.stderr, 'error'],
  ];
  // These lists are copies taken before the entry loads, so they lack the listeners it adds.
  const listeners = watched.map(([emitter, name]) => ({ emitter, name, before: emitter.listeners(name) }));
  // A key that the process lacks, such as resourcesPath, is recorded as undefined and is set to
  // that afterwards.
  const originals = Object.keys(properties).map((key) => [key, Reflect.get(process, key)] as const);
  // Plain assignment would not change a read-only property such as platform. Staying configurable
  // lets the same function define the original again.
  const define = ([key, value]: readonly [string, unknown]) =>
    Object.defineProperty(process, key, { value, configurable: true, writable: true });
  Object.entries(properties).forEach(define);
  return () => {
    originals.forEach(define);
    for (const { emitter, name, before } of listeners) {
      emitter.removeAllListeners(name);
      for (const listener of before) emitter.on(name, (...args) => listener(...args));
    }
  };
}
