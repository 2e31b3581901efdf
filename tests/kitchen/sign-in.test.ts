/*
 * Tests signing in on the kitchen listener and how long the resulting token stays good. `login`
 * returns the raw response, `screenOf` turns a successful one into a client, and `me` reduces the
 * state of a session to a status and an error. Several tests carry a token from one listener to
 * the other, since both must agree on whether it is valid.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import type { Client } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { emailOf, PASSWORD } from '../support/shop.ts';
import { limitToCategories, useKitchen } from './kitchen.ts';

const { shop, kitchen } = useKitchen();

/**
 * The leading space and capitals make every sign-in here depend on the address being normalised.
 */
const login = (name: string, password = PASSWORD) =>
  shop.on('kds').post('/api/auth/login', { email: ` ${emailOf(name).toUpperCase()}`, password, rememberMe: true });
const screenOf = async (name: string) => shop.on('kds').withToken((await login(name).ok()).access_token);
const me = (client: Client) => client.get('/api/auth/me').then(({ status, body }) => [status, body.error]);

it('signs a cook in for a day, with a token that is good on the main listener too', async () => {
  limitToCategories(kitchen.cook, kitchen.menu.food);
  const { access_token, user } = await login('cook').ok();
  // Splits off the three kitchen fields, because `/api/auth/me` must return exactly the rest.
  const { category_ids, station_ids, station_assignments_configured, ...account } = user;
  expect([category_ids, station_ids, station_assignments_configured]).toEqual([
    [kitchen.menu.food.id],
    [kitchen.grill.id],
    true,
  ]);
  expect(account.permission_ids).toContain('kitchen.use');
  const screen = shop.on('kds').withToken(access_token);
  expect(await screen.get('/api/auth/me').ok()).toEqual({ user: account });
  await shop.anonymous.withToken(access_token).get('/api/kitchen/orders').ok();
  expect((await login('chef').ok()).user.station_assignments_configured).toBe(false);

  // The day ends at exactly 24 hours; the token is already refused then.
  clock.advance({ hours: 24 });
  expect(await me(screen)).toEqual([401, 'Invalid token']);
});

it('turns away those who do not work in the kitchen, without counting that as a guess', async () => {
  const cashier = await shop.as('cashier');
  await shop.owner.delete(`/api/kitchen-stations/${kitchen.grill.id}`).ok();
  const denied = { error: 'Access denied. Only kitchen staff allowed.', code: 'permission_denied' };

  expect((await login('chef', 'wrong')).body).toEqual({ error: 'Invalid credentials', attempts_remaining: 4 });
  expect(await login('cashier')).toMatchObject({ status: 403, body: denied });
  expect((await login('cook')).body.error).toBe('No active kitchen station is assigned to this user');
  // The count goes from 4 to 3 with two denied sign-ins in between, so a correct password without
  // kitchen access costs no attempt.
  expect((await login('chef', 'wrong')).body.attempts_remaining).toBe(3);
  expect(await me(shop.on('kds', cashier))).toEqual([403, denied.error]);
  expect(await me(shop.on('kds'))).toEqual([401, 'No token provided']);
});

it('refuses a session that has ended, wherever it was ended', async () => {
  const screens = await Promise.all(['chef', 'chef', 'cook', 'barista'].map(screenOf));
  const [here, there] = screens;
  expect((await here?.post('/api/auth/logout'))?.body).toEqual({ message: 'Logged out successfully' });
  await shop.on('server', there).post('/api/auth/logout').ok();
  // Moves the clock on, so that the password change falls later than the sign-ins it has to end.
  clock.advance({ seconds: 2 });
  await shop.owner.put(`/api/staff/${kitchen.cook.id}`, { password: 'another horse' }).ok();
  // Written past the routes, so no code gets the chance to end the barista's session. The token
  // must fail because the account is inactive.
  sql('UPDATE users SET is_active = 0 WHERE id = ?').run(kitchen.barista.id);

  for (const screen of screens) expect(await me(screen)).toEqual([401, 'Invalid token']);
  expect((await shop.on('server', here).get('/api/kds/orders')).status).toBe(401);
  // Logging out without a token still succeeds.
  await shop.on('kds').post('/api/auth/logout').ok();
});

it('tells a screen its language before it signs in, unless the display is off', async () => {
  const info = () => shop.on('kds').get('/api/kds/info');
  expect(await info().ok()).toEqual({ language: 'en', country: 'US', kds_default_view: 'tabs' });
  await shop.set({ kds_enabled: 'false' });
  expect(await info()).toMatchObject({ status: 404, body: { error: 'Not found' } });
  // A request without a token gets 401 even while the display is off; only the signed-in chef
  // learns that it is disabled.
  expect((await shop.on('kds').get('/api/kds/orders')).status).toBe(401);
  expect((await shop.on('kds', kitchen.chef).get('/api/categories')).body.error).toBe(
    'KDS is disabled for this business',
  );
});
