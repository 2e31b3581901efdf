import bcrypt from 'bcrypt';
import jwt from 'jsonwebtoken';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { getJWTSecret } from '../../src/shop/identity/jwt-secret.ts';
import { signSessionToken } from '../../src/shop/identity/session-tokens.ts';
import { requireSession } from '../../src/shop/identity/sessions.ts';
import type { Client } from '../support/client.ts';
import { clock, TEST_START } from '../support/clock.ts';
import { forgetIdentityState } from '../support/identity-state.ts';
import { connectScreen } from '../support/kitchen-screen.ts';
import { emailOf, PASSWORD, useShop } from '../support/shop.ts';
import { claimsOf, fromAddress, login, sessionOf, standingOf } from './sign-in-steps.ts';

const ids = { cashier: '', manager: '' };
const shop = useShop({
  env: { MIREL_AUTH_RATE_LIMIT_MAX: '10' },
  async prepare(shop) {
    for (const role of ['cashier', 'manager'] as const) ids[role] = (await shop.as(role)).id;
    await shop.owner.put(`/api/staff/${ids.cashier}`, { login_pin: '2468' }).ok();
  },
});

const edit = (role: keyof typeof ids, fields: object) => shop.owner.put(`/api/staff/${ids[role]}`, fields).ok();
const switchTo = (client: Client, pin: unknown, device_token?: string, headers = {}) =>
  client.post('/api/auth/pin-switch', { pin, device_token }, headers);
const trustedDevice = async (): Promise<string> =>
  (await login(shop, 'manager', { trustDevice: true }).ok()).device_token;
const atTerminals = (session: Client) =>
  Promise.all(
    (['kds', 'serverApp'] as const).map(async (on) => (await shop.on(on, session).get('/api/auth/me')).status),
  );
const count = (replies: { status: number }[], status: number) =>
  replies.filter((reply) => reply.status === status).length;

describe('signing in', () => {
  it('answers the user and the tenant, and keeps the long lifetime through selection and refresh', async () => {
    const answer = await login(shop, 'cashier', {
      email: ' CASHIER@example.invalid ',
      rememberMe: 1,
      trustDevice: true,
    }).ok();
    expect(answer.user).toEqual({
      id: ids.cashier,
      name: 'cashier',
      email: emailOf('cashier'),
      role: 'cashier',
      category_ids: [],
    });
    expect([answer.expires_in, answer.device_token, answer.tenants[0].permission_ids.length]).toEqual([
      864_000,
      undefined,
      27,
    ]);

    const first = shop.anonymous.withToken(answer.access_token);
    const selected = await first.post('/api/auth/tenants/select').ok();
    await edit('cashier', { role: 'server' });
    const refreshed = await first.withToken(selected.access_token).post('/api/auth/refresh').ok();
    const { iat, exp, ...claims } = claimsOf(refreshed.access_token);
    expect([exp - iat, claims]).toMatchObject([864_000, { tenantId: 1, remember: true, role: 'server' }]);
    expect(await standingOf(first)).toEqual([200, 200]);
  });

  it('works in a store that has no country', async () => {
    sql("DELETE FROM settings WHERE key = 'country'").run();
    const [tenant] = (await login(shop, 'owner').ok()).tenants;
    expect(tenant).toMatchObject({
      country: '',
      currency: '',
      currency_fraction_digits: 2,
      timezone: 'America/New_York',
    });
  });

  it('locks an address at the fifth failure, counting an inactive account like a wrong password', async () => {
    await shop.owner.post(`/api/staff/${ids.cashier}/deactivate`).ok();
    expect((await login(shop, 'cashier')).body).toEqual({ error: 'Invalid credentials', attempts_remaining: 4 });
    for (const password of ['wrong', 1234, {}]) await login(shop, 'owner', { password });
    expect((await login(shop, 'nobody')).body).toMatchObject({ attempts_remaining: 0, lockout_minutes: 15 });
    clock.advance({ minutes: 14, seconds: 1 });
    expect(await login(shop, 'owner')).toMatchObject({ status: 429, body: { lockout_minutes: 1 } });
    clock.advance({ minutes: 1 });
    await login(shop, 'owner').ok();
  });

  it.each(['server', 'kds', 'serverApp'] as const)('compares five passwords of a burst on %s', async (listener) => {
    const guess = () => shop.on(listener).post('/api/auth/login', { email: emailOf('owner'), password: 'wrong' });
    const replies = await Promise.all(Array.from({ length: 30 }, guess));
    expect([count(replies, 401), count(replies, 429)]).toEqual([5, 25]);
  });
});

it.each<[change: string, by: 'password' | 'PIN', status: number]>([
  ["password = 'another hash'", 'password', 401],
  ['is_active = 0', 'password', 401],
  ['login_pin_hash = NULL', 'PIN', 403],
  ["login_pin_hash = 'another hash'", 'PIN', 403],
  ['is_active = 0', 'PIN', 403],
])('honours %s, set while the %s is being compared', async (change, by, status) => {
  await shop.owner.token();
  const { compare } = bcrypt;
  const comparing = vi.spyOn(bcrypt, 'compare').mockImplementationOnce((secret, hash) => {
    sql(`UPDATE users SET ${change} WHERE id = ?`).run(ids.cashier);
    return compare(secret, hash);
  });
  onTestFinished(() => comparing.mockRestore());
  expect((await (by === 'PIN' ? switchTo(shop.owner, '2468') : login(shop, 'cashier'))).status).toBe(status);
});

