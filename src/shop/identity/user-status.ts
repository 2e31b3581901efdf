import type { UserRow } from '../../db/rows/staff.ts';
import { sql } from '../../db/sql.ts';
import { now, parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import type { Role } from '../../rules/access/roles.ts';
import { type SignInClaims, signInTimeOf } from './session-tokens.ts';

const USER_AUTH_CACHE_TTL_MS = 30_000;
const PRUNE_ABOVE_ENTRIES = 1000;

/** What decides whether a user's tokens still count. */
export interface UserAuthStatus {
  readonly isActive: boolean;
  readonly role: Role;
  readonly tokensValidAfter: string | null;
}

const cache = new Map<string, { status: UserAuthStatus; expiresAt: number }>();
let lastPruneAt = 0;

/** Null when there is no such user. Up to 30 seconds old unless `fresh`. */
export function getUserAuthStatus(userId: string, { fresh = false } = {}): UserAuthStatus | null {
  const time = Date.now();
  pruneWhenDue(time);
  const cached = cache.get(userId);
  if (cached && !fresh && cached.expiresAt > time) return cached.status;

  cache.delete(userId);
  const row = sql<{ is_active: number | null; role: Role; tokens_valid_after: string | null }>(
    'SELECT is_active, role, tokens_valid_after FROM users WHERE id = ?',
  ).get(userId);
  if (!row) return null;
  const status = { isActive: row.is_active === 1, role: row.role, tokensValidAfter: row.tokens_valid_after };
  cache.set(userId, { status, expiresAt: time + USER_AUTH_CACHE_TTL_MS });
  return status;
}

/** Makes a change of the user's role, credentials or active flag act on their next request. */
export function invalidateUserAuthCache(userId: string): void {
  cache.delete(userId);
}

export function clearUserAuthCache(): void {
  cache.clear();
  lastPruneAt = 0;
}

/**
 * Whether the user signed in before their last change of credentials. Both count in whole seconds. The time of a sign-in may
 * be from a clock that ran ahead, so the token must also know of that change.
 */
export function isTokenStale(claims: SignInClaims, tokensValidAfter: string | null | undefined): boolean {
  const signedInAt = signInTimeOf(claims);
  const changedAt = secondOf(tokensValidAfter);
  if (signedInAt === undefined || signedInAt === changedAt) return false;
  return signedInAt < changedAt || (claims.valid_after !== undefined && secondOf(claims.valid_after) < changedAt);
}

/**
 * While the clock is behind the user's last change of credentials, a new sign-in counts as made at that change, or its
 * session would be refused from the start. Otherwise undefined: it counts as made when its token is issued.
 */
export function signInTimeAhead(tokensValidAfter: string | null | undefined): number | undefined {
  const changedAt = secondOf(tokensValidAfter);
  return changedAt > currentSecond() ? changedAt : undefined;
}

/** The time of a change of credentials. It is later than the last one, also when the clock has been set back. */
export function credentialsChangeTime({ tokens_valid_after }: Pick<UserRow, 'tokens_valid_after'>): string {
  const changedAt = secondOf(tokens_valid_after);
  return changedAt > currentSecond() ? toDbTimestamp((changedAt + 1) * 1000) : now();
}

const currentSecond = () => Math.floor(Date.now() / 1000);

/** Zero for a time that is missing or cannot be read. */
function secondOf(timestamp: string | null | undefined): number {
  return Math.floor(parseDbTimestamp(timestamp).getTime() / 1000) || 0;
}

function pruneWhenDue(time: number): void {
  if (cache.size <= PRUNE_ABOVE_ENTRIES || time - lastPruneAt < USER_AUTH_CACHE_TTL_MS) return;
  for (const [userId, { expiresAt }] of cache) {
    if (expiresAt <= time) cache.delete(userId);
  }
  lastPruneAt = time;
}
