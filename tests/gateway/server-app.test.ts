/*
 * Checks the listener that waiters' terminals talk to: signing in, the shop information it gives,
 * and the calls it forwards to the main listener. Some tests let a call run through to the real
 * main listener and look at its answer or at the stored rows. Others call interceptForwards, which
 * puts a peer in the main listener's place, and look at what arrives there and how its answer
 * comes back. The count of active database requests is read in this same process, and it must
 * return to 0 once a forward is over, however it ended.
 */
import { connect } from 'node:net';
import jwt from 'jsonwebtoken';
import { describe, expect, it, onTestFinished } from 'vitest';
import { cancelHttpShutdownWork } from '../../src/api/http/request-tracking.ts';
import { getActiveDatabaseRequestsCount, withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { setBoundPort } from '../../src/platform/ports.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { addProduct } from '../support/menu.ts';
import { line } from '../support/sale.ts';
import { emailOf, PASSWORD, useShop } from '../support/shop.ts';
import { from, rawRequest } from './raw-http.ts';

const shop = useShop({ prepare: (shop) => shop.as('server', 'wanda') });

const terminal = () => shop.on('serverApp');
/**
 * The address is sent in capitals with spaces around it, so each sign-in also relies on the
 * listener trimming it and ignoring case. The fields come last and can replace the password.
 */
const signIn = (name: string, fields = {}) =>
  terminal().post('/api/auth/login', { email: ` ${emailOf(name).toUpperCase()} `, password: PASSWORD, ...fields });
const waiter = async () => terminal().withToken((await signIn('wanda').ok()).access_token);

/** Stands between the two listeners, to show what passes there. */
async function interceptForwards(answer: Parameters<typeof startHttpPeer>[0] = () => ({})) {
  const peer = await startHttpPeer(answer);
  // Registering the peer's port under 'server' is what diverts the forwards. The real port is put
  // back when the running test finishes, so this has to be called from inside a test.
  setBoundPort('server', Number(new URL(peer.origin).port));
  onTestFinished(() => setBoundPort('server', shop.ports.server));
  return peer.requests;
}

describe('signing in', () => {
  it('gives an ordinary session, which a sign-out here ends on the main listener too', async () => {
    const { access_token, user } = await signIn('wanda', { remember_me: true }).ok();
    expect(user).toMatchObject({
      name: 'wanda',
      role: 'server',
      permission_ids: expect.arrayContaining(['server-app.use']),
    });
    // The claims are compared exactly, which holds only while the clock stands still on a whole
    // second. The lifetime of 864,000 seconds is ten days of 86,400.
    const iat = Date.now() / 1000;
    const claims = {
      userId: user.id,
      email: user.email,
      role: 'server',
      valid_after: null,
      jti: expect.any(String),
      iat,
      exp: iat + 864_000,
    };
    expect(jwt.decode(access_token)).toEqual(claims);

    const [here, there] = [terminal().withToken(access_token), shop.anonymous.withToken(access_token)];
    expect(await here.get('/api/auth/me').ok()).toEqual({ user });
    // Shows that the token works on the main listener before the sign-out, so the 401 further down
    // can only come from the sign-out.
    await there.get('/api/pos-info').ok();
    expect(await here.post('/api/auth/logout').ok()).toEqual({ success: true });
    expect(await here.get('/api/auth/me')).toMatchObject({ status: 401, body: { error: 'Invalid token' } });
    expect((await there.get('/api/pos-info')).status).toBe(401);
  });

  it("turns a cook away without touching the address's failures", async () => {
    const chef = await shop.as('chef');
    await chef.token();
    const denied = { status: 403, body: { code: 'permission_denied' } };
    // The password is a number and not a string, and still counts as an ordinary failed attempt.
    expect((await signIn('wanda', { password: 1234 })).body).toEqual({
      error: 'Invalid credentials',
      attempts_remaining: 4,
    });
    // The password is right here and only the role is refused. Counted as a failure, this would
    // leave the next wrong sign-in with 2 attempts; clearing the failures would leave it with 4.
    // It must be 3.
    expect(await signIn('chef')).toMatchObject(denied);
    expect(await shop.on('serverApp', chef).get('/api/tables')).toMatchObject(denied);
    expect((await signIn('nobody')).body.attempts_remaining).toBe(3);
  });

  it('shuts a deactivated waiter out at once', async () => {
    const wanda = await waiter();
    await wanda.get('/api/auth/me').ok();
    // Changes the row directly, past the staff routes, so the refusal has to come from looking at
    // the account again on the next request. The token itself has not been touched.
    sql("UPDATE users SET is_active = 0 WHERE name = 'wanda'").run();
    expect((await wanda.get('/api/auth/me')).body).toEqual({ error: 'Invalid token' });
    expect((await terminal().get('/api/auth/me')).body).toEqual({ error: 'No token provided' });
  });
});

it('tells a terminal how the store writes its money, once it has a country', async () => {
  expect(await terminal().get('/api/server-app/info').ok()).toEqual({
    language: 'en',
    country: 'US',
    currency: 'USD',
    currency_symbol: '$',
    currency_position: 'prefix',
    currency_fraction_digits: 2,
    kds_enabled: true,
    category_sort: 'saved',
    item_sort: 'saved',
  });
  upsertSettings({ country: '' });
  expect(await terminal().get('/api/server-app/info')).toMatchObject({
    status: 409,
    body: { error: 'regional_not_configured' },
  });
});

it('answers nothing but its health while it is switched off', async () => {
  const wanda = await waiter();
  upsertSettings({ server_app_enabled: false });
  const paths = ['/api/server-app/info', '/api/auth/me', '/api/tables', '/api/products/1/image'];
  // The token was issued before the switch, so even a valid session gets the same 404 as a
  // sign-in.
  for (const reply of await Promise.all([signIn('wanda'), ...paths.map((path) => wanda.get(path))])) {
    expect(reply).toMatchObject({ status: 404, body: { error: 'Not found' } });
  }
  await wanda.get('/api/health').ok();
});

describe('forwarding', () => {
  it('leaves each device its own budget, however many waiters look at their orders', async () => {
    const [wanda, walter] = [await waiter(), shop.on('serverApp', await shop.as('server', 'walter'))];
    for (const path of ['/api/orders', '/api/customers-search?q=anna']) {
      // Of 121 calls at once exactly one may fail, and with 429, which puts the budget at 120. The
      // second path starts with a full budget again, although the first has just used its own up.
      const statuses = await Promise.all(Array.from({ length: 121 }, async () => (await wanda.get(path)).status));
      expect(statuses.filter((status) => status !== 200)).toEqual([429]);
      // With wanda's budget spent, another waiter on this listener and the owner on the main one
      // must still get through.
      await walter.get(path).ok();
      await shop.owner.get(path).ok();
    }
  });

  it("stores an order that is sent twice under one key once, in the waiter's name", async () => {
    const tea = await addProduct(shop.owner, { name: 'Tea', price: 3 });
    const wanda = await waiter();
    const send = () =>
      wanda.post('/api/orders', { type: 'takeaway', items: [line(tea)] }, { 'Idempotency-Key': 'k-1' });
    const { order } = await send().ok();
    // The second send succeeds as well, but gives back the first order's id instead of making a
    // new order.
    expect((await send().ok()).order.id).toBe(order.id);
    const stored = sql('SELECT orders.id, users.name FROM orders JOIN users ON users.id = orders.user_id').all();
    expect(stored).toEqual([{ id: order.id, name: 'wanda' }]);
  });

  it("passes on the waiter's token, key and body, and gives back only the status, type and bytes", async () => {
    const wanda = await waiter();
    const requests = await interceptForwards((_request, res) => {
      res.writeHead(409, { 'content-type': 'text/plain; charset=utf-8', 'x-private': '1' }).end('taken');
    });
    // The cookie and the forwarded address are sent so that their absence from the passed headers
    // below means something.
    const headers = { 'Idempotency-Key': 'k-1', cookie: 'a=b', ...from('192.168.1.20') };
    // The repeated `status` must arrive twice and in order, and the é shows whether the body keeps
    // its encoding.
    const reply = await wanda.post('/api/orders/7/items?status=a&status=b', { note: 'café' }, headers);
    expect([reply.status, reply.body, reply.headers.get('x-private')]).toEqual([409, 'taken', null]);

    expect(requests.map(({ method, url, body }) => `${method} ${url.pathname}${url.search} ${body}`)).toEqual([
      'POST /api/orders/7/items?status=a&status=b {"note":"café"}',
    ]);
    // Host, connection and length belong to the hop between the listeners and are set aside. The
    // rest is compared exactly, so one more header passed on would fail the test.
    const { host, connection, 'content-length': length, ...passed } = requests[0]?.headers ?? {};
    expect(passed).toEqual({
      'content-type': 'application/json',
      authorization: `Bearer ${await wanda.token()}`,
      'idempotency-key': 'k-1',
      'x-mirel-maintenance-handoff': expect.stringMatching(/^[0-9a-f-]{36}$/),
    });
    await expect.poll(getActiveDatabaseRequestsCount).toBe(0);
  });

  it('forwards nothing outside its list, however an id is spelt', async () => {
    const wanda = await waiter();
    const targets: unknown[] = [];
    // Records the request target as it came over the wire. A parsed URL would already have
    // resolved the dots, turning /api/products/../image into /api/image.
    await interceptForwards((_request, res) => targets.push(res.req.url));
    await wanda.get('/api/staff');
    await wanda.delete('/api/orders');
    // Without a token this call must stop at the terminal's listener, while the image calls below
    // are forwarded without one.
    await terminal().get('/api/orders');
    for (const id of ['..', '..%2Fstaff%3F', 'a%20b'])
      await rawRequest(shop.ports.serverApp, `GET /api/products/${id}/image`);
    expect(targets).toEqual([
      '/api/products/../image',
      '/api/products/..%2Fstaff%3F/image',
      '/api/products/a%20b/image',
    ]);
  });

  it('lets a call through that was admitted before maintenance began, and makes maintenance wait for it', async () => {
    const wanda = await waiter();
    const steps: string[] = [];
    let maintenance: Promise<unknown> | undefined;
    await interceptForwards(async ({ headers }) => {
      // The promise is kept and not awaited here. Maintenance waits for the call that this handler
      // has yet to answer, so awaiting it would leave both waiting for each other.
      maintenance = withDatabaseMaintenanceLock(() => steps.push('maintenance'));
      const handoff = { 'x-mirel-maintenance-handoff': String(headers['x-mirel-maintenance-handoff']) };
      // The handoff value admits one request. The first use gets 200 although maintenance is
      // already waiting, the second gets 503.
      for (const attempt of ['first', 'second']) {
        steps.push(`${attempt} ${(await shop.anonymous.get('/api/health', handoff)).status}`);
      }
      return {};
    });
    await wanda.get('/api/tables').ok();
    await maintenance;
    expect(steps).toEqual(['first 200', 'second 503', 'maintenance']);
  });

  it('answers 502 when the main listener breaks off, and 503 when the shutdown does', async () => {
    const wanda = await waiter();
    // A GET loses its connection without an answer. The POST is left waiting while the shutdown's
    // cancellation runs, which has to end the forward from this side.
    await interceptForwards(({ method }, res) => void (method === 'GET' ? res.destroy() : cancelHttpShutdownWork()));
    expect(await wanda.get('/api/tables')).toMatchObject({
      status: 502,
      body: { error: 'Could not reach the local POS API' },
    });
    expect(await wanda.post('/api/orders', {})).toMatchObject({ status: 503, body: '' });
    await expect.poll(getActiveDatabaseRequestsCount).toBe(0);
  });

  it('does not wait for ever for what a client had queued on its connection when it hung up', async () => {
    const forwards: (() => void)[] = [];
    await interceptForwards((_request, res) => void forwards.push(() => res.end()));
    const client = connect(shop.ports.serverApp, '127.0.0.1');
    // Two requests go out on one connection without waiting for the first answer. The poll makes
    // sure that both have been forwarded before the client hangs up.
    client.write('GET /api/products/7/image HTTP/1.1\r\nHost: a\r\n\r\n'.repeat(2));
    await expect.poll(() => forwards.length).toBe(2);
    client.destroy();
    // The answers come only after the client has gone, so there is nobody left to send them to.
    // Both requests must still leave the count.
    for (const answer of forwards) answer();
    await expect.poll(getActiveDatabaseRequestsCount).toBe(0);
  });

  it('gives the two print routes thirty calls a minute between them', async () => {
    const wanda = await waiter();
    await interceptForwards();
    for (let n = 0; n < 30; n++) await wanda.post('/api/printers/print-kot').ok();
    // Thirty calls to the other print route came before, so this is the thirty-first against the
    // shared budget even though it is the first to this route.
    expect((await wanda.post('/api/printers/print-bill')).status).toBe(429);
    await wanda.get('/api/tables').ok();
  });
});
