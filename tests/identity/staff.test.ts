/*
 * Checks the staff account routes from hiring to deactivation: which fields are accepted, who may
 * change whom, and what a change does to sessions, stations and the registered address. Requests
 * go mostly through `hire` and `edit`, and the tests read tables or settings directly where the
 * stored state matters. Expected times and day limits rely on a clock that stands at 2026-03-10
 * 12:00:00 until a test moves it. The manager and the two stations made in `prepare` exist before
 * a test body starts, and several expected lists count on them.
 */
import { expect, it } from 'vitest';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { insertRow, sql, sqlValue } from '../../src/db/sql.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import type { Client, Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { aggregates } from '../support/diagnostics.ts';
import { APPROVAL_PINS, emailOf, PASSWORD, useShop } from '../support/shop.ts';
import { sessionOf, standingOf } from './sign-in-steps.ts';

const shop = useShop({
  async prepare(shop) {
    await shop.as('manager');
    sql(
      "INSERT INTO kitchen_stations (id, name, is_active) VALUES ('grill', 'Grill', 1), ('closed', 'Closed', 0)",
    ).run();
  },
});

/**
 * `fields` is spread last, so a test states only what differs from a valid cashier. The request is
 * returned unawaited, which lets a caller either chain `.ok()` or read a refused status.
 */
const hire = (fields: object = {}, actor: Client = shop.owner) =>
  actor.post('/api/staff', { name: 'Nia', email: emailOf('nia'), password: PASSWORD, role: 'cashier', ...fields });
const edit = (id: string, fields: object, actor: Client = shop.owner) => actor.put(`/api/staff/${id}`, fields);
const detail = async (id: string) => (await shop.owner.get(`/api/staff/${id}`).ok()).staff;
const allAccounts = () => sql('SELECT * FROM users').all();

it('lists accounts by role and name under both paths, without a hash', async () => {
  // The padded, mixed-case address must come back as `emailOf('nia')`, an empty `pin` counts as
  // none, and a login PIN may arrive as a number.
  const { status, body } = await hire({ email: ' Nia@Example.Invalid', pin: '', login_pin: 2468 });
  expect([status, body.staff]).toEqual([
    201,
    {
      id: expect.any(String),
      name: 'Nia',
      email: emailOf('nia'),
      role: 'cashier',
      has_pin: 0,
      has_login_pin: 1,
      is_active: 1,
      created_at: '2026-03-10 12:00:00',
      updated_at: '2026-03-10 12:00:00',
    },
  ]);
  // Signs in to the account hired above instead of adding another: the role lists below hold a
  // single cashier.
  const nia = await shop.as('cashier', 'nia');
  const { approvers } = await nia.get('/api/staff/approvers').ok();
  expect(approvers.map((one: Json) => one.name)).toEqual(['Olive Owner', 'manager']);

  await shop.owner.post(`/api/users/${nia.id}/deactivate`).ok();
  const roles = async (query: string) =>
    (await shop.owner.get(`/api/users?${query}`).ok()).staff.map((one: Json) => one.role);
  // An `active` value that is neither true nor false and an empty `role` filter nothing, so the
  // deactivated cashier is still listed.
  expect(await roles('active=maybe&role=')).toEqual(['cashier', 'manager', 'owner']);
  expect(await roles('active=false')).toEqual(['cashier']);
  expect(await roles('active=true&role=owner')).toEqual(['owner']);
  expect((await shop.owner.get('/api/staff?role=chef&role=owner')).status).toBe(400);
  for (const path of [
    '/api/staff',
    `/api/staff/${nia.id}`,
    '/api/authorization/users',
    `/api/authorization/users/${nia.id}`,
    '/api/auth/me',
  ]) {
    // `$2b$` opens a bcrypt hash. Searching the serialised body finds one at any depth, whatever
    // its field is called.
    expect(JSON.stringify(await shop.owner.get(path).ok())).not.toContain('$2b$');
  }
});

