/*
 * Tests the routes through which owners change what a role or a single person may do, and
 * hasPermission, which gives the resulting answer. The two override helpers first read the current
 * revision and send it with the write; a test that wants a wrong one passes its own. Revisions are
 * compared with hashes computed here from plain text, so the form of that text is fixed by these
 * tests. The last two tests guard the rule that no change may leave the shop without an
 * administrator.
 */
import { createHash } from 'node:crypto';
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { hasPermission } from '../../src/shop/identity/authorization.ts';
import type { Client, Json } from '../support/client.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';

const shop = useShop();
/**
 * An administrator is one person who holds all four at the same time; having them spread over
 * several people is not enough.
 */
const ADMINISTRATION = [
  'authorization.manage',
  'staff.privileged.manage',
  'staff.operational.manage',
  'settings.manage',
] as const;
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
/**
 * An object cannot hold the same permission twice, so the test for duplicates builds its list by
 * hand.
 */
const entries = (effects: object) =>
  Object.entries(effects).map(([permission_id, effect]) => ({ permission_id, effect }));
const audit = async (query = ''): Promise<Json[]> =>
  (await shop.owner.get(`/api/authorization/audit${query}`).ok()).audit;

async function overrideRole(role: string, effects: object, fields = {}, actor: Client = shop.owner) {
  // An actor who may not read the roles gets no list, and the revision stays undefined. The write
  // is sent all the same, so the caller sees how the write itself is answered.
  const { roles = [] } = (await actor.get('/api/authorization/roles')).body;
  const revision = roles.find((payload: Json) => payload.role === role)?.revision;
  return actor.put(`/api/authorization/roles/${role}`, { revision, overrides: entries(effects), ...fields });
}

async function overrideUser(id: string, effects: object, fields = {}, actor: Client = shop.owner) {
  const { revision } = (await actor.get(`/api/authorization/users/${id}`)).body;
  return actor.put(`/api/authorization/users/${id}`, { revision, overrides: entries(effects), ...fields });
}

it('is open to owners alone', async () => {
  const { permissions, roles } = await shop.owner.get('/api/authorization/catalog').ok();
  // The counts and the position from the end are exact, so adding a permission or a role to the
  // catalogue means changing this test.
  expect([permissions.length, roles.length]).toEqual([80, 5]);
  expect(permissions.at(-2)).toEqual({
    id: 'server-app.use',
    area: 'apps',
    defaultRoles: ['server', 'manager', 'owner'],
    configurable: true,
    risk: 'standard',
  });
  expect((await (await shop.as('manager')).get('/api/authorization/users')).body).toEqual({
    error: 'Insufficient permissions',
    code: 'permission_denied',
    permission: 'authorization.manage',
  });
  expect((await shop.anonymous.get('/api/authorization/users')).status).toBe(401);
});

