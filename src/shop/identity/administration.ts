import { sql } from '../../db/sql.ts';
import {
  ADMINISTRATIVE_PERMISSION_IDS,
  effectiveAllows,
  type Holder,
  type Overrides,
  reachesAdministration,
} from '../../rules/access/permission-decisions.ts';
import type { Role } from '../../rules/access/roles.ts';
import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { rejection } from '../diagnostics/rejection.ts';
import { findHolder, readRoleOverrides, readUserPermissionOverrides } from './authorization.ts';

/** The state that a pending write is about to produce. Its overrides replace the stored ones whole. */
export type Candidate =
  | { kind: 'role_overrides'; role: Role; overrides: Overrides }
  | { kind: 'user_overrides'; userId: string; overrides: Overrides }
  | { kind: 'user_state'; userId: string; role: string; isActive: boolean };

const ADMINISTRATION_UNREACHABLE =
  'This change would leave no account able to manage staff, permissions, or store settings. ' +
  'Grant another active owner these permissions first.';

/** Refuses a write after which nobody could administer the store, and records the refusal at `point`. */
export function assertAdministrationReachable(candidate: Candidate, point: CapturePoint): void {
  if (!hasActiveAdministrator(candidate)) {
    throw rejection(point, 400, ADMINISTRATION_UNREACHABLE, { code: 'administration_unreachable' });
  }
}

/** Whether some active account holds every administrative permission: now, or after the pending write. */
export function hasActiveAdministrator(candidate?: Candidate): boolean {
  const accounts = sql<{ id: string; role: string; is_active: number | null }>('SELECT id, role, is_active FROM users');
  return accounts.all().some(({ id, role, is_active }) => {
    const state =
      candidate?.kind === 'user_state' && candidate.userId === id ? candidate : { role, isActive: is_active === 1 };
    return state.isActive && reachesAdministration(holderAfter(id, state.role, candidate));
  });
}

/** Whether the write takes from its author an administrative permission that they hold now. */
export function costsActorOwnAdministration(actorId: string, candidate: Candidate): boolean {
  const before = findHolder(actorId);
  if (!before) return false;
  const after = holderAfter(actorId, before.role, candidate);
  return ADMINISTRATIVE_PERMISSION_IDS.some((id) => effectiveAllows(id, before) && !effectiveAllows(id, after));
}

function holderAfter(userId: string, role: string, candidate: Candidate | undefined): Holder {
  const ofRole = candidate?.kind === 'role_overrides' && candidate.role === role;
  const ofUser = candidate?.kind === 'user_overrides' && candidate.userId === userId;
  return {
    role,
    roleOverrides: ofRole ? candidate.overrides : readRoleOverrides(role),
    userOverrides: ofUser ? candidate.overrides : readUserPermissionOverrides(userId),
  };
}
