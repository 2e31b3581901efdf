/** The one place that decides whether a token is a live session. */
import type { RequestUser } from './request-user.ts';
import { isTokenRevoked } from './revocation.ts';
import { type SessionTokenClaims, verifySessionToken } from './session-tokens.ts';
import { getUserAuthStatus, isTokenStale } from './user-status.ts';

export interface LiveSession {
  /** As they were signed. */
  readonly claims: SessionTokenClaims;
  readonly user: RequestUser;
}

/** "ended" is a token that was revoked, or whose sign-in is older than its user's credentials. */
export type SessionFault = 'invalid' | 'ended' | 'unknown_user' | 'inactive_user';

export interface SessionRules {
  /** The user's status may come from the cache, and so be 30 seconds old. */
  readonly cached?: boolean;
  /** A remote-support token is invalid unless this is given and accepts it. */
  readonly acceptsSupport?: (claims: SessionTokenClaims) => boolean;
}

/** The token's session, or why it has none. Throws when the user cannot be read. */
export function checkSession(token: string, { cached, acceptsSupport }: SessionRules = {}): LiveSession | SessionFault {
  if (isTokenRevoked(token)) return 'ended';
  const claims = verifySessionToken(token);
  if (!claims || (claims.support && !acceptsSupport?.(claims))) return 'invalid';
  const status = getUserAuthStatus(claims.userId, { fresh: !cached });
  if (!status) return 'unknown_user';
  if (!status.isActive) return 'inactive_user';
  if (isTokenStale(claims, status.tokensValidAfter)) return 'ended';
  return { claims, user: { ...claims, role: status.role } };
}

/** Undefined when the token has no session, and also when that cannot be established. */
export function findLiveSession(token: string | undefined, rules?: SessionRules): LiveSession | undefined {
  try {
    const session = checkSession(token ?? '', rules);
    return typeof session === 'string' ? undefined : session;
  } catch {
    return undefined;
  }
}
