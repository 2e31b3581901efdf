import type { UserRow } from '../../db/rows/staff.ts';
import { hasRole, ROLE_ACCESS } from '../../rules/access/roles.ts';
import { findAccount } from './accounts.ts';
import { signDeviceToken, verifyDeviceToken } from './session-tokens.ts';
import { isTokenStale, signInTimeAhead } from './user-status.ts';

/** Lets a register offer PIN sign-in without a live session. Only an owner or a manager can trust one. */
export function issueRegisterDeviceToken(issuer: UserRow): string | undefined {
  if (!mayTrustRegisters(issuer)) return undefined;
  const { id: issuerId, tokens_valid_after: valid_after } = issuer;
  return signDeviceToken({ issuerId, valid_after, auth_time: signInTimeAhead(valid_after) });
}

/** Device tokens are not stored: trust ends when its issuer is deactivated, demoted or changes a credential. */
export function trustedRegisterDeviceId(deviceToken: unknown): string | null {
  const claims = typeof deviceToken === 'string' ? verifyDeviceToken(deviceToken) : null;
  const issuer = claims && findAccount(claims.issuerId);
  if (!claims || issuer?.is_active !== 1 || !mayTrustRegisters(issuer)) return null;
  return isTokenStale(claims, issuer.tokens_valid_after) ? null : claims.jti;
}

function mayTrustRegisters(account: UserRow): boolean {
  return hasRole(account.role, ROLE_ACCESS.ownerManager);
}
