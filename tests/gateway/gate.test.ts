import jwt from 'jsonwebtoken';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { getJWTSecret } from '../../src/shop/identity/jwt-secret.ts';
import { clearInMemoryRevokedTokens, isTokenRevoked, revokeToken } from '../../src/shop/identity/revocation.ts';
import { signDeviceToken, signSessionToken } from '../../src/shop/identity/session-tokens.ts';
import { clock } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';
import { rawRequest } from './raw-http.ts';

const shop = useShop();

const PROTECTED = '/api/pos-info';
const ID = '123e4567-e89b-42d3-a456-426614174000';
const INVALID = { status: 401, body: { error: 'Invalid or expired token' } };

const ownerToken = (claims = {}) => signSessionToken({ userId: shop.owner.id, ...claims });
const ask = (token: string, path = PROTECTED, headers = {}) => shop.anonymous.withToken(token).get(path, headers);

describe('without a token', () => {
  it.each([
    'GET /api/pos-info',
    'GET /API/Pos-Info/',
    'GET http://localhost/api/pos-info',
    'GET http://localhost/api\\pos-info',
    'GET /api/pos-info?/api/health',
    'GET /api/pos-info#/image',
    'GET /api/health/../pos-info',
    'GET /api/authorization/roles',
    'GET /apix',
    'POST /api/products/7/image',
    'GET /api/support-ticket/pre-login',
    `GET /api/support-ticket/pre-login/${ID.slice(1)}/status`,
  ])('%s is refused', async (line) => {
    const { status, answer } = await rawRequest(shop.ports.server, line);
    expect([status, answer]).toEqual([401, expect.stringContaining('{"error":"Authentication required"}')]);
  });

  it.each(['GET /%61pi/pos-info', 'GET //api/pos-info', 'GET /api/auth/../pos-info', 'GET /api/auth/%2e%2e/pos-info'])(
    '%s reaches no route',
    async (line) => expect((await rawRequest(shop.ports.server, line)).status).toBe(404),
  );

  it.each([
    'GET /API/Health',
    'POST /api/auth/login',
    'GET /api/products/7/image',
    'GET /api/customer-display/feed',
    'POST /api/support-ticket/pre-login',
    'GET /api/support-ticket/pre-login/profile',
    `GET /api/support-ticket/pre-login/${ID}/status`,
  ])('%s passes the gate', async (line) => {
    expect((await rawRequest(shop.ports.server, line)).answer).not.toContain('Authentication required');
  });
});

it('refuses every token but a live session token', async () => {
  const claims = { userId: shop.owner.id };
  expect((await ask(ownerToken())).status).toBe(200);
  for (const token of [
    jwt.sign(claims, 'another secret'),
    jwt.sign(claims, null, { algorithm: 'none' }),
    jwt.sign(claims, getJWTSecret(), { algorithm: 'HS512' }),
    signSessionToken(claims, -1),
    signSessionToken({ userId: 'nobody' }),
    signDeviceToken({ issuerId: shop.owner.id }),
    ownerToken({ support: { sid: 'not open', staff: 'Sam' } }),
    ` ${ownerToken()}`,
  ]) {
    expect(await ask(token)).toMatchObject(INVALID);
  }
});

it('refuses a token from before the second in which the credentials changed', async () => {
  const earlier = ownerToken();
  clock.advance({ seconds: 1 });
  sql('UPDATE users SET tokens_valid_after = ?').run(now());
  expect(await ask(earlier)).toMatchObject(INVALID);
  expect((await ask(ownerToken())).status).toBe(200);
});

it('sees a deactivation within thirty seconds, and at once on kitchen paths', async () => {
  const token = ownerToken();
  const setActive = (active: number) => sql('UPDATE users SET is_active = ?').run(active);
  await ask(token).ok();
  setActive(0);
  await ask(token).ok();
  expect(await ask(token, '/api/kds-info')).toMatchObject(INVALID);
  setActive(1);
  clock.advance({ seconds: 30 });
  await ask(token).ok();
});

it('keeps a revocation, as a digest, beyond memory, and the latest 5000 beyond their expiry', async () => {
  const token = ownerToken();
  revokeToken(token, Date.now() + 86_400_000);
  clearInMemoryRevokedTokens();
  expect(await ask(token)).toMatchObject(INVALID);
  const stored = sqlValue<string>('SELECT token_hash FROM revoked_tokens');
  expect(stored.all()).toEqual([expect.stringMatching(/^[0-9a-f]{64}$/)]);
  clock.advance({ days: 1 });
  await ask(ownerToken()).ok();
  expect(stored.all()).toHaveLength(1);

  const later = JSON.stringify(Array.from({ length: 5000 }, (_, n) => `later ${n}`));
  sql("INSERT INTO revoked_tokens SELECT value, 0, '' FROM json_each(?)").run(later);
  clock.advance({ minutes: 1 });
  await ask(ownerToken()).ok();
  expect(stored.all().sort()).toEqual(JSON.parse(later).sort());
});

it('holds at most 5000 revocations in memory, and refuses everyone when it cannot look the others up', async () => {
  for (let n = 0; n <= 5000; n++) revokeToken(`token ${n}`);
  expect([isTokenRevoked('token 0'), isTokenRevoked('token 1')]).toEqual([false, true]);
  sql('DROP TABLE revoked_tokens').run();
  expect(await ask(ownerToken())).toMatchObject(INVALID);
});

it('renews a token once half of its life is over, and revokes the old one a minute later', async () => {
  const old = ownerToken({ tenantId: 1 });
  const renew = async (value = '1') =>
    (await ask(old, PROTECTED, { 'x-accept-renewed-token': value })).headers.get('x-renewed-token');
  clock.advance({ hours: 12, seconds: -1 });
  expect(await renew()).toBeNull();
  clock.advance({ seconds: 1 });
  expect(await renew('true')).toBeNull();

  const timers = vi.spyOn(globalThis, 'setTimeout');
  onTestFinished(() => timers.mockRestore());
  const [renewed, again] = await Promise.all([renew(), renew()]);
  expect(again).toBe(renewed);
  const iat = Date.now() / 1000;
  expect(jwt.decode(renewed ?? '')).toMatchObject({ userId: shop.owner.id, tenantId: 1, iat, exp: iat + 86_400 });
  await ask(old).ok();

  const graceTimers = timers.mock.calls.filter(([, delay]) => delay === 60_000);
  expect(graceTimers).toHaveLength(1);
  graceTimers[0]?.[0]();
  expect(await ask(old)).toMatchObject(INVALID);
  await ask(renewed ?? '').ok();
});
