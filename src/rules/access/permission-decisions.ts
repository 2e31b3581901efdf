import { type PermissionId, permissionDefaultAllows } from './permissions.ts';

export const EFFECTS = ['allow', 'deny'] as const;
export type Effect = (typeof EFFECTS)[number];

/** The permissions that are explicitly allowed or denied for one role or one account. */
export type Overrides = ReadonlyMap<PermissionId, Effect>;

export interface Decision {
  readonly allowed: boolean;
  readonly source: 'protected_rule' | 'user_override' | 'role_override' | 'shipped_default';
}

/** Whom a decision is about: a role with its overrides and, for an account, the account's own. */
export interface Holder {
  readonly role: string;
  readonly roleOverrides: Overrides;
  readonly userOverrides?: Overrides;
}

/** Held by owners and by nobody else, whatever the overrides say. */
const OWNER_ONLY: readonly PermissionId[] = ['authorization.manage', 'staff.privileged.manage'];

/** An account that holds all four can undo any mistake in staff, permissions or settings. */
export const ADMINISTRATIVE_PERMISSION_IDS: readonly PermissionId[] = [
  ...OWNER_ONLY,
  'staff.operational.manage',
  'settings.manage',
];

export function decide(permissionId: PermissionId, { role, roleOverrides, userOverrides }: Holder): Decision {
  if (OWNER_ONLY.includes(permissionId)) return { allowed: role === 'owner', source: 'protected_rule' };
  const userEffect = userOverrides?.get(permissionId);
  if (userEffect) return { allowed: userEffect === 'allow', source: 'user_override' };
  const roleEffect = roleOverrides.get(permissionId);
  if (roleEffect) return { allowed: roleEffect === 'allow', source: 'role_override' };
  return { allowed: permissionDefaultAllows(permissionId, role), source: 'shipped_default' };
}

export function effectiveAllows(permissionId: PermissionId, holder: Holder): boolean {
  return decide(permissionId, holder).allowed;
}

export function reachesAdministration(holder: Holder): boolean {
  return ADMINISTRATIVE_PERMISSION_IDS.every((id) => effectiveAllows(id, holder));
}

/** In plain character order of the ids, on which the revision digests depend. */
export function sortedOverrides(overrides: Overrides): [PermissionId, Effect][] {
  return [...overrides].sort(([a], [b]) => (a < b ? -1 : 1));
}
