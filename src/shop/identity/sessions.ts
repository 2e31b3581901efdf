import type { UserRow } from '../../db/rows/staff.ts';
import { one } from '../../db/sql.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findAccount, userRecord } from './accounts.ts';
import { checkSession, type SessionRules } from './live-session.ts';
import { buildLocalTenant, LOCAL_TENANT_ID } from './local-tenant.ts';
import { revokeToken } from './revocation.ts';
import {
  type SessionTokenClaims,
  sessionLifetimeSeconds,
  signInTimeOf,
  signSessionToken,
  verifySessionToken,
} from './session-tokens.ts';
import { signInTimeAhead } from './user-status.ts';

/** A token that is valid now, with its account as stored. */
export interface Session {
  readonly claims: SessionTokenClaims;
  readonly account: UserRow;
}

interface SessionDemand extends Pick<SessionRules, 'acceptsSupport'> {
  readonly unknownUser?: () => Refusal;
}

export const invalidToken = () => new Refusal(401, 'Invalid token');
const userNotFound = () => new Refusal(404, 'User not found');

/** The session check of the sign-in routes, which `requireAuth` does not check. It never uses a cache. */
export function requireSession(
  token: string | undefined,
  { unknownUser = userNotFound, acceptsSupport }: SessionDemand = {},
): Session {
  const session = checkSession(token ?? refuse(401, 'No token provided'), { acceptsSupport });
  if (typeof session === 'string') throw session === 'unknown_user' ? unknownUser() : invalidToken();
  return { claims: session.claims, account: one(findAccount(session.user.userId)) };
}

type SignedInAccount = Pick<UserRow, 'id' | 'email' | 'role'> & Partial<Pick<UserRow, 'tokens_valid_after'>>;

/** What the token of a new sign-in says of its user. */
export function signInClaims({ id, email, role, tokens_valid_after }: SignedInAccount) {
  const auth_time = signInTimeAhead(tokens_valid_after);
  return { userId: id, email: email ?? undefined, role, auth_time, valid_after: tokens_valid_after ?? null };
}

/** The token fields of an answer that starts a session, or goes on with the one begun at `auth_time`. */
export function grantSession(
  account: SignedInAccount,
  options: Pick<SessionTokenClaims, 'remember' | 'tenantId' | 'auth_time'> = {},
) {
  const claims = signInClaims(account);
  return {
    access_token: signSessionToken({ ...claims, ...options, auth_time: options.auth_time ?? claims.auth_time }),
    token_type: 'bearer',
    expires_in: sessionLifetimeSeconds(options.remember),
  };
}

/** There is only one tenant to select. The presented token stays valid. */
export function selectTenant({ account, claims }: Session) {
  const { access_token, token_type } = grantSession(account, { ...inheritedFrom(claims), tenantId: LOCAL_TENANT_ID });
  return { access_token, token_type, tenant: buildLocalTenant(account.id, account.role) };
}

/** The presented token stays valid. */
export function refreshSession({ account, claims }: Session) {
  return grantSession({ ...account, email: claims.email ?? null }, inheritedFrom(claims));
}

/** What a token passes on to one that is issued for it. */
function inheritedFrom(claims: SessionTokenClaims) {
  return { tenantId: claims.tenantId, remember: claims.remember === true, auth_time: signInTimeOf(claims) };
}

export function describeSession({ account }: Session) {
  return { user: userRecord(account), tenants: [buildLocalTenant(account.id, account.role)] };
}

/** Revokes a token until it expires. An invalid token is not stored, so that nobody can fill the table. */
export function endSession(token: string | undefined): void {
  const claims = token ? verifySessionToken(token) : null;
  if (token && claims) revokeToken(token, claims.exp === undefined ? undefined : claims.exp * 1000);
}