it('ends every token that descends from an earlier sign-in, also one from the second of the password change', async () => {
  await edit('manager', { login_pin: '1379' });
  const [stolen, device_token] = [await sessionOf(shop, 'manager'), await trustedDevice()];
  const colleague = await sessionOf(shop, 'cashier');
  const successorOf = async (session: Client, route: string, body?: object) =>
    session.withToken((await session.post(`/api/auth/${route}`, body).ok()).access_token);
  clock.advance({ hours: 13 });
  const { headers } = await stolen.get('/api/staff/approvers', { 'x-accept-renewed-token': '1' });
  const successors = [
    stolen.withToken(headers.get('x-renewed-token') ?? ''),
    await successorOf(stolen, 'tenants/select'),
    await successorOf(await successorOf(stolen, 'refresh'), 'refresh'),
    await successorOf(await successorOf(stolen, 'refresh'), 'pin-switch', { pin: '1379' }),
    await successorOf(shop.anonymous, 'pin-switch', { pin: '1379', device_token }),
  ];
  for (const session of successors) expect(await standingOf(session)).toEqual([200, 200]);

  await stolen.post('/api/auth/password/change', { current_password: PASSWORD, password: 'next' }).ok();
  for (const session of successors) {
    expect([await standingOf(session), await atTerminals(session)].flat()).toEqual([401, 401, 401, 401]);
  }
  const anew = await sessionOf(shop, 'manager', { password: 'next' });
  expect(await standingOf(await successorOf(anew, 'refresh'))).toEqual([200, 200]);
  // The age of somebody else's session says nothing about the user who takes the register over.
  expect(await standingOf(await successorOf(colleague, 'pin-switch', { pin: '1379' }))).toEqual([200, 200]);
});

it.each<[string, (session: Client) => Promise<unknown>]>([
  ['a logout', (session) => session.post('/api/auth/logout').ok()],
  ['a PIN switch', (session) => switchTo(session, '2468').ok()],
  [
    'a password change',
    (session) => session.post('/api/auth/password/change', { current_password: PASSWORD, password: 'next' }).ok(),
  ],
  ['a new override PIN', () => edit('manager', { pin: '1111' })],
  ['a new login PIN', () => edit('manager', { login_pin: '1111' })],
  [
    'a deactivation that is taken back',
    async () => {
      for (const action of ['deactivate', 'reactivate'])
        await shop.owner.post(`/api/staff/${ids.manager}/${action}`).ok();
    },
  ],
])('ends a session for good on %s', async (_name, act) => {
  const session = await sessionOf(shop, 'manager');
  expect([await standingOf(session), await atTerminals(session)].flat()).toEqual([200, 200, 200, 200]);
  clock.advance({ seconds: 1 });
  await act(session);
  expect([await standingOf(session), await atTerminals(session)].flat()).toEqual([401, 401, 401, 401]);
  forgetIdentityState();
  expect([await standingOf(session), await atTerminals(session)].flat()).toEqual([401, 401, 401, 401]);
  expect((await session.post('/api/auth/refresh')).body).toEqual({ error: 'Invalid token' });
});

it('lets people in while the clock is behind their last change of credentials, and ends their sessions at the next', async () => {
  await edit('manager', { login_pin: '1379' });
  const before = await sessionOf(shop, 'cashier');
  expect(await standingOf(before)).toEqual([200, 200]);
  clock.set('2020-01-01T00:05:00Z');

  const device_token = await trustedDevice();
  const switched = await switchTo(shop.anonymous, '1379', device_token).ok();
  const sessions = [await sessionOf(shop, 'manager'), shop.anonymous.withToken(switched.access_token)];
  for (const on of ['kds', 'serverApp'] as const) {
    const login = { email: emailOf('manager'), password: PASSWORD };
    sessions.push(shop.anonymous.withToken((await shop.on(on).post('/api/auth/login', login).ok()).access_token));
  }
  for (const session of sessions) {
    expect([await standingOf(session), await atTerminals(session)].flat()).toEqual([200, 200, 200, 200]);
  }
  await edit('manager', { password: 'next' });
  await edit('cashier', { password: 'next' });
  for (const session of [...sessions, before]) expect(await standingOf(session)).toEqual([401, 401]);
  expect((await switchTo(shop.anonymous, '1379', device_token)).status).toBe(401);
  for (const name of ['manager', 'cashier']) {
    expect(await standingOf(await sessionOf(shop, name, { password: 'next' }))).toEqual([200, 200]);
  }
});

