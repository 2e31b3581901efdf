import { sql } from '../../db/sql.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import type { Role } from '../../rules/access/roles.ts';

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

/** Whether the token was issued before the user's last change of credentials. Both count in whole seconds. */
export function isTokenStale(issuedAt: unknown, tokensValidAfter: string | null | undefined): boolean {
  if (!tokensValidAfter || typeof issuedAt !== 'number') return false;
  return issuedAt < Math.floor(parseDbTimestamp(tokensValidAfter).getTime() / 1000);
}

function pruneWhenDue(time: number): void {
  if (cache.size <= PRUNE_ABOVE_ENTRIES || time - lastPruneAt < USER_AUTH_CACHE_TTL_MS) return;
  for (const [userId, { expiresAt }] of cache) {
    if (expiresAt <= time) cache.delete(userId);
  }
  lastPruneAt = time;
}
