import type { UserPermissionOverrideRow } from '../../db/rows/staff.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { sha256Hex } from '../../platform/digest.ts';
import {
  type Decision,
  decide,
  effectiveAllows,
  type Holder,
  type Overrides,
  sortedOverrides,
} from '../../rules/access/permission-decisions.ts';
import { isPermissionId, PERMISSION_IDS, type PermissionId } from '../../rules/access/permissions.ts';
import { isRole, type Role } from '../../rules/access/roles.ts';

// Nothing here is cached: an override, a change of role or a deactivation acts on the very next request.

export interface Permissions {
  /** Both iterate in catalogue order. */
  readonly permissionIds: ReadonlySet<PermissionId>;
  readonly decisions: ReadonlyMap<PermissionId, Decision>;
}

export interface AccountHolder extends Holder {
  readonly role: Role;
  readonly userOverrides: Overrides;
}

type StoredOverride = Pick<UserPermissionOverrideRow, 'permission_id' | 'effect'>;

export function readRoleOverrides(role: string): Overrides {
  return knownOverrides(
    sql<StoredOverride>('SELECT permission_id, effect FROM role_permission_overrides WHERE role = ?').all(role),
  );
}

export function readUserPermissionOverrides(userId: string): Overrides {
  return knownOverrides(
    sql<StoredOverride>('SELECT permission_id, effect FROM user_permission_overrides WHERE user_id = ?').all(userId),
  );
}

/** A row whose id is not in the catalogue stays in its table but is ignored. */
function knownOverrides(rows: StoredOverride[]): Overrides {
  return new Map(rows.flatMap(({ permission_id: id, effect }) => (isPermissionId(id) ? [[id, effect] as const] : [])));
}

/** What the account's permissions are decided from. A missing or inactive account holds none at all. */
export function findHolder(userId: string): AccountHolder | undefined {
  const role = sqlValue<unknown>('SELECT role FROM users WHERE id = ? AND is_active = 1').get(userId);
  if (!userId || !isRole(role)) return undefined;
  return { role, roleOverrides: readRoleOverrides(role), userOverrides: readUserPermissionOverrides(userId) };
}

export function hasPermission(userId: string, permissionId: PermissionId): boolean {
  return hasAnyPermission(userId, [permissionId]);
}

export function hasAnyPermission(userId: string, permissionIds: readonly PermissionId[]): boolean {
  const holder = findHolder(userId);
  return holder !== undefined && permissionIds.some((id) => effectiveAllows(id, holder));
}

export function resolveRolePermissions(role: string): Permissions & { role: string } {
  return { role, ...resolve({ role, roleOverrides: readRoleOverrides(role) }) };
}

export function resolveEffectivePermissions(userId: string): (Permissions & { userId: string; role: Role }) | null {
  const holder = findHolder(userId);
  return holder ? { userId, role: holder.role, ...resolve(holder) } : null;
}

function resolve(holder: Holder): Permissions {
  const decisions = new Map(PERMISSION_IDS.map((id) => [id, decide(id, holder)]));
  return { permissionIds: new Set(PERMISSION_IDS.filter((id) => decisions.get(id)?.allowed)), decisions };
}

/** The two fields by which every sign-in answer tells a client what its user may do, and whether that has changed. */
export function publishedPermissions(userId: string) {
  return {
    permission_ids: [...(resolveEffectivePermissions(userId)?.permissionIds ?? [])],
    authorization_revision: effectivePermissionRevision(userId),
  };
}

export function rolePermissionRevision(role: string): string {
  return overrideRevision(`role:${role}`, readRoleOverrides(role));
}

export function userPermissionRevision(userId: string): string {
  return overrideRevision(`user:${userId}`, readUserPermissionOverrides(userId));
}

function effectivePermissionRevision(userId: string): string {
  const role = findHolder(userId)?.role;
  if (!role) return overrideRevision(`inactive:${userId}`, new Map());
  return sha256Hex(`${role}|${rolePermissionRevision(role)}|${userPermissionRevision(userId)}`);
}

function overrideRevision(scope: string, overrides: Overrides): string {
  const pairs = sortedOverrides(overrides).map(([id, effect]) => `${id}:${effect}`);
  return sha256Hex(`${scope}|${pairs.join('|')}`);
}
