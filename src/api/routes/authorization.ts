/*
 * Lets a manager read and change what roles and single users may do. One guard on the table
 * demands `authorization.manage` for reads and writes alike, so a new route is covered without
 * naming a permission itself. Each write passes along an `Editor`, built from the request, beside
 * the target and the body.
 */
import { PERMISSION_DEFINITIONS } from '../../rules/access/permissions.ts';
import { ROLE_KEYS } from '../../rules/access/roles.ts';
import { listPermissionAudit } from '../../shop/identity/permission-audit.ts';
import {
  type Editor,
  replaceRoleOverrides,
  replaceUserOverrides,
  resetUserOverrides,
  rolePayload,
  userPayload,
} from '../../shop/identity/permission-editor.ts';
import { listStaff } from '../../shop/identity/staff-directory.ts';
import { clientAddress } from '../http/client-address.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, userIdOf } from '../http/request.ts';
import { router } from '../http/router.ts';

/**
 * `map` also hands `rolePayload` the index and the array, so a second parameter added to that
 * function would receive the index.
 */
export const authorizationRoutes = router(
  [
    ['GET', '/catalog', () => ({ permissions: PERMISSION_DEFINITIONS, roles: ROLE_KEYS })],
    ['GET', '/roles', () => ({ roles: ROLE_KEYS.map(rolePayload) })],
    ['PUT', '/roles/:role', (req) => ({ role: replaceRoleOverrides(param(req, 'role'), bodyOf(req), editorOf(req)) })],
    ['GET', '/users', () => ({ users: listStaff() })],
    ['GET', '/users/:userId', (req) => userPayload(param(req, 'userId'))],
    ['PUT', '/users/:userId', (req) => replaceUserOverrides(param(req, 'userId'), bodyOf(req), editorOf(req))],
    [
      'DELETE',
      '/users/:userId/overrides',
      (req) => resetUserOverrides(param(req, 'userId'), bodyOf(req), editorOf(req)),
    ],
    ['GET', '/audit', (req) => ({ audit: listPermissionAudit(req.query) })],
  ],
  { guards: [requirePermission('authorization.manage')] },
);

function editorOf(req: ApiRequest): Editor {
  // Taken from the request itself and never from the body, so the caller cannot choose whom a
  // change is attributed to.
  return { userId: userIdOf(req), address: clientAddress(req) };
}