it('refuses a faulty form, new or edited, and writes nothing', async () => {
  // This account gets its own address because the faulty `hire` calls below default to Nia's, and
  // they must fail for the listed fault, not for a duplicate.
  const { id } = (await hire({ email: emailOf('edited') }).ok()).staff;
  const before = allAccounts();
  // Each fault is sent as a new account and as an edit of a cashier. So the `grill` station and
  // the PIN `1234` fail on the role although both are well formed, while `closed` needs `role:
  // 'chef'` to reach the check for active stations.
  const faults: [object, string][] = [
    [{ email: 'nia' }, 'Enter a valid email address'],
    [{ password: 'abc' }, 'Password must be at least 4 characters long.'],
    [{ role: 'Owner' }, 'role must be one of: owner, manager, cashier, server, chef'],
    [{ station_ids: Array(101).fill('grill') }, 'station_ids must contain at most 100 valid station IDs'],
    [{ station_ids: [' '] }, 'station_ids must contain at most 100 valid station IDs'],
    [{ station_ids: ['grill'] }, 'Kitchen stations can only be assigned to chef accounts'],
    [{ role: 'chef', station_ids: ['closed'] }, 'One or more station_ids do not match an active kitchen station'],
    [{ pin: '1234' }, 'PINs are only permitted for owner and manager roles'],
    [{ role: 'manager', pin: '123' }, 'PIN must be between 4 and 6 numeric digits'],
    [{ login_pin: 1234567 }, 'Login PIN must be between 4 and 6 numeric digits'],
    [{ email: 'OWNER@example.invalid' }, 'Email already in use'],
  ];
  for (const [fields, error] of faults) {
    expect(await hire(fields)).toMatchObject({ status: 400, body: { error } });
    expect(await edit(id, fields)).toMatchObject({ status: 400, body: { error } });
  }
  expect((await hire({ name: {} })).body.error).toBe('name, email, password, and role are required');
  expect((await edit(id, { email: ' ' })).body.error).toBe('email is required');
  // For an unknown id, a body with `is_active` gives 400 and an empty one 404, so the body is
  // judged before the account is missed.
  expect([(await edit('nobody', { is_active: 0 })).status, (await edit('nobody', {})).status]).toEqual([400, 404]);
  expect(allAccounts()).toEqual(before);
});

it('leaves roles and privileged accounts to owners', async () => {
  const manager = await shop.as('manager');
  const { id } = (await hire({}, manager).ok()).staff;
  // Sending the role the account already has is no role change, so a manager may do it.
  await edit(id, { name: 'Nia N.', role: 'cashier' }, manager).ok();
  const refusals = [
    await hire({ role: 'manager' }, manager),
    await edit(id, { role: 'server' }, manager),
    await edit(shop.owner.id, { password: 'mine' }, manager),
    await manager.post(`/api/staff/${shop.owner.id}/deactivate`),
    await hire({}, await shop.as('cashier', 'nia')),
  ];
  // The first refusal carries no code, so its error text is compared instead.
  expect(refusals.map(({ status, body }) => [status, body.code ?? body.error])).toEqual([
    [403, 'This account can only create operational staff accounts (cashier, server, chef)'],
    [403, 'role_change_forbidden'],
    [403, 'privileged_staff_forbidden'],
    [403, 'privileged_staff_forbidden'],
    [403, 'permission_denied'],
  ]);
});

it('records each refusal at its own point, and a missing account nowhere', async () => {
  await hire({ email: 'nia' });
  await hire({ role: 'owner' }, await shop.as('manager'));
  await edit(shop.owner.id, { role: 'cashier' });
  await edit('nobody', {});
  await shop.owner.put('/api/authorization/roles/chef', { overrides: [], revision: 'stale' });
  // Diagnostics are written in the background, so the rows can be read only after this wait. Five
  // requests leave four rows, because the edit of `nobody` records nothing.
  await waitForDiagnostics();
  expect(aggregates().map((row) => [row.capture_point, JSON.parse(row.facts_json)])).toEqual([
    ['hb.backend.staff.create.validation', { validation_code: 'email_invalid' }],
    ['hb.backend.staff.target_access_denied', { action: 'create_target' }],
    ['hb.backend.staff.administration_access_guard', {}],
    ['hb.backend.authorization.revision_conflict', {}],
  ]);
});

it('keeps login PINs unique, and rations the news that one is taken', async () => {
  const rivals = await Promise.all(['a', 'b'].map((name) => hire({ email: emailOf(name), login_pin: '2468' })));
  // Either request may win the race. `sort` puts `undefined` last, so the expected pair is the
  // same both ways.
  expect(rivals.map(({ body }) => body.code).sort()).toEqual(['login_pin_taken', undefined]);
  const { id } = rivals.map(({ body }) => body.staff).find(Boolean);
  await edit(id, { login_pin: '2468' }).ok();

  // Deactivation frees the PIN for the owner, so the account has to come back without one, or two
  // active accounts would share it.
  await shop.owner.post(`/api/staff/${id}/deactivate`).ok();
  await edit(shop.owner.id, { login_pin: '2468' }).ok();
  expect((await shop.owner.post(`/api/staff/${id}/reactivate`).ok()).staff.has_login_pin).toBe(0);

  // The lost race was the first "taken" answer and these four make five. The sixth request is
  // throttled although it asks for another PIN, so the limit applies before the PIN itself is
  // judged.
  for (let probe = 2; probe <= 5; probe++) expect((await edit(id, { login_pin: '2468' })).status).toBe(400);
  expect(await edit(id, { login_pin: '1357' })).toMatchObject({ status: 429, body: { code: 'login_pin_throttled' } });
});