it('changes what an issued token may do on its next request, and audits each change', async () => {
  const cashier = await shop.as('cashier');
  const listsStaff = async () => (await cashier.get('/api/staff')).status === 200;
  expect(await listsStaff()).toBe(false);

  const { role } = (await overrideRole('cashier', { 'staff.view': 'allow', 'orders.item.void': 'deny' })).body;
  // The overrides are hashed in order of permission id, not as they were sent: staff.view came
  // first in the request but stands last in the text.
  expect(role.revision).toBe(sha256('role:cashier|orders.item.void:deny|staff.view:allow'));
  expect(await listsStaff()).toBe(true);

  const own = (await overrideUser(cashier.id, { 'staff.view': 'deny' })).body;
  expect(own.revision).toBe(sha256(`user:${cashier.id}|staff.view:deny`));
  expect(own.permissions).toContainEqual({ permission_id: 'staff.view', allowed: false, source: 'user_override' });
  expect(await listsStaff()).toBe(false);
  const [tenant] = (await cashier.get('/api/auth/me').ok()).tenants;
  // Built from the role's name, the role's revision and the person's own, so a change to either
  // set of overrides changes it.
  expect(tenant.authorization_revision).toBe(sha256(`cashier|${role.revision}|${own.revision}`));

  // Removing the personal denial brings the role's allowance back into force.
  await shop.owner.delete(`/api/authorization/users/${cashier.id}/overrides`, { revision: own.revision }).ok();
  expect(await listsStaff()).toBe(true);
  // Sends what the role already has. The log below holds no rows for it, so a write that changes
  // nothing is not audited.
  await overrideRole('cashier', { 'staff.view': 'allow', 'orders.item.void': 'deny' });

  const log = await audit();
  // The newest row comes first. Three writes made these four rows, and the two from the role
  // change share a batch.
  expect(log.map((row) => [row.target_type, row.permission_id, row.previous_effect, row.next_effect])).toEqual([
    ['user', 'staff.view', 'deny', null],
    ['user', 'staff.view', null, 'deny'],
    ['role', 'orders.item.void', null, 'deny'],
    ['role', 'staff.view', null, 'allow'],
  ]);
  expect([new Set(log.map((row) => row.batch_id)).size, log[0].actor_name]).toEqual([3, 'Olive Owner']);
  // A negative limit is raised to 1, and before_id skips the two newest rows, which leaves the
  // third alone. The unusable values in the next query are ignored, and the whole log comes back.
  expect(await audit(`?limit=-5&before_id=${log[1].id}`)).toEqual([log[2]]);
  expect(await audit('?limit=0&before_id=x')).toEqual(log);
});

it('refuses a bad or stale write and stores nothing', async () => {
  const valid = { permission_id: 'pos.use', effect: 'allow' };
  // In turn: no list at all, an entry that is null, the same permission twice, one that may not be
  // overridden here, one that does not exist, and an effect in the wrong case.
  const lists = [
    undefined,
    [null],
    [valid, valid],
    entries({ 'offline-mode.manage': 'allow' }),
    entries({ nothing: 'allow' }),
    entries({ 'pos.use': 'Allow' }),
  ];
  for (const overrides of lists) {
    expect((await overrideRole('chef', {}, { overrides })).body.code).toBe('invalid_permission_overrides');
  }
  // Role names are matched exactly. The helper finds no revision for 'Chef', yet the answer is
  // about the role, so the role is checked before the revision.
  expect((await overrideRole('Chef', {})).body.code).toBe('invalid_role');
  expect((await overrideRole('chef', {}, { revision: 1 })).body.code).toBe('revision_required');
  expect(await overrideUser('nobody', {})).toMatchObject({ status: 404, body: { code: 'staff_not_found' } });
  // The conflict brings the current state along, so a caller can try again with the right
  // revision. With no overrides the hashed text ends right after the bar.
  expect(await overrideRole('chef', {}, { revision: 'stale', overrides: [valid] })).toMatchObject({
    status: 409,
    body: { code: 'revision_conflict', role: { revision: sha256('role:chef|') } },
  });
  expect((await overrideUser(shop.owner.id, {}, { revision: '' })).body.user.user.id).toBe(shop.owner.id);
  expect([await audit(), sqlValue('SELECT COUNT(*) FROM role_permission_overrides').get()]).toEqual([[], 0]);
});

it('ignores stored rows outside the catalogue, and grants an inactive account nothing', async () => {
  const chef = await shop.as('chef');
  for (const id of ['retired.id', 'offline-mode.manage']) {
    // Written straight into the table, because the route refuses ids like these.
    sql(
      "INSERT INTO user_permission_overrides (user_id, permission_id, effect, updated_by) VALUES (?, ?, 'allow', ?)",
    ).run(chef.id, id, chef.id);
  }
  expect(hasPermission(chef.id, 'offline-mode.manage')).toBe(true);
  await shop.owner.post(`/api/staff/${chef.id}/deactivate`).ok();
  expect(hasPermission(chef.id, 'offline-mode.manage')).toBe(false);
  const payload = await shop.owner.get(`/api/authorization/users/${chef.id}`).ok();
  // The payload lists neither row, yet the revision still counts offline-mode.manage, which
  // hasPermission honoured above. The retired id appears in neither place.
  expect(payload).toMatchObject({ overrides: [], revision: sha256(`user:${chef.id}|offline-mode.manage:allow`) });
  expect(payload.permissions.filter((entry: Json) => entry.allowed || entry.source !== 'shipped_default')).toEqual([]);
});

