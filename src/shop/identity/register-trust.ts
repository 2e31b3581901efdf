import type { UserRow } from '../../db/rows/staff.ts';
import { hasRole, ROLE_ACCESS } from '../../rules/access/roles.ts';
import { findAccount } from './accounts.ts';
import { signDeviceToken, verifyDeviceToken } from './session-tokens.ts';
import { honoursToken } from './sessions.ts';

/** Lets a register offer PIN sign-in without a live session. Only an owner or a manager can trust one. */
export function issueRegisterDeviceToken(issuer: UserRow): string | undefined {
  return mayTrustRegisters(issuer) ? signDeviceToken(issuer.id) : undefined;
}

/** Device tokens are not stored: trust ends when its issuer is deactivated, demoted or changes a credential. */
export function trustedRegisterDeviceId(deviceToken: unknown): string | null {
  const claims = typeof deviceToken === 'string' ? verifyDeviceToken(deviceToken) : null;
  const issuer = claims && findAccount(claims.issuerId);
  return issuer && mayTrustRegisters(issuer) && honoursToken(issuer, claims.iat) ? claims.jti : null;
}

function mayTrustRegisters(account: UserRow): boolean {
  return hasRole(account.role, ROLE_ACCESS.ownerManager);
}
