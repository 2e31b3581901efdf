import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import { pinText } from '../../rules/access/credentials.ts';
import { EFFECTS, type Effect, type Overrides, sortedOverrides } from '../../rules/access/permission-decisions.ts';
import { isConfigurablePermissionId, PERMISSION_IDS, type PermissionId } from '../../rules/access/permissions.ts';
import { isRole, type Role } from '../../rules/access/roles.ts';
import { type Fields, fieldsOf, isList, isOneOf } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { rejection } from '../diagnostics/rejection.ts';
import { findAccount } from './accounts.ts';
import { assertAdministrationReachable, type Candidate, costsActorOwnAdministration } from './administration.ts';
import { TOO_MANY_PIN_ATTEMPTS } from './approvals.ts';
import {
  type Permissions,
  readRoleOverrides,
  readUserPermissionOverrides,
  resolveEffectivePermissions,
  resolveRolePermissions,
  rolePermissionRevision,
  userPermissionRevision,
} from './authorization.ts';
import { auditOverrideChanges } from './permission-audit.ts';
import { checkPinRateLimit } from './pin-attempts.ts';
import { STAFF_NOT_FOUND } from './staff-directory.ts';

/** Who makes a change, and from where. */
export interface Editor {
  readonly userId: string;
  readonly address: string;
}

type OverridesCandidate = Extract<Candidate, { overrides: Overrides }>;

const MAX_OVERRIDES = PERMISSION_IDS.length;

const SCOPES = {
  role: { table: 'role_permission_overrides', column: 'role', read: readRoleOverrides },
  user: { table: 'user_permission_overrides', column: 'user_id', read: readUserPermissionOverrides },
};

const SELF_PRIVILEGE_CHANGE =
  'This change would remove your own access to staff, permissions, or store settings. Confirm your owner PIN to apply it.';

export function rolePayload(role: Role) {
  return {
    role,
    revision: rolePermissionRevision(role),
    ...describe(readRoleOverrides(role), resolveRolePermissions(role)),
  };
}

/** An inactive account has one too, and can be edited. */
export function userPayload(userId: string) {
  const account = findAccount(userId);
  if (!account || !isRole(account.role)) throw new Refusal(404, STAFF_NOT_FOUND, { code: 'staff_not_found' });
  const { id, name, email, role, is_active } = account;
  return {
    user: { id, name, email, role, is_active },
    revision: userPermissionRevision(userId),
    ...describe(readUserPermissionOverrides(userId), resolveEffectivePermissions(userId)),
  };
}

export function replaceRoleOverrides(role: string, body: Fields, editor: Editor) {
  if (!isRole(role)) throw invalidInput('invalid_role', 'Invalid role', 'invalid_role');
  const overrides = parseOverrides(body.overrides);
  assertCurrentRevision(body.revision, 'role', rolePayload(role));
  applyOverrides({ kind: 'role_overrides', role, overrides }, editor, body.override_pin);
  return rolePayload(role);
}

export function replaceUserOverrides(userId: string, body: Fields, editor: Editor) {
  const current = userPayload(userId);
  const overrides = parseOverrides(body.overrides);
  assertCurrentRevision(body.revision, 'user', current);
  applyOverrides({ kind: 'user_overrides', userId, overrides }, editor, body.override_pin);
  return userPayload(userId);
}

export function resetUserOverrides(userId: string, body: Fields, editor: Editor) {
  return replaceUserOverrides(userId, { ...body, overrides: [] }, editor);
}

function describe(overrides: Overrides, resolved: Permissions | null) {
  return {
    overrides: sortedOverrides(overrides)
      .filter(([id]) => isConfigurablePermissionId(id))
      .map(([permission_id, effect]) => ({ permission_id, effect })),
    permissions: PERMISSION_IDS.map((permission_id) => ({
      permission_id,
      ...(resolved?.decisions.get(permission_id) ?? { allowed: false, source: 'shipped_default' }),
    })),
  };
}

function parseOverrides(entries: unknown): Overrides {
  const invalid = () =>
    invalidInput('invalid_overrides', 'Invalid permission overrides', 'invalid_permission_overrides');
  if (!isList(entries) || entries.length > MAX_OVERRIDES) throw invalid();
  const overrides = new Map<PermissionId, Effect>();
  for (const { permission_id: id, effect } of entries.map(fieldsOf)) {
    if (!isConfigurablePermissionId(id) || !isOneOf(EFFECTS, effect) || overrides.has(id)) throw invalid();
    overrides.set(id, effect);
  }
  return overrides;
}

function assertCurrentRevision(revision: unknown, scope: keyof typeof SCOPES, current: { revision: string }): void {
  if (typeof revision !== 'string') throw invalidInput('missing_revision', 'revision is required', 'revision_required');
  if (revision !== current.revision) {
    const fields = { code: 'revision_conflict', [scope]: current };
    throw rejection(
      'hb.backend.authorization.revision_conflict',
      409,
      'Permissions changed in another session',
      fields,
    );
  }
}

function invalidInput(validation_code: string, message: string, code: string): Refusal {
  return rejection('hb.backend.authorization.input_validation', 400, message, { code }, { facts: { validation_code } });
}

/** The check that an administrator remains comes first, because no PIN can override it. */
function preflightOverrides(candidate: OverridesCandidate, editor: Editor, overridePin: unknown): void {
  assertAdministrationReachable(candidate, 'hb.backend.authorization.administration_guard');
  if (costsActorOwnAdministration(editor.userId, candidate)) confirmOwnPin(editor, overridePin);
}

function applyOverrides(candidate: OverridesCandidate, editor: Editor, overridePin: unknown): void {
  preflightOverrides(candidate, editor, overridePin);
  const [scope, id] =
    candidate.kind === 'role_overrides' ? (['role', candidate.role] as const) : (['user', candidate.userId] as const);
  const { table, column, read } = SCOPES[scope];
  withTxn(() => {
    const previous = read(id);
    sql(`DELETE FROM ${table} WHERE ${column} = ?`).run(id);
    const insert = sql(
      `INSERT INTO ${table} (${column}, permission_id, effect, updated_by, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)`,
    );
    for (const [permissionId, effect] of candidate.overrides)
      insert.run(id, permissionId, effect, editor.userId, now(), now());
    const change = { batch_id: randomUUID(), actor_user_id: editor.userId, target_type: scope, target_id: id };
    auditOverrideChanges(change, previous, candidate.overrides);
  });
}

/** Every call counts as an attempt, even with the right PIN. */
function confirmOwnPin({ userId, address }: Editor, overridePin: unknown): void {
  if (!checkPinRateLimit(`pin:${address}:authorization-self-privilege`)) {
    throw new Refusal(429, TOO_MANY_PIN_ATTEMPTS);
  }
  const point = 'hb.backend.authorization.self_lockout_guard';
  const hash = findAccount(userId)?.pin_hash;
  const pin = pinText(overridePin);
  if (!hash) {
    const message = 'Set a PIN on your own account in Staff before removing your own administrative access.';
    throw rejection(point, 409, message, { code: 'self_privilege_change_factor_unavailable' });
  }
  if (!pin)
    throw rejection(point, 428, SELF_PRIVILEGE_CHANGE, {
      code: 'self_privilege_change_requires_factor',
      requires: 'pin',
    });
  if (!verifyPin(hash, pin))
    throw rejection(point, 403, 'Invalid owner PIN', { code: 'self_privilege_change_factor_invalid' });
}
