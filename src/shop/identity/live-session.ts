import type { RequestUser } from './request-user.ts';
import { isTokenRevoked } from './revocation.ts';
import { type SessionTokenClaims, verifySessionToken } from './session-tokens.ts';
import { getUserAuthStatus, isTokenStale } from './user-status.ts';

export interface LiveSession {
  /** As they were signed. */
  readonly claims: SessionTokenClaims;
  readonly user: RequestUser;
}

/**
 * The session of a token that is well signed, unexpired, unrevoked and no older than its active user's credentials.
 * Null otherwise, and also when that cannot be established.
 */
export function findLiveSession(token: string, options: { fresh: boolean }): LiveSession | null {
  try {
    const claims = isTokenRevoked(token) ? null : verifySessionToken(token);
    const status = claims && getUserAuthStatus(claims.userId, options);
    if (!claims || !status?.isActive || isTokenStale(claims.iat, status.tokensValidAfter)) return null;
    return { claims, user: { ...claims, role: status.role } };
  } catch {
    return null;
  }
}

/**
 * The user of a live session on the kitchen or waiter listener, read afresh. A remote-support token is none: only the
 * main listener can tell whether its session is still open.
 */
export function findTerminalUser(token: string): RequestUser | undefined {
  const session = findLiveSession(token, { fresh: true });
  return session?.claims.support ? undefined : session?.user;
}
