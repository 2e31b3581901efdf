import { isOneOf } from '../fields.ts';

/** The two keys of a role name texts in the screens' translations. */
export const ROLE_DEFINITIONS = [
  { id: 'owner', labelKey: 'roleOwner', descriptionKey: 'ownerDescription' },
  { id: 'manager', labelKey: 'roleManager', descriptionKey: 'managerDescription' },
  { id: 'cashier', labelKey: 'roleCashier', descriptionKey: 'cashierDescription' },
  { id: 'server', labelKey: 'roleServer', descriptionKey: 'serverDescription' },
  { id: 'chef', labelKey: 'roleChef', descriptionKey: 'chefDescription' },
] as const;

export type Role = (typeof ROLE_DEFINITIONS)[number]['id'];

export const ROLE_KEYS: readonly Role[] = ROLE_DEFINITIONS.map(({ id }) => id);

/** Exported for the screens. */
export const ROLE_LABEL_KEYS = Object.fromEntries(ROLE_DEFINITIONS.map(({ id, labelKey }) => [id, labelKey]));

/** The role of the account that first-run setup creates and that owner recovery restores. */
export const INITIAL_ADMIN_ROLE = 'owner' satisfies Role;

/** The roles that an account with only operational staff rights may create and manage. */
export const OPERATIONAL_ROLES = ['cashier', 'server', 'chef'] as const satisfies readonly Role[];

/** The order within a group is published to the screens. */
export const ROLE_ACCESS = {
  owner: ['owner'],
  ownerManager: ['owner', 'manager'],
  ownerManagerCashier: ['owner', 'manager', 'cashier'],
  sales: ['owner', 'manager', 'cashier', 'server'],
  cashierServer: ['cashier', 'server'],
  kitchen: ['owner', 'manager', 'chef'],
  orderStatus: ['owner', 'manager', 'cashier', 'server', 'chef'],
  allStaff: ['owner', 'manager', 'cashier', 'server', 'chef'],
  serverApp: ['server', 'manager', 'owner'],
  operational: OPERATIONAL_ROLES,
} as const satisfies Record<string, readonly Role[]>;

export function isRole(value: unknown): value is Role {
  return isOneOf(ROLE_KEYS, value);
}

export function hasRole(value: unknown, allowedRoles: readonly string[]): boolean {
  return isRole(value) && allowedRoles.includes(value);
}