it('still knows a logout and a password change after the clock ran ahead for a while', async () => {
  const closed = await sessionOf(shop, 'manager');
  await closed.post('/api/auth/logout').ok();
  clock.advance({ days: 300 });
  const device = await trustedDevice();
  const open = await sessionOf(shop, 'manager');
  await sessionOf(shop, 'cashier').then(standingOf);
  clock.set(TEST_START);
  forgetIdentityState();
  expect([await standingOf(closed), await standingOf(open)]).toEqual([
    [401, 401],
    [200, 200],
  ]);
  const refreshed = shop.anonymous.withToken((await open.post('/api/auth/refresh').ok()).access_token);
  forgetIdentityState();

  await edit('manager', { password: 'next' });
  for (const session of [open, refreshed]) expect(await standingOf(session)).toEqual([401, 401]);
  expect((await switchTo(shop.anonymous, '2468', device)).status).toBe(401);
});

it('keeps the kinds of token apart', async () => {
  const forged = jwt.sign({ userId: shop.owner.id }, getJWTSecret(), { algorithm: 'HS512' });
  const support = signSessionToken({ userId: shop.owner.id, support: { sid: 'over', staff: 'someone' } });
  for (const token of [await trustedDevice(), forged, support, `${support} and more`]) {
    const client = shop.anonymous.withToken(token);
    expect([await standingOf(client), await atTerminals(client)].flat()).toEqual([401, 401, 401, 401]);
    const screen = await connectScreen(shop);
    screen.send({ type: 'auth', token });
    expect(await screen.next()).toMatchObject({ type: 'auth_error', message: 'Invalid token' });
    for (const path of ['refresh', 'tenants/select', 'pin-switch']) {
      expect((await client.post(`/api/auth/${path}`, { pin: '2468' })).status).toBe(401);
    }
  }
  expect(() => requireSession(support)).toThrow('Invalid token');
  expect((await switchTo(shop.anonymous, '2468', await shop.owner.token())).status).toBe(401);
  expect((await shop.anonymous.get('/api/auth/me')).body).toEqual({ error: 'No token provided' });
  await shop.anonymous.withToken(forged).post('/api/auth/logout').ok();
  expect(sqlValue('SELECT COUNT(*) FROM revoked_tokens').get()).toBe(0);
});

describe('switching by PIN', () => {
  it('trusts a device until its issuer changes a credential', async () => {
    const device = await trustedDevice();
    clock.advance({ days: 300 });
    for (const pin of ['2468', 2468]) {
      const answer = await switchTo(shop.anonymous, pin, device).ok();
      expect(answer).toMatchObject({ expires_in: 864_000, user: { id: ids.cashier }, tenant: { role: 'cashier' } });
    }
    await edit('manager', { password: 'next' });
    expect((await switchTo(shop.anonymous, '2468', device)).body).toEqual({
      error: 'This device is not trusted for PIN sign-in',
    });
  });

  it('lets a right PIN wash out no wrong one, and counts no malformed one', async () => {
    const device = await trustedDevice();
    const statuses = [];
    for (const pin of ['0000', '0001', '0002', '0003', '123', '2468', '0004', '2468']) {
      statuses.push((await switchTo(shop.anonymous, pin, device)).status);
    }
    expect(statuses).toEqual([403, 403, 403, 403, 400, 200, 403, 429]);
    expect((await switchTo(shop.owner, '2468')).status).toBe(429);
    clock.advance({ minutes: 15, seconds: 1 });
    await switchTo(shop.anonymous, '2468', device).ok();
  });

  it('compares five PINs of a burst, from however many addresses', async () => {
    const device = await trustedDevice();
    const guesses = Array.from({ length: 12 }, (_, n) =>
      switchTo(shop.anonymous, '0000', device, fromAddress(`10.0.0.${n}`)),
    );
    const replies = await Promise.all(guesses);
    expect([count(replies, 403), count(replies, 429)]).toEqual([5, 7]);
  });

  it('lets nobody in on a PIN that two people hold', async () => {
    sql('UPDATE users SET login_pin_hash = (SELECT MAX(login_pin_hash) FROM users)').run();
    expect(await switchTo(shop.owner, '2468')).toMatchObject({ status: 403, body: { code: 'login_pin_ambiguous' } });
  });
});

it('locks the password change for five minutes after five wrong passwords in a row', async () => {
  const change = async (current_password: string, password = 'next', address = '10.0.0.1') =>
    (await shop.owner.post('/api/auth/password/change', { current_password, password }, fromAddress(address))).body;
  await change('wrong');
  expect(await change(PASSWORD, 'abc')).toEqual({ error: 'Password must be at least 4 characters long.' });
  for (const left of [4, 3, 2, 1])
    expect(await change('wrong')).toEqual({ error: 'Current password is incorrect', attempts_remaining: left });
  expect(await change('wrong')).toMatchObject({ attempts_remaining: 0, lockout_minutes: 5 });
  expect(await change(PASSWORD, 'next', '10.0.0.2')).toEqual({
    error: 'Too many password change attempts. Try again in 5 minutes.',
  });
  clock.advance({ minutes: 5 });
  expect(await change(PASSWORD)).toEqual({ message: 'Password changed successfully' });
  await login(shop, 'owner', { password: 'next' }).ok();
});
