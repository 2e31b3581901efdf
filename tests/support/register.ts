import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { forgetRequestCounts } from '../../src/api/http/request-limit.ts';
import { startRegister, stopRegister } from '../../src/app/register.ts';
import { localBackup } from '../../src/backup/local/service.ts';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { now } from '../../src/db/timestamps.ts';
import { type Host, setHost } from '../../src/platform/host.ts';
import { createWindowlessHost } from '../../src/platform/windowless-host.ts';
import { Client } from './client.ts';
import { clock, TEST_START } from './clock.ts';
import { forgetIdentityState, snapshotSecureFiles } from './identity-state.ts';

export interface RegisterOptions {
  env?: Record<string, string>;
  /** Replaces parts of the windowless host. */
  host?: Partial<Host>;
  /** Runs once; every test then starts from the database that it leaves. */
  prepare?: (register: Register) => Promise<unknown>;
}

export class Register {
  dataDir = '';
  ports = { server: 0, kds: 0, serverApp: 0 };
  /** Runs the same reset that runs before each test. */
  reset = () => {};

  /** A client of the main listener that has not signed in. */
  get anonymous(): Client {
    return this.on('server');
  }

  /** A client of any listener, with the token of the client `as`. */
  on(listener: keyof Register['ports'], as?: Client): Client {
    return new Client(`http://127.0.0.1:${this.ports[listener]}`, as?.token);
  }
}

/**
 * Runs one register for the test file, in this process, on a temporary folder and free ports. Before each test the
 * database, the clock and the rate limits are reset to their state after `prepare`.
 */
export function useRegister(options: RegisterOptions = {}): Register {
  return runForFile(new Register(), options);
}

export function runForFile<R extends Register>(register: R, options: RegisterOptions): R {
  let prepared: Buffer;
  let restoreSecureFiles: () => void;

  beforeAll(async () => {
    register.dataDir = mkdtempSync(join(tmpdir(), 'mirel-test-'));
    Object.assign(process.env, {
      MIREL_E2E_USER_DATA_DIR: register.dataDir,
      MIREL_AUTH_RATE_LIMIT_MAX: '1000',
      PORT: '0',
      KDS_PORT: '0',
      SERVER_APP_PORT: '0',
      ...options.env,
    });
    clock.set(TEST_START);
    setHost({ ...createWindowlessHost(), printToPdf: printWithoutChromium, ...options.host });
    register.ports = await startWithoutAutomaticBackup();
    followTheClock();
    await options.prepare?.(register);
    prepared = getDatabase().serialize();
    restoreSecureFiles = snapshotSecureFiles(register.dataDir);
  });

  register.reset = () => {
    clock.set(TEST_START);
    forgetRequestCounts();
    forgetIdentityState();
    restoreSecureFiles();
    closeDatabase();
    writeFileSync(getDbPath(), prepared);
    initDatabase(false, true);
    followTheClock();
  };
  beforeEach(register.reset);

  afterAll(async () => {
    vi.useRealTimers();
    await stopRegister();
    rmSync(register.dataDir, { recursive: true, force: true });
  });

  return register;
}

/** Only the peer tests may depend on the machine's Chromium. */
async function printWithoutChromium(): Promise<Buffer> {
  return Buffer.from('%PDF');
}

/** The backup's timer runs in real time, so in a long test file it would close the sockets of whichever test is running. */
async function startWithoutAutomaticBackup(): Promise<Register['ports']> {
  const armTimers = vi.spyOn(localBackup, 'start').mockImplementation(() => {});
  try {
    return await startRegister();
  } finally {
    armTimers.mockRestore();
  }
}

/** Makes column defaults read the controlled clock, as the code's own timestamps do. */
function followTheClock(): void {
  getDatabase().function('current_timestamp', now);
}
