/*
 * Pins the shipped access rules by exact counts, lists and decisions, so that an edit to a
 * default, a role group or the order of precedence shows up as a failing case. The cases call the
 * rule functions directly and share no state.
 */
import { expect, it } from 'vitest';
import { capabilityAllows, PERMISSION_CAPABILITIES } from './capabilities.ts';
import { isValidEmail, validatePassword } from './credentials.ts';
import { decide } from './permission-decisions.ts';
import {
  defaultPermissionIdsForRole,
  PERMISSION_IDS,
  PROTECTED_PERMISSION_IDS,
  permissionDefaultAllows,
} from './permissions.ts';
import { hasRole, isRole, ROLE_KEYS, ROLE_LABEL_KEYS } from './roles.ts';

it('ships each role its share of the catalogue', () => {
  expect(new Set(PERMISSION_IDS).size).toBe(80);
  // In the order of `ROLE_KEYS`. The manager's 63 are the 80 less the 17 that only the owner group
  // holds.
  expect(ROLE_KEYS.map((role) => defaultPermissionIdsForRole(role).length)).toEqual([80, 63, 27, 15, 8]);
  expect(defaultPermissionIdsForRole('admin')).toEqual([]);
  // The lookup is a `Map`, so a name that plain objects inherit finds nothing.
  expect(permissionDefaultAllows('constructor', 'owner')).toBe(false);
  expect(PROTECTED_PERMISSION_IDS).toEqual([
    'orders.item.price_override',
    'staff.privileged.manage',
    'authorization.manage',
    'offline-mode.manage',
  ]);
});

it('takes only the exact keys for roles', () => {
  expect(['owner', 'Owner', 'owner ', 1, null].map(isRole)).toEqual([true, false, false, false, false]);
  // Being in the allowed list is not enough: the value must be a known role too.
  expect(hasRole('admin', ['admin'])).toBe(false);
  expect(ROLE_LABEL_KEYS.chef).toBe('roleChef');
});

it('gives the screens a capability matrix', () => {
  expect(PERMISSION_CAPABILITIES).toHaveLength(48);
  const ofChef = PERMISSION_CAPABILITIES.filter((row) => capabilityAllows(row, 'chef')).map((row) => row.labelKey);
  expect(ofChef).toEqual(['ordersStatus', 'paymentMethodsView', 'kds', 'settingsView', 'support']);
});

it.each([
  ['authorization.manage', 'manager', 'allow', 'allow', true, false, 'protected_rule'],
  ['staff.privileged.manage', 'owner', 'deny', 'deny', true, true, 'protected_rule'],
  ['offline-mode.manage', 'chef', 'allow', 'deny', false, true, 'role_override'],
  ['pos.use', 'cashier', 'deny', 'allow', true, true, 'user_override'],
  ['pos.use', 'cashier', 'allow', 'deny', true, false, 'user_override'],
] as const)('decides %s for a %s under role %s and user %s', (id, role, ofRole, ofUser, withUser, allowed, source) => {
  // The third row sets `withUser` to false, so its user effect `deny` is dropped and the role's
  // `allow` decides.
  const userOverrides = withUser ? new Map([[id, ofUser]]) : undefined;
  expect(decide(id, { role, roleOverrides: new Map([[id, ofRole]]), userOverrides })).toEqual({ allowed, source });
});

it('checks passwords and addresses', () => {
  expect(['abcd', 'abc', 12345].map(validatePassword)).toEqual([true, false, false]);
  // The last address has 251 + 4 = 255 characters, one over the limit, and fails by length alone.
  expect(['a@b.c', 'a@b', 'a b@c.d', 'a@@b.c', `${'a'.repeat(251)}@b.c`].map(isValidEmail)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});
