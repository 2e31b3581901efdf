import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { readSecureFile } from '../../src/platform/secure-file.ts';
import { type EmailRecoveryLink, emailRecoveryLink } from '../../src/shop/identity/email-recovery.ts';
import { authorizeMasterPin, setMasterPin } from '../../src/shop/identity/master-pin.ts';
import { clock } from '../support/clock.ts';
import { emailOf, MASTER_PIN, useShop } from '../support/shop.ts';
import { fromAddress, login, sessionOf, standingOf } from './sign-in-steps.ts';

const shop = useShop({ prepare: (shop) => shop.as('manager') });
const recover = (name: string, master_pin: unknown = MASTER_PIN, headers = {}) =>
  shop.anonymous.post(
    '/api/auth/recover-password',
    { email: emailOf(name), master_pin, new_password: 'fresh' },
    headers,
  );

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

describe('by Master PIN', () => {
  it('resets an owner on the computer itself, and ends their sessions', async () => {
    const session = await sessionOf(shop, 'owner');
    clock.advance({ seconds: 1 });
    expect((await recover('owner', MASTER_PIN, fromAddress('192.168.1.9'))).status).toBe(403);
    expect(await standingOf(session)).toEqual([200, 200]);
    await recover('owner').ok();
    expect(await standingOf(session)).toEqual([401, 401]);
    await login(shop, 'owner', { password: 'fresh' }).ok();
    expect([getSettingValue('last_password_recovery_user_id'), getSettingValue('last_owner_recovery_at')]).toEqual([
      shop.owner.id,
      null,
    ]);
  });

  it('promotes an account only when the store is stranded', async () => {
    expect((await recover('manager')).body.error).toBe('No active owner account found with that email on this install');
    sql("UPDATE users SET is_active = 0 WHERE role = 'owner'").run();
    expect((await recover('owner')).body.error).toBe('No active account found with that email on this install');
    expect((await recover('manager').ok()).message).toContain('Owner access restored.');
    expect((await login(shop, 'manager', { password: 'fresh' }).ok()).user.role).toBe('owner');
    expect(getSettingValue('last_owner_recovery_at')).toBe('2026-03-10 12:00:00');
  });

  it('locks the budget of an address at the fifth wrong PIN, for 15 minutes from the first', async () => {
    const statuses = [];
    for (const pin of ['0000', MASTER_PIN, '0001', '0002', '0003', '0004', 9731, '973', '0005', MASTER_PIN]) {
      statuses.push((await recover('owner', pin)).status);
      clock.advance({ minutes: 1 });
    }
    expect(statuses).toEqual([403, 200, 403, 403, 403, 403, 403, 403, 429, 429]);
    expect(authorizeMasterPin(MASTER_PIN, 'http:master-pin:127.0.0.1')).toMatchObject({ status: 429 });
    expect(authorizeMasterPin(MASTER_PIN, 'ipc:backup')).toEqual({ ok: true });
    clock.advance({ minutes: 7, seconds: 1 });
    await recover('owner').ok();
  });

  it('tells a damaged PIN file from a missing one', async () => {
    const file = join(shop.dataDir, 'master-pin.enc');
    fs.writeFileSync(file, 'damaged');
    expect((await recover('owner')).status).toBe(403);
    fs.rmSync(file);
    expect((await recover('owner')).status).toBe(409);
  });

  it('keeps the old PIN when writing the new one fails halfway', async () => {
    const write = fs.writeFileSync;
    vi.spyOn(fs, 'writeFileSync').mockImplementationOnce((path) => {
      write(path, 'half');
      throw new Error('ENOSPC');
    });
    syncBuiltinESMExports();
    expect(() => setMasterPin('1111')).toThrow('ENOSPC');
    await recover('owner').ok();

    clock.advance({ days: 1 });
    setMasterPin('1111');
    await recover('owner', '1111').ok();
    expect(JSON.parse(readSecureFile('master-pin.enc') ?? '')).toMatchObject({
      createdAt: '2026-03-10T12:00:00.000Z',
      updatedAt: '2026-03-11T12:00:00.000Z',
    });
  });
});

