/**
 * An owner or manager approves an action with their PIN. The slow comparison comes before the transaction; inside it,
 * only the hash that matched is compared again, so that an approver changed meanwhile does not count.
 */
import type { UserRow } from '../../db/rows/staff.ts';
import { sql } from '../../db/sql.ts';
import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { verifyPin, verifyPinAsync } from '../../platform/pin-hash.ts';
import { isStaffPin } from '../../rules/access/credentials.ts';
import type { PermissionId } from '../../rules/access/permissions.ts';
import { hasRole, ROLE_ACCESS, type Role } from '../../rules/access/roles.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { hasPermission } from './authorization.ts';
import { checkPinRateLimit, clearPinRateLimit, isPinRateLimited, withPinVerificationLock } from './pin-attempts.ts';

export const TOO_MANY_PIN_ATTEMPTS = 'Too many PIN attempts. Try again in 15 minutes.';
export const INVALID_MANAGER_PIN = 'Invalid manager PIN';

/** What a request offers for an approval. */
export interface PinOffer {
  readonly pin: unknown;
  /** The client's address. */
  readonly address: string;
  /** Without it, every eligible approver is tried. */
  readonly approverId?: string;
}

export interface ApprovalRule {
  /** Names the budget of attempts: each action has its own for each address. */
  readonly action: string;
  /** Owners and managers, unless given. */
  readonly roles?: readonly Role[];
  /** The approver must hold them all. */
  readonly permissions?: readonly PermissionId[];
  /** The kind of refusal to throw, for a route that answers these differently from its others. */
  readonly refusal?: typeof Refusal;
}

export interface VerifiedApprover {
  readonly id: string;
  readonly verifiedPinHash: string;
}

export function offersPin({ pin }: Pick<PinOffer, 'pin'>): boolean {
  return pin !== undefined && pin !== null && pin !== '';
}

/** The distinct approvers that a body names, in the order of its three fields for one. */
export function namedApprovers({ approver_id, manager_id, user_id }: Fields): string[] {
  return [...new Set([approver_id, manager_id, user_id].map((id) => toText(id ?? '').trim()))].filter(Boolean);
}

export function attemptKey(address: string, { action }: ApprovalRule): string {
  return `pin:${normalizeIpForRateLimit(address)}:${action}`;
}

/** Before the transaction. Refuses with 429 or 403, counts a wrong PIN, and forgets the count at a match. */
export async function verifyApprover(offer: PinOffer, rule: ApprovalRule): Promise<VerifiedApprover> {
  const key = admitAttempt(offer, rule);
  return withPinVerificationLock(key, async () => {
    assertAttemptsLeft(key, rule);
    return endAttempt(key, rule, await matchApprover(offer, rule));
  });
}

/** Inside the transaction, with the same refusals. Compares the PIN itself only when nobody was verified before. */
export function confirmApprover(offer: PinOffer, rule: ApprovalRule, verified?: VerifiedApprover): VerifiedApprover {
  const key = admitAttempt(offer, rule);
  const approver = candidates(rule, offer.approverId).find(({ id, verifiedPinHash }) =>
    verified
      ? id === verified.id && verifiedPinHash === verified.verifiedPinHash
      : verifyPin(verifiedPinHash, offer.pin),
  );
  return endAttempt(key, rule, approver);
}

/** The first eligible approver with this PIN. The caller holds the lock and counts the attempts. */
export async function matchApprover(offer: PinOffer, rule: ApprovalRule): Promise<VerifiedApprover | undefined> {
  for (const candidate of candidates(rule, offer.approverId)) {
    if (await verifyPinAsync(candidate.verifiedPinHash, offer.pin)) return candidate;
  }
  return undefined;
}

export function isStillApprover(approver: VerifiedApprover, rule: ApprovalRule): boolean {
  return candidates(rule, approver.id).some(({ verifiedPinHash }) => verifiedPinHash === approver.verifiedPinHash);
}

function candidates({ roles = ROLE_ACCESS.ownerManager, permissions = [] }: ApprovalRule, named?: string) {
  return sql<Pick<UserRow, 'id' | 'role'> & { pin_hash: string }>(
    "SELECT id, role, pin_hash FROM users WHERE is_active = 1 AND pin_hash != '' ORDER BY rowid",
  )
    .all()
    .filter(({ id, role }) => (!named || id === named) && hasRole(role, roles))
    .filter(({ id }) => permissions.every((permission) => hasPermission(id, permission)))
    .map(({ id, pin_hash }): VerifiedApprover => ({ id, verifiedPinHash: pin_hash }));
}

function admitAttempt({ pin, address }: PinOffer, rule: ApprovalRule): string {
  const key = attemptKey(address, rule);
  assertAttemptsLeft(key, rule);
  if (typeof pin !== 'string' || !isStaffPin(pin)) failAttempt(key, rule);
  return key;
}

function assertAttemptsLeft(key: string, { refusal = Refusal }: ApprovalRule): void {
  if (isPinRateLimited(key)) throw new refusal(429, TOO_MANY_PIN_ATTEMPTS);
}

function endAttempt(key: string, rule: ApprovalRule, approver: VerifiedApprover | undefined): VerifiedApprover {
  if (!approver) return failAttempt(key, rule);
  clearPinRateLimit(key);
  return approver;
}

function failAttempt(key: string, { refusal = Refusal }: ApprovalRule): never {
  checkPinRateLimit(key);
  throw new refusal(403, INVALID_MANAGER_PIN);
}
