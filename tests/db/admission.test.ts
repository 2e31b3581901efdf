import { describe, expect, it, vi } from 'vitest';
import { announceReplacement, getDatabase } from '../../src/db/connection.ts';
import {
  beginDatabaseShutdown,
  bindToDatabase,
  DatabaseAdmissionReservation,
  isDatabaseMaintenanceActive,
  registerDatabaseMaintenanceEndListener,
  registerDatabaseMaintenanceStartListener,
  waitForDatabaseRequests,
  withDatabaseMaintenanceLock,
  withDatabaseRequest,
} from '../../src/db/maintenance/admission.ts';
import {
  consumeDatabaseMaintenanceHandoff,
  createDatabaseMaintenanceHandoff,
  MAINTENANCE_HANDOFF_HEADER,
  revokeDatabaseMaintenanceHandoff,
} from '../../src/db/maintenance/maintenance-handoff.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { clock } from '../support/clock.ts';
import { useRegister } from '../support/register.ts';

const register = useRegister();

const CANCELLED = { code: 'ERR_SHUTDOWN_ABORTED', message: 'Database maintenance cancelled during shutdown' };
const CLOSED = { code: 'ERR_SHUTDOWN_ABORTED', message: 'Database access is closed during shutdown' };

function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened };
}

const maintenanceBegun = () => expect.poll(isDatabaseMaintenanceActive).toBe(true);
const tokenFor = (reservation: DatabaseAdmissionReservation) => createDatabaseMaintenanceHandoff(reservation) ?? '';

async function healthStatus(token: string): Promise<number> {
  const reply = await fetch(`${register.anonymous.origin}/api/health`, {
    headers: { [MAINTENANCE_HANDOFF_HEADER]: token },
  });
  await reply.text();
  return reply.status;
}

describe('the maintenance lock', () => {
  it('waits for admitted work while all three listeners turn requests away, and then lets them in again', async () => {
    const request = gate();
    const order: string[] = [];
    const work = withDatabaseRequest(() => request.opened.then(() => order.push('request')));
    const backup = withDatabaseMaintenanceLock(() => order.push('backup'));
    await maintenanceBegun();
    const heldBack = withDatabaseRequest(() => order.push('sweep'));
    const restore = withDatabaseMaintenanceLock(() => order.push('restore'));

    for (const listener of ['server', 'kds', 'serverApp'] as const) {
      const reply = await register.on(listener).get('/API/health');
      expect([reply.status, reply.body]).toEqual([503, { error: 'Database maintenance in progress' }]);
    }
    request.open();
    await Promise.all([work, backup, heldBack, restore]);
    expect(order).toEqual(['request', 'backup', 'restore', 'sweep']);
    await register.anonymous.get('/api/health').ok();
  });

  it('runs holders in order, past one that fails, one that is cancelled and a listener that throws', async () => {
    const events: string[] = [];
    const removers = [
      registerDatabaseMaintenanceStartListener(() => JSON.parse('{')),
      registerDatabaseMaintenanceStartListener(() => events.push('start')),
      registerDatabaseMaintenanceEndListener(() => events.push('end')),
    ];
    const first = gate();
    const caller = new AbortController();
    const holders = Promise.allSettled([
      withDatabaseMaintenanceLock(() => first.opened.then(() => 'first')),
      withDatabaseMaintenanceLock(() => Promise.reject('broken')),
    ]);
    const cancelled = withDatabaseMaintenanceLock(() => events.push('cancelled'), caller.signal);
    const last = withDatabaseMaintenanceLock(() => events.push('last'));

    caller.abort();
    await expect(cancelled).rejects.toMatchObject(CANCELLED);
    first.open();
    await last;
    for (const remove of removers) remove();
    expect(await holders).toMatchObject([{ value: 'first' }, { reason: 'broken' }]);
    expect(events).toEqual(['start', 'end', 'start', 'end', 'start', 'last', 'end']);
  });

  it('gives up on work that does not drain, without running, and lets in what was held back', async () => {
    const stuck = new DatabaseAdmissionReservation();
    const backup = vi.fn();
    let heldBack: Promise<string> | undefined;
    const stopListening = registerDatabaseMaintenanceStartListener(() => {
      heldBack = withDatabaseRequest(() => 'ran');
    });
    await expect(withDatabaseMaintenanceLock(backup, undefined, 1)).rejects.toMatchObject({
      code: 'ERR_MAINTENANCE_DRAIN_TIMEOUT',
      message: 'Database maintenance timed out after 1ms waiting for active requests to drain',
    });
    stopListening();
    expect(await heldBack).toBe('ran');
    expect(backup).not.toHaveBeenCalled();
    await register.anonymous.get('/api/health').ok();
    stuck.release();
  });

  it('lets work that is held back be cancelled', async () => {
    const caller = new AbortController();
    await withDatabaseMaintenanceLock(async () => {
      const heldBack = withDatabaseRequest(() => 'ran', caller.signal);
      caller.abort();
      await expect(heldBack).rejects.toMatchObject(CANCELLED);
    });
    await expect(withDatabaseRequest(() => 'ran', caller.signal)).rejects.toMatchObject(CLOSED);
  });
});