it('ends sessions only when a credential really changes', async () => {
  const { id } = await shop.as('manager');
  const session = await sessionOf(shop, 'manager');
  clock.advance({ seconds: 1 });
  // Resubmitting the current password and PIN, with no login PIN, changes no credential. The
  // session therefore survives and shows the new role at once, and the empty name is ignored.
  await edit(id, { password: PASSWORD, pin: APPROVAL_PINS.manager, login_pin: null, role: 'owner', name: '' }).ok();
  expect((await session.get('/api/auth/me').ok()).user).toMatchObject({ role: 'owner', name: 'manager' });
  // A cashier may not hold an approval PIN, so the demotion removes it, and that loss ends the
  // session.
  expect((await edit(id, { role: 'cashier' }).ok()).staff.has_pin).toBe(0);
  expect(await standingOf(session)).toEqual([401, 401]);
});

it('ties a chef to stations until an empty list lifts the limit', async () => {
  const { id, station_ids } = (await hire({ role: 'chef', station_ids: [' grill ', 'grill'] }).ok()).staff;
  const limited = () => sqlValue('SELECT station_assignments_configured FROM users WHERE id = ?').get(id);
  await edit(id, { name: 'Chef Nia' }).ok();
  expect([station_ids, (await detail(id)).station_ids, limited()]).toEqual([['grill'], ['grill'], 1]);
  // With its station inactive the chef's list is empty but the flag stays 1: limited to nothing,
  // not free to see everything. Only the explicit empty list below resets the flag to 0.
  sql('UPDATE kitchen_stations SET is_active = 0').run();
  expect([(await detail(id)).station_ids, limited()]).toEqual([[], 1]);
  await edit(id, { station_ids: [] }).ok();
  expect([sqlValue('SELECT COUNT(*) FROM station_users').get(), limited()]).toEqual([0, 0]);
});

it('keeps the registered address with an active owner', async () => {
  expect((await edit(shop.owner.id, { role: 'manager' })).body.code).toBe('administration_unreachable');
  const partner = await shop.as('owner', 'partner');
  // An edit of another owner leaves the registered address alone. It follows the first owner's new
  // email, then passes to the partner once that owner is deactivated.
  await edit(partner.id, { name: 'Pat' }).ok();
  expect(getSettingValue('email')).toBe(emailOf('owner'));
  await edit(shop.owner.id, { email: emailOf('olive') }).ok();
  expect(getSettingValue('email')).toBe(emailOf('olive'));
  await partner.post(`/api/staff/${shop.owner.id}/deactivate`).ok();
  expect(getSettingValue('email')).toBe(emailOf('partner'));
  expect((await partner.post(`/api/staff/${partner.id}/deactivate`)).body.code).toBe('administration_unreachable');
});

it('counts the orders of the UTC day that were not cancelled', async () => {
  const manager = await shop.as('manager');
  // Only the first two rows count: 10.5 + 4 = 14.5. The others fail on status, on the second
  // before or after the day, or on the user, and their totals are chosen so that a wrongly counted
  // row is recognisable from the sum.
  const orders = [
    ['2026-03-10 00:00:00', 'completed', 10.5, manager.id],
    ['2026-03-10 23:59:59', 'pending', 4, manager.id],
    ['2026-03-10 11:00:00', 'cancelled', 100, manager.id],
    ['2026-03-09 23:59:59', 'completed', 200, manager.id],
    ['2026-03-11 00:00:00', 'completed', 400, manager.id],
    ['2026-03-10 11:00:00', 'completed', 800, shop.owner.id],
  ];
  for (const [created_at, status, total, user_id] of orders) {
    insertRow('orders', { order_number: `N${total}`, created_at, status, total, user_id });
  }
  expect((await detail(manager.id)).performance).toEqual({ orders_served: 2, total_sales: 14.5 });
});
