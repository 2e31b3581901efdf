import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, onTestFinished, vi } from 'vitest';
import { listFolder } from '../../src/db/replacement/files.ts';
import { DRIVE_RESTORE_CONFIRMATION } from '../../src/links/drive/backups/jobs.ts';
import { maybeRunScheduled } from '../../src/links/drive/backups/schedule.ts';
import { stagingFolder } from '../../src/links/drive/backups/staging.ts';
import { googleEndpoints, PUBLIC_GOOGLE } from '../../src/links/drive/google/endpoints.ts';
import { driveQueue } from '../../src/links/drive/queue.ts';
import { googleDriveLink } from '../../src/links/drive/service.ts';
import { log } from '../../src/platform/log.ts';
import type { Json } from '../support/client.ts';
import { MASTER_PIN, type ShopOptions, useShop } from '../support/shop.ts';
import { CLIENT, Google } from './google.ts';

export const DRIVE = '/api/settings/google-drive';

/** The Google of the current test. */
export let google: Google;

export function limitRequestsTo(requestTimeoutMs: number): void {
  const { origin } = google;
  googleEndpoints.provide({ ...PUBLIC_GOOGLE, oauth: origin, identity: origin, api: origin, requestTimeoutMs });
}

/** A shop with an OAuth client, a Google on loopback, and a browser in which the owner consents. */
export function useDriveShop(options: ShopOptions = {}) {
  const shop = useShop({ ...options, host: { ...options.host, openExternal: (url) => google.consent(url) } });
  beforeEach(async () => {
    Object.assign(process.env, { GOOGLE_DRIVE_CLIENT_ID: CLIENT.id, GOOGLE_DRIVE_CLIENT_SECRET: CLIENT.secret });
    google = await new Google().start();
    limitRequestsTo(PUBLIC_GOOGLE.requestTimeoutMs);
    rmSync(stagingFolder(), { recursive: true, force: true });
  });
  afterEach(() => googleDriveLink.stopWork());

  const status = (): Promise<Json> => shop.owner.get(DRIVE).ok();
  const settled = () => driveQueue.drained().then(status);
  const startBackup = () => shop.owner.post(`${DRIVE}/backup-now`);
  const startRestore = (file_id: string, changes = {}) =>
    shop.owner.post(`${DRIVE}/restore`, {
      master_pin: MASTER_PIN,
      confirmation: DRIVE_RESTORE_CONFIRMATION,
      file_id,
      ...changes,
    });
  return {
    shop,
    status,
    startBackup,
    startRestore,
    /** The status once all Drive work has ended. */
    settled,
    connect: (body = {}) => shop.owner.post(`${DRIVE}/connect`, { warning_acknowledged: true, ...body }),
    backUp: () => startBackup().ok().then(settled),
    restore: (fileId: string, changes = {}) => startRestore(fileId, changes).ok().then(settled),
    hourlyCheck: () => maybeRunScheduled().then(settled),
    hasTokenFile: () => existsSync(join(shop.dataDir, 'google-drive-token.enc')),
    staged: () => listFolder(stagingFolder()),
  };
}

/** Gives the function that lists what has been logged as an error since. */
export function loggedFailures(): () => string[] {
  const spy = vi.spyOn(log, 'error');
  onTestFinished(() => spy.mockRestore());
  return () => spy.mock.calls.map((call) => call.join(' '));
}

export const refused = (status: number, error: string) => ({ status, body: { error } });