it('lets work that has waited outside go on after a backup, but not in another database', async () => {
  const order: string[] = [];
  const inSameDatabase = bindToDatabase();
  const backup = withDatabaseMaintenanceLock(() => order.push('backup'));
  await maintenanceBegun();
  await Promise.all([inSameDatabase(() => order.push('work')), backup]);
  expect(order).toEqual(['backup', 'work']);
  announceReplacement();
  await expect(inSameDatabase(() => order.push('work'))).rejects.toMatchObject({ status: 503 });
});

describe('a handoff token', () => {
  it('carries an admission past a waiting holder, once', async () => {
    const outer = new DatabaseAdmissionReservation();
    const token = tokenFor(outer);
    const restore = vi.fn();
    const holder = withDatabaseMaintenanceLock(restore);
    await maintenanceBegun();

    expect([await healthStatus(token), await healthStatus(token)]).toEqual([200, 503]);
    revokeDatabaseMaintenanceHandoff(token);
    expect(restore).not.toHaveBeenCalled();
    outer.release();
    await holder;
    expect(createDatabaseMaintenanceHandoff(outer)).toBeNull();
  });

  it('gives its hold back when it expires or is revoked', () => {
    const outer = new DatabaseAdmissionReservation();
    const [punctual, late, unused] = [tokenFor(outer), tokenFor(outer), tokenFor(outer)];
    outer.release();

    clock.advance({ seconds: 15 });
    expect(consumeDatabaseMaintenanceHandoff(punctual)).toBe(outer);
    outer.release();
    clock.advance({ seconds: 1 });
    expect(consumeDatabaseMaintenanceHandoff(late)).toBeNull();
    expect(outer.isReleased()).toBe(false);
    revokeDatabaseMaintenanceHandoff(unused);
    expect(outer.isReleased()).toBe(true);
  });
});

// Last in the file: there is no way back from a shutdown.
it('refuses new work and cancels maintenance once shutdown has begun', async () => {
  const running = new DatabaseAdmissionReservation();
  const draining = withDatabaseMaintenanceLock(() => 'ran');
  await maintenanceBegun();
  const waiting = Promise.allSettled([
    draining,
    withDatabaseMaintenanceLock(() => 'ran'),
    withDatabaseRequest(() => 'ran'),
  ]);

  beginDatabaseShutdown();
  expect(await register.anonymous.get('/api/health')).toMatchObject({
    status: 503,
    body: { error: 'Database is shutting down' },
  });
  expect(getDatabase).toThrow(CLOSED.message);
  expect(() => initDatabase()).toThrow(CLOSED.message);
  expect(getSettingValue('kds_enabled')).toBe('true');
  await expect(waitForDatabaseRequests(1)).rejects.toMatchObject({ code: 'ERR_SHUTDOWN_TIMEOUT' });

  running.release();
  await waitForDatabaseRequests();
  expect(await waiting).toMatchObject([{ reason: CANCELLED }, { reason: CANCELLED }, { reason: CLOSED }]);
});
