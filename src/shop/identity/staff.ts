import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { UserRow } from '../../db/rows/staff.ts';
import { insertRow, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import { normalizeEmail } from '../../rules/access/credentials.ts';
import { hasRole, OPERATIONAL_ROLES, ROLE_ACCESS, type Role } from '../../rules/access/roles.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { rejection } from '../diagnostics/rejection.ts';
import { emit } from '../events.ts';
import { findAccount, hashCredential } from './accounts.ts';
import { assertAdministrationReachable } from './administration.ts';
import { hasPermission } from './authorization.ts';
import { getRegisteredOwnerEmail, registerOwnerEmail, syncRegisteredOwnerEmail } from './owner-email.ts';
import { getStaffRecord, STAFF_NOT_FOUND, type StaffRecord } from './staff-directory.ts';
import { StaffForm } from './staff-form.ts';
import { assignStations } from './station-assignments.ts';
import { credentialsChangeTime, invalidateUserAuthCache } from './user-status.ts';

// Accounts are never deleted: orders and print logs point at them. No operation here may yield between its first check
// and its commit, or two requests could give away one login PIN, or each remove the other's last administrator.

const PRIVILEGED_TARGET = 'privileged_staff_forbidden';
const CANNOT_CHANGE_STATUS = 'This account cannot deactivate or reactivate privileged staff accounts';

export function createStaff(body: Fields, actorId: string): StaffRecord & { station_ids?: string[] } {
  const form = new StaffForm(body, actorId);
  const name = form.name();
  if (!name || !normalizeEmail(body.email) || !body.password || !body.role) throw form.fault('required_fields');
  const email = form.email();
  const password = form.password();
  const role = form.role();
  const stationIds = form.stationIds(role);
  if (!canModifyTargetStaff(actorId, role)) throw creationDenied(role);
  const { pin, loginPin } = form.pins(role);
  form.assertEmailFree(email);
  form.assertStationsActive(stationIds);

  const id = randomUUID();
  const hashes = {
    password: hashCredential(password),
    pin_hash: nextHash(null, pin),
    login_pin_hash: nextHash(null, loginPin),
  };
  withTxn(() => {
    insertRow<UserRow>('users', {
      id,
      name,
      email,
      role,
      ...hashes,
      is_active: 1,
      created_at: now(),
      updated_at: now(),
    });
    assignStations(id, stationIds);
  });
  return { ...getStaffRecord(id), station_ids: role === 'chef' ? stationIds : undefined };
}

/** Fields that the body leaves out keep their stored values. */
export function updateStaff(id: string, body: Fields, actorId: string): StaffRecord {
  const form = new StaffForm(body, actorId, id);
  if (body.is_active !== undefined) throw form.fault('status_change_requires_action');
  const account = requireAccount(id);
  if (!canModifyTargetStaff(actorId, account.role)) {
    throw denied('update_privileged', 'This account cannot modify privileged staff accounts', PRIVILEGED_TARGET);
  }
  const role = body.role === undefined ? account.role : form.role();
  if (role !== account.role && !hasPermission(actorId, 'staff.privileged.manage')) {
    throw denied('role_change', 'Only owners can change roles', 'role_change_forbidden');
  }
  const stationIds = form.stationIds(role);
  form.assertStationsActive(stationIds);
  const pins = form.pins(role);
  const email = body.email === undefined ? undefined : form.email();
  if (email) form.assertEmailFree(email);
  const credentials = credentialChanges(account, role, {
    ...pins,
    password: body.password ? form.password() : undefined,
  });
  assertStoreKeepsAdministrator(id, role, account.is_active === 1);

  withTxn(() => {
    updateRow<UserRow>('users', id, { name: form.name() || undefined, email, role, ...credentials, updated_at: now() });
    if (role === 'chef' && body.station_ids !== undefined) assignStations(id, stationIds);
    followOwnerEmail(account, role, email);
  });
  invalidateUserAuthCache(id);
  emit('staffEdited', { userId: id });
  return getStaffRecord(id);
}

export function deactivateStaff(id: string, actorId: string): StaffRecord {
  const account = requireAccount(id);
  const { role, is_active } = account;
  if (is_active !== 1) throw new Refusal(400, 'Already deactivated');
  if (!canModifyTargetStaff(actorId, role))
    throw denied('deactivate_privileged', CANNOT_CHANGE_STATUS, PRIVILEGED_TARGET);
  assertStoreKeepsAdministrator(id, role, false);

  withTxn(() => {
    const tokens_valid_after = credentialsChangeTime(account);
    updateRow<UserRow>('users', id, { is_active: 0, tokens_valid_after, updated_at: now() });
    if (role === 'owner') syncRegisteredOwnerEmail();
  });
  invalidateUserAuthCache(id);
  return getStaffRecord(id);
}

/** The login PIN is dropped: someone else may have taken it meanwhile, and hashes cannot be compared with each other. */
export function reactivateStaff(id: string, actorId: string): StaffRecord {
  const { role, is_active } = requireAccount(id);
  if (is_active === 1) throw new Refusal(400, 'Already active');
  if (!canModifyTargetStaff(actorId, role))
    throw denied('reactivate_privileged', CANNOT_CHANGE_STATUS, PRIVILEGED_TARGET);

  updateRow<UserRow>('users', id, { is_active: 1, login_pin_hash: null, updated_at: now() });
  invalidateUserAuthCache(id);
  return getStaffRecord(id);
}

function requireAccount(id: string): UserRow {
  return findAccount(id) ?? refuse(404, STAFF_NOT_FOUND);
}

function canModifyTargetStaff(actorId: string, targetRole: Role): boolean {
  const privileged = hasRole(targetRole, ROLE_ACCESS.ownerManager);
  return hasPermission(actorId, privileged ? 'staff.privileged.manage' : 'staff.operational.manage');
}

function denied(action: string, message: string, code?: string): Refusal {
  return rejection('hb.backend.staff.target_access_denied', 403, message, { code }, { facts: { action } });
}

function creationDenied(role: Role): Refusal {
  const message = hasRole(role, OPERATIONAL_ROLES)
    ? 'This account cannot create operational staff accounts'
    : `This account can only create operational staff accounts (${OPERATIONAL_ROLES.join(', ')})`;
  return denied('create_target', message);
}

function assertStoreKeepsAdministrator(userId: string, role: Role, isActive: boolean): void {
  assertAdministrationReachable(
    { kind: 'user_state', userId, role, isActive },
    'hb.backend.staff.administration_access_guard',
  );
}

/** The columns of the credentials that really change. Any such change ends the account's sessions. */
function credentialChanges(
  account: UserRow,
  role: Role,
  given: { password?: string; pin?: string; loginPin?: string },
): Partial<UserRow> {
  const next = {
    password: nextHash(account.password, given.password) ?? account.password,
    pin_hash: hasRole(role, OPERATIONAL_ROLES) ? null : nextHash(account.pin_hash, given.pin),
    login_pin_hash: nextHash(account.login_pin_hash, given.loginPin),
  };
  const unchanged =
    next.password === account.password &&
    next.pin_hash === account.pin_hash &&
    next.login_pin_hash === account.login_pin_hash;
  return unchanged ? {} : { ...next, tokens_valid_after: credentialsChangeTime(account) };
}

/** A secret that is absent or unchanged keeps its hash. An empty one clears it. */
function nextHash(stored: string | null, secret: string | undefined): string | null {
  if (secret === '') return null;
  return secret === undefined || verifyPin(stored, secret) ? stored : hashCredential(secret);
}

function followOwnerEmail(before: UserRow, role: Role, newEmail: string | undefined): void {
  const previous = normalizeEmail(before.email);
  if (before.is_active === 1 && (before.role === 'owner' || role === 'owner')) {
    syncRegisteredOwnerEmail(before.role === 'owner' ? previous : '', role === 'owner' ? (newEmail ?? previous) : '');
  }
  // Covers an inactive owner whose address is still the registered one.
  if (role === 'owner' && newEmail && previous && previous === getRegisteredOwnerEmail()) registerOwnerEmail(newEmail);
}
