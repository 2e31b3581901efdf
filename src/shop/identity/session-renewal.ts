import { MINUTE_MS } from '../../rules/durations.ts';
import { revokeToken } from './revocation.ts';
import { type SessionTokenClaims, signInTimeOf, signSessionToken } from './session-tokens.ts';

const RENEWAL_GRACE_MS = MINUTE_MS;

/** The successor of every token that is in its last minute. */
const renewals = new Map<string, string>();

/**
 * The token that replaces this one, or null while it needs none. Requests already on their way still carry the old
 * token, so it works for one more minute, and all of them are given the same successor.
 */
export function renewSessionOnce(token: string, claims: SessionTokenClaims): string | null {
  const key = claims.jti ?? token;
  const known = renewals.get(key);
  if (known) return known;

  const renewed = renewSessionToken(claims);
  if (!renewed) return null;
  renewals.set(key, renewed);
  setTimeout(() => {
    renewals.delete(key);
    revokeToken(token, claims.exp && claims.exp * 1000);
  }, RENEWAL_GRACE_MS).unref();
  return renewed;
}

/** A token of the same claims and lifetime, once at most half of that lifetime is left. */
function renewSessionToken(claims: SessionTokenClaims & { nbf?: number }): string | null {
  const { iat, exp, nbf, jti, ...kept } = claims;
  if (typeof iat !== 'number' || typeof exp !== 'number' || kept.kind || kept.support) return null;
  const lifetime = exp - iat;
  const remaining = exp - Math.floor(Date.now() / 1000);
  if (lifetime <= 0 || remaining > lifetime / 2) return null;
  return signSessionToken({ ...kept, auth_time: signInTimeOf(claims) }, lifetime);
}