it('resets an owner for the holder of a hosted register’s key', async () => {
  const reset = (name: string, key = 'key') =>
    shop.anonymous.post(
      '/api/auth/hosted/reset-owner-password',
      { email: emailOf(name), new_password: 'fresh' },
      { 'x-pellic-setup-token': key },
    );
  expect(await reset('owner')).toMatchObject({ status: 404, body: { error: 'Not found' } });
  vi.stubEnv('PELLIC_SETUP_TOKEN', 'key');
  expect([
    (await reset('owner', 'guess')).status,
    (await recover('owner')).status,
    (await reset('manager')).status,
  ]).toEqual([403, 403, 404]);
  await reset('owner').ok();
  await login(shop, 'owner', { password: 'fresh' }).ok();
});

describe('by e-mail', () => {
  const CLOUD = '/api/auth/recover-password/cloud';
  const complete = (fields = {}) =>
    shop.anonymous.post(`${CLOUD}/complete`, { reset_id: 'reset-0001', new_password: 'fresh', ...fields });
  const refusedWith = (status: number) => () => Promise.reject(Object.assign(new Error('Refused'), { status }));
  let link: EmailRecoveryLink;

  beforeEach(() => {
    const wired = emailRecoveryLink.get();
    onTestFinished(() => emailRecoveryLink.provide(wired));
    link = {
      isEmailRecoveryAvailable: () => true,
      ensureOwnerEmailVerification: async () => false,
      isOwnerEmailVerified: async () => true,
      requestPasswordReset: async () => ({ reset_id: 'reset-0001', expires_at: 5 }),
      getPasswordResetStatus: async () => ({}),
      redeemPasswordReset: vi.fn(async () => ({})),
    };
    emailRecoveryLink.provide(link);
  });

  it('is unavailable without the link, or when no active owner has the registered address', async () => {
    link.isEmailRecoveryAvailable = () => false;
    expect(await complete()).toMatchObject({ status: 409, body: { code: 'email_recovery_unavailable' } });
    link.isEmailRecoveryAvailable = () => true;
    sql("UPDATE settings SET value = ? WHERE key = 'email'").run(emailOf('manager'));
    expect((await complete()).body.code).toBe('email_recovery_unavailable');
  });

  it('verifies the address, waits for the approval, and spends it last', async () => {
    expect(await shop.anonymous.post(`${CLOUD}/request`)).toMatchObject({
      status: 202,
      body: { step: 'verify_email', email_hint: 'o***@example.invalid' },
    });
    expect(await shop.anonymous.get(`${CLOUD}/verification`).ok()).toEqual({ verified: true });
    link.ensureOwnerEmailVerification = async () => true;
    expect(await shop.anonymous.post(`${CLOUD}/request`).ok()).toEqual({
      step: 'reset',
      reset_id: 'reset-0001',
      expires_at: null,
      email_hint: null,
    });
    expect(await shop.anonymous.get(`${CLOUD}/status?reset_id=reset-0001`).ok()).toEqual({ status: 'pending' });

    for (const fault of [{ reset_id: '../../other' }, { new_password: 'abc' }])
      expect((await complete(fault)).status).toBe(400);
    expect(link.redeemPasswordReset).not.toHaveBeenCalled();
    await complete().ok();
    await login(shop, 'owner', { password: 'fresh' }).ok();
  });

  it.each([
    [409, 409, 'This reset has not been approved or has expired.'],
    [429, 429, 'Too many reset requests. Try again later.'],
    [404, 404, 'Reset request not found.'],
    [500, 502, 'Could not reach Dunmere.'],
  ])('answers the service’s %i with %i and keeps the password', async (theirs, status, error) => {
    link.redeemPasswordReset = refusedWith(theirs);
    expect(await complete()).toMatchObject({ status, body: { error } });
    await login(shop, 'owner').ok();
  });

  it('never promotes an account that lost its ownership meanwhile', async () => {
    link.redeemPasswordReset = async () => sql("UPDATE users SET role = 'manager'").run();
    expect(await complete()).toMatchObject({
      status: 409,
      body: { error: expect.stringContaining('cannot be reused') },
    });
    expect((await login(shop, 'owner').ok()).user.role).toBe('manager');
  });
});
