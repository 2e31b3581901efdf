import { sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { log } from '../../platform/log.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { isFiniteNumber } from '../../rules/fields.ts';

const MAX_IN_MEMORY_REVOKED_TOKENS = 5000;
/** So many of the latest stay stored past their expiry, because a clock that runs ahead is set back again. */
const KEPT_REVOCATIONS = 5000;
const REVOCATION_CLEANUP_INTERVAL_MS = MINUTE_MS;

/** Keeps a revocation even when it could not be written to the database. Oldest first. */
const revokedInMemory = new Set<string>();
let lastPurgeAt = 0;

/** Ends a session on every listener. Given the token's expiry, the revocation outlasts a restart. Never throws. */
export function revokeToken(token: string, expiresAtMs?: number): void {
  if (!token) return;
  remember(token);
  if (!isFiniteNumber(expiresAtMs) || expiresAtMs <= Date.now()) return;
  try {
    purgeWhenDue();
    sql(
      `INSERT INTO revoked_tokens (token_hash, expires_at, revoked_at) VALUES (?, ?, ?)
       ON CONFLICT(token_hash) DO UPDATE SET expires_at = excluded.expires_at, revoked_at = excluded.revoked_at`,
    ).run(sha256Hex(token), expiresAtMs, now());
  } catch (error) {
    log.error('[Auth] Could not persist token revocation:', error);
  }
}

/** Fails closed: an empty token counts as revoked, and so does any token while the database cannot be asked. */
export function isTokenRevoked(token: string): boolean {
  if (!token || revokedInMemory.has(token)) return true;
  try {
    purgeWhenDue();
    const lookup = sqlValue<1>('SELECT 1 FROM revoked_tokens WHERE token_hash = ? AND expires_at > ?');
    return lookup.get(sha256Hex(token), Date.now()) !== undefined;
  } catch (error) {
    log.error('[Auth] Token revocation lookup failed; rejecting token:', error);
    return true;
  }
}

/** After the database has been replaced, its rows are the revocations that count. */
export function clearInMemoryRevokedTokens(): void {
  revokedInMemory.clear();
}

function remember(token: string): void {
  revokedInMemory.add(token);
  const [oldest] = revokedInMemory;
  if (oldest && revokedInMemory.size > MAX_IN_MEMORY_REVOKED_TOKENS) revokedInMemory.delete(oldest);
}

function purgeWhenDue(): void {
  const time = Date.now();
  if (time - lastPurgeAt < REVOCATION_CLEANUP_INTERVAL_MS) return;
  sql('DELETE FROM revoked_tokens WHERE expires_at <= ? AND rowid <= (SELECT MAX(rowid) FROM revoked_tokens) - ?').run(
    time,
    KEPT_REVOCATIONS,
  );
  lastPurgeAt = time;
}