it('asks an owner who gives up their own administration for their PIN, five times at most', async () => {
  const giveUp = (override_pin?: string) =>
    overrideUser(shop.owner.id, { 'settings.manage': 'deny' }, { override_pin });
  // Even the right PIN does not help while there is no second owner, because nobody would be left
  // to administer. The partner added below makes the later attempts possible.
  expect((await giveUp(APPROVAL_PINS.owner)).body.code).toBe('administration_unreachable');

  const partner = await shop.as('owner', 'partner');
  // The partner has no PIN that could be asked for, so the change is refused outright instead of
  // with the 428 that the owner gets.
  expect((await overrideUser(partner.id, { 'settings.manage': 'deny' }, {}, partner)).body.code).toBe(
    'self_privilege_change_factor_unavailable',
  );
  expect(await giveUp()).toMatchObject({ status: 428, body: { requires: 'pin' } });
  expect(await giveUp('0000')).toMatchObject({ status: 403, body: { error: 'Invalid owner PIN' } });
  // Three attempts came before this loop, counting the one without a PIN, so the two that succeed
  // are the fourth and fifth, and the sixth gets 429.
  for (const expected of [200, 200, 429]) {
    expect((await giveUp(APPROVAL_PINS.owner)).status).toBe(expected);
    // Clearing the overrides gives the permission back, so the next round gives up something
    // again. This needs no PIN and still works after the 429.
    expect((await overrideUser(shop.owner.id, {})).status).toBe(200);
  }
});

it('keeps an administrator through any sequence of changes', async () => {
  const people = [shop.owner, await shop.as('owner', 'partner'), await shop.as('manager')];
  // Gives everyone the first owner's PIN, so the one confirmation below is right for whichever
  // actor is drawn.
  sql('UPDATE users SET pin_hash = (SELECT pin_hash FROM users WHERE id = ?)').run(shop.owner.id);
  const person = fc.constantFrom(...people);
  const effect = fc.constantFrom('allow', 'deny');
  // Either effect may be missing from a step, so some writes clear overrides instead of setting
  // them.
  const step = fc.record({
    actor: person,
    target: person,
    action: fc.constantFrom('owner', 'manager', 'deactivate', 'reactivate', 'user', 'role'),
    effects: fc.record({ 'settings.manage': effect, 'staff.operational.manage': effect }, { requiredKeys: [] }),
  });

  const confirmed = { override_pin: APPROVAL_PINS.owner };
  const answers = [];
  // The fixed seed gives the same 300 steps on each run, and each step acts on the state that the
  // earlier ones left.
  for (const { actor, target, action, effects } of fc.sample(step, { numRuns: 300, seed: 7 })) {
    // 'user' and 'role' write overrides, and the ending 'activate' catches both deactivate and
    // reactivate. What remains, 'owner' and 'manager', is sent as the target's new role.
    if (action === 'user') answers.push(await overrideUser(target.id, effects, confirmed, actor));
    else if (action === 'role') answers.push(await overrideRole('owner', effects, confirmed, actor));
    else if (action.endsWith('activate')) answers.push(await actor.post(`/api/staff/${target.id}/${action}`));
    else answers.push(await actor.put(`/api/staff/${target.id}`, { role: action }));
    // Asked after each step and not just at the end, so a failure shows the first change that left
    // nobody in charge.
    expect(people.some(({ id }) => ADMINISTRATION.every((permission) => hasPermission(id, permission)))).toBe(true);
  }
  // Without these two limits the test could pass with nearly all steps refused, or without the
  // rule ever having had to step in.
  expect(answers.filter(({ status }) => status === 200).length).toBeGreaterThan(30);
  expect(answers.filter(({ body }) => body.code === 'administration_unreachable').length).toBeGreaterThan(10);
});
