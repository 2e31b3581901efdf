import type { PermissionId } from '../../rules/access/permissions.ts';
import { Refusal } from '../../rules/refusal.ts';
import { hasAnyPermission } from '../../shop/identity/authorization.ts';
import { userIdOf } from './request.ts';
import { demanding, type Guard } from './router.ts';

export function requirePermission(permission: PermissionId): Guard {
  return permissionGuard([permission], permission);
}

export function requireAnyPermission(...permissions: [PermissionId, ...PermissionId[]]): Guard {
  return permissionGuard(permissions);
}

/** Passes a user who holds one of the permissions. The refusal names `named`, where one is given. */
export function permissionGuard(permissions: readonly PermissionId[], named?: PermissionId): Guard {
  return demanding(permissions, (req, _res, next) => {
    if (!hasAnyPermission(userIdOf(req), permissions)) throw permissionDenied(named);
    next();
  });
}

/** Also for a handler whose further permissions depend on what the request asks. */
export function permissionDenied(permission?: PermissionId): Refusal {
  return new Refusal(403, 'Insufficient permissions', { code: 'permission_denied', permission });
}
