import type { UserRow } from '../../db/rows/staff.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findAccount, userRecord } from './accounts.ts';
import { buildLocalTenant, LOCAL_TENANT_ID } from './local-tenant.ts';
import { isTokenRevoked, revokeToken } from './revocation.ts';
import {
  type SessionTokenClaims,
  sessionLifetimeSeconds,
  signSessionToken,
  verifySessionToken,
} from './session-tokens.ts';
import { isTokenStale } from './user-status.ts';

/** A token that is good right now, with its account as stored. */
export interface Session {
  readonly token: string;
  readonly claims: SessionTokenClaims;
  readonly account: UserRow;
}

export const invalidToken = () => new Refusal(401, 'Invalid token');

/** The session check of the sign-in routes, which the gateway's own check leaves alone. It never uses a cache. */
export function requireSession(
  token: string | undefined,
  unknownUser = () => new Refusal(404, 'User not found'),
): Session {
  const session = checkSession(token ?? refuse(401, 'No token provided'));
  if (typeof session === 'string') throw session === 'unknown_user' ? unknownUser() : invalidToken();
  return session;
}

export function findSession(token: string | undefined): Session | undefined {
  const session = token ? checkSession(token) : undefined;
  return typeof session === 'object' ? session : undefined;
}

function checkSession(token: string): Session | 'invalid' | 'unknown_user' {
  const claims = isTokenRevoked(token) ? null : verifySessionToken(token);
  if (!claims) return 'invalid';
  const account = findAccount(claims.userId);
  if (!account) return 'unknown_user';
  return honoursToken(account, claims.iat) ? { token, claims, account } : 'invalid';
}

/** Whether the account is active and has not changed a credential since the token was issued. */
export function honoursToken(account: UserRow, issuedAt: number | undefined): boolean {
  return account.is_active === 1 && !isTokenStale(issuedAt, account.tokens_valid_after);
}

/** The token fields of an answer that starts a session. */
export function grantSession(
  { id, email, role }: Pick<UserRow, 'id' | 'email' | 'role'>,
  options: Pick<SessionTokenClaims, 'remember' | 'tenantId'> = {},
) {
  return {
    access_token: signSessionToken({ userId: id, email: email ?? undefined, role, ...options }),
    token_type: 'bearer',
    expires_in: sessionLifetimeSeconds(options.remember),
  };
}

/** There is only one tenant to select. The presented token stays valid. */
export function selectTenant({ account, claims }: Session) {
  const { access_token, token_type } = grantSession(account, {
    tenantId: LOCAL_TENANT_ID,
    remember: claims.remember === true,
  });
  return { access_token, token_type, tenant: buildLocalTenant(account.id, account.role) };
}

/** The presented token stays valid. */
export function refreshSession({ account, claims }: Session) {
  const subject = { id: account.id, email: claims.email ?? null, role: account.role };
  return grantSession(subject, { tenantId: claims.tenantId, remember: claims.remember === true });
}

export function describeSession({ account }: Session) {
  return { user: userRecord(account), tenants: [buildLocalTenant(account.id, account.role)] };
}

/** Revokes a token for the rest of its life. One that does not verify is recorded nowhere, so nobody can fill the store. */
export function endSession(token: string | undefined): void {
  const claims = token ? verifySessionToken(token) : null;
  if (token && claims) revokeToken(token, claims.exp === undefined ? undefined : claims.exp * 1000);
}
