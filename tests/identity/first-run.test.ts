/*
 * Covers the setup call that gives an empty register its owner, its settings and its Master PIN.
 * Each test posts a valid request with a few fields replaced, then compares the answer with what
 * was stored, reading the settings table and the PIN file directly. Success must happen only once,
 * while a refused or failed attempt must leave the register ready for another try. Several tests
 * prove that by ending with a setup that works.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import jwt from 'jsonwebtoken';
import { afterEach, expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { host } from '../../src/platform/host.ts';
import { authorizeMasterPin } from '../../src/shop/identity/master-pin.ts';
import { forgetIdentityState } from '../support/identity-state.ts';
import { useRegister } from '../support/register.ts';
import { setupRequest } from '../support/shop.ts';
import { claimsOf, fromAddress } from './sign-in-steps.ts';

const register = useRegister();
const setUp = (fields = {}, headers = {}) =>
  register.anonymous.post('/api/auth/setup/initialize', setupRequest(fields), headers);
const status = () => register.anonymous.get('/api/auth/setup/status').ok();
const settings = (): Record<string, string> =>
  Object.fromEntries(
    sql<{ key: string; value: string }>('SELECT * FROM settings')
      .all()
      .map(({ key, value }) => [key, value]),
  );
const pinFile = () => join(register.dataDir, 'master-pin.enc');

// The hosted environment variables and the replaced secure storage would otherwise carry over into
// the tests that follow and change who may set up and whether a PIN can be stored.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it('succeeds once, with the defaults of the country, and signs the owner in', async () => {
  expect(await status()).toMatchObject({
    needsSetup: true,
    userCount: 0,
    masterPinAvailable: true,
    cloudRecoveryAvailable: false,
  });
  // The input is untidy on purpose. 'nl' must be stored as NL, the email loses its spaces and
  // capitals, and the local number 06 12345678 becomes +31612345678. The undefined currency and
  // timezone drop out of the JSON, so EUR and Europe/Amsterdam have to come from the country. The
  // PIN is a number here and must later match the string '9731'.
  const fields = {
    country: 'nl',
    currency: undefined,
    timezone: undefined,
    service_model: ' QSR ',
    email: ' Olive@Example.Invalid ',
    phone: '06 12345678',
    tax_registered: false,
    state_code: null,
    product_analytics_level: 'off',
    cloud_server_url: 'https://elsewhere.invalid',
    master_pin: 9731,
  };

  const replies = await Promise.all([setUp(fields), setUp(fields)]);
  // Either of the two simultaneous requests may win, so the statuses are sorted before the
  // comparison. The loser must get 403 and not create a second owner.
  expect(replies.map((reply) => reply.status).sort()).toEqual([200, 403]);
  const answer = replies.find((reply) => reply.status === 200)?.body;
  expect(answer).toMatchObject({
    expires_in: 86_400,
    user: { email: 'olive@example.invalid', role: 'owner' },
    tenant: { id: 1, business_name: 'Corner Café', currency_symbol: '€', decimal_separator: ',' },
  });
  const claims = Object.keys(claimsOf(answer.access_token)).sort();
  expect(claims).toEqual(['email', 'exp', 'iat', 'jti', 'role', 'userId', 'valid_after']);
  // The settings are stored as text, so switches appear as 'false' or '0'. The confirmation time
  // is compared to the millisecond, which needs a clock fixed for the test.
  expect(settings()).toMatchObject({
    country: 'NL',
    currency: 'EUR',
    timezone: 'Europe/Amsterdam',
    phone: '+31612345678',
    billing_type: 'prepaid',
    tables_required: 'false',
    tax_registered: 'false',
    telemetry_enabled: 'false',
    cloud_sync_enabled: '0',
    cloud_services_disabled_by_user: 'true',
    country_confirmed_at: '2026-03-10T12:00:00.000Z',
  });
  // The cloud address sent with the setup must not find its way into the settings.
  expect(getSettingValue('cloud_server_url')).not.toContain('elsewhere');
  expect(authorizeMasterPin('9731', 'test')).toEqual({ ok: true });
  expect(await status()).toMatchObject({ needsSetup: false, userCount: 1, language: 'en' });
  expect((await register.anonymous.post('/api/auth/setup/seed')).status).toBe(410);
});

it('issues a token that survives a restart and that nothing in the database can verify', async () => {
  const { access_token } = await setUp().ok();
  // No process is restarted here; forgetting the identity state takes the place of a restart, and
  // the token must still be accepted afterwards.
  forgetIdentityState();
  await register.anonymous.withToken(access_token).get('/api/staff').ok();
  // Tries the value of each settings row as the signing key. If one verified the token, the key
  // would be lying in the database.
  for (const value of Object.values(settings())) expect(() => jwt.verify(access_token, value)).toThrow();
});

it('answers the first fault, and writes nothing', async () => {
  const before = settings();
  // The rows stand in the order in which the checks run, so moving one breaks the test. A country
  // with a leading space is refused, although lower case is accepted. The last value has a
  // toString that is not a function, so converting it to a string carelessly would throw instead
  // of giving a 400.
  const faults: [object, string][] = [
    [{ country: ' NL' }, 'A valid country is required'],
    [{ currency: null }, 'Invalid currency'],
    [{ timezone: 'Mars/Olympus' }, 'Invalid timezone'],
    [{ business_phone: '12' }, 'Invalid phone number format'],
    [{ name: '  ' }, 'Name, email, and password are required'],
    [{ password: 12345 }, 'Password must be at least 4 characters long.'],
    [{ email: 'olive' }, 'A valid email is required'],
    [{ terms_accepted: 'true' }, 'You must accept the Terms'],
    [{ master_pin: '12345' }, 'A 4-digit Master PIN is required'],
    [{ owner_approval_pin: '123' }, 'A 4-6 digit owner Approval PIN is required'],
    [{ owner_approval_pin_confirmation: '0000' }, 'Owner Approval PINs do not match'],
    [{ business_type: 'Restaurant' }, 'only supports restaurant businesses'],
    [{ setup_profile: 'full' }, 'Invalid setup profile'],
    [{ service_model: { toString: 1 } }, 'Invalid service model'],
  ];
  for (const [index, [, message]] of faults.entries()) {
    // Sends this fault together with those after it. The first request carries all fourteen and
    // must name the country; the last carries only the service model.
    const reply = await setUp(Object.assign({}, ...faults.slice(index).map(([fields]) => fields)));
    expect(reply).toMatchObject({ status: 400, body: { error: expect.stringContaining(message) } });
  }
  expect([(await status()).userCount, existsSync(pinFile()), settings()]).toEqual([0, false, before]);
});

it('is confined to the computer itself, and on a hosted register to the holder of its key', async () => {
  const refused = { status: 403, body: { error: 'Initial setup must be completed on the POS computer.' } };
  // Headers made from the local address do not help: the call is refused, though the same call
  // without them is accepted on a register that is not hosted.
  expect(await setUp({}, fromAddress('127.0.0.1'))).toMatchObject(refused);
  // From here on, being on the computer itself no longer suffices. The call is refused while no
  // key is configured, then without the key and with a wrong one, and succeeds only with the
  // matching key.
  vi.stubEnv('PELLIC_HOSTED', '1');
  expect(await setUp({}, { 'x-pellic-setup-token': '' })).toMatchObject(refused);
  vi.stubEnv('PELLIC_SETUP_TOKEN', 'key');
  expect(await setUp()).toMatchObject(refused);
  expect(await setUp({}, { 'x-pellic-setup-token': 'other' })).toMatchObject(refused);
  await setUp({}, { 'x-pellic-setup-token': 'key' }).ok();
});

it('stays possible when the Master PIN or a setting cannot be stored', async () => {
  // The trigger makes each insert into the settings fail. A temporary trigger exists only on the
  // connection that created it, so it has to be made on the one the register itself uses.
  getDatabase().exec("CREATE TEMP TRIGGER full_disk BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, 'full'); END");
  expect(await setUp({ master_pin: '1111' })).toMatchObject({ status: 500, body: { error: 'Setup failed' } });
  getDatabase().exec('DROP TRIGGER full_disk');
  // Only the next encryption fails; the attempt after it gets the real one back.
  vi.spyOn(host().secureStorage, 'encryptString').mockImplementationOnce(() => {
    throw new Error('The keyring is locked');
  });
  expect(await setUp()).toMatchObject({ status: 500, body: { error: 'Setup failed' } });
  // A success here shows that neither failure left an owner behind, since a register that is
  // already set up answers 403.
  await setUp().ok();
});

it('goes without a Master PIN where there is no secure storage', async () => {
  vi.spyOn(host().secureStorage, 'isEncryptionAvailable').mockReturnValue(false);
  // 'none' is not a four-digit PIN. It passes because the PIN is not checked when it could not be
  // stored anyway.
  await setUp({ master_pin: 'none' }).ok();
  expect(existsSync(pinFile())).toBe(false);
  expect(authorizeMasterPin('9731', 'test')).toMatchObject({ status: 503 });
});

it('takes over from a currency reset without seeding', async () => {
  const reset = { country: 'DE', currency: 'EUR', timezone: 'Europe/Berlin' };
  getDatabase().exec('CREATE TABLE IF NOT EXISTS _mirel_meta (key TEXT PRIMARY KEY, value TEXT)');
  sql("INSERT INTO _mirel_meta (key, value) VALUES ('currency_reset_pending', ?)").run(JSON.stringify(reset));
  expect((await status()).currencyReset).toEqual(reset);

  await setUp({ ...reset, setup_profile: 'demo' }).ok();
  // The request asked for 'demo', but the pending reset wins: the profile is stored as 'empty' and
  // no products are added.
  expect(getSettingValue('setup_profile')).toBe('empty');
  expect(sqlValue('SELECT COUNT(*) FROM products').get()).toBe(0);
  // The setup uses up the pending reset, so a later status call has no such row to report.
  expect(sqlValue("SELECT 1 FROM _mirel_meta WHERE key = 'currency_reset_pending'").get()).toBeUndefined();
});
