import type { Database } from 'better-sqlite3';
import type { KitchenStationSecurityState } from '../../db/replacement/security-state.ts';
import { rowsIfReadable } from '../../db/replacement/unreadable.ts';
import type { RevokedTokenRow, UserRow } from '../../db/rows/staff.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { now, parseDbTimestamp } from '../../db/timestamps.ts';

/** Who may sign in and what they may see. A restore must not roll this back with the rest of the data. */

export interface UserStationState extends Omit<KitchenStationSecurityState, 'id'> {
  user_id: string;
  station_id: string;
}

const SECURITY_COLUMNS = [
  'name',
  'email',
  'password',
  'pin',
  'pin_hash',
  'login_pin_hash',
  'role',
  'category_ids',
  'is_active',
  'tokens_valid_after',
  'station_assignments_configured',
] as const;

export type UserSecurityState = Pick<UserRow, 'id' | (typeof SECURITY_COLUMNS)[number]>;

/** Never back, or a clock that is behind would let old sessions in again. */
const MOVED_FORWARD = "MAX(COALESCE(tokens_valid_after, ''), ?)";

const UPDATE_ACCOUNT = `UPDATE users SET ${SECURITY_COLUMNS.map((name) => `${name} = @${name}`).join(', ')} WHERE id = @id`;
const INSERT_ACCOUNT = `INSERT INTO users (id, ${SECURITY_COLUMNS.join(', ')}, created_at, updated_at)
                        VALUES (@id, @${SECURITY_COLUMNS.join(', @')}, @now, @now)`;

/** Reads every column, so that a table which has lost one still gives its accounts. */
export function captureUserSecurityState(db: Database): UserSecurityState[] {
  return rowsIfReadable<UserSecurityState>(db, 'users', 'SELECT * FROM users').map((user) => ({
    ...user,
    login_pin_hash: user.login_pin_hash ?? null,
    station_assignments_configured: user.station_assignments_configured ?? 0,
  }));
}

export function captureUserStationSecurityState(db: Database): UserStationState[] {
  return rowsIfReadable(
    db,
    'station_users',
    `SELECT assignment.user_id, assignment.station_id, station.is_active, station.category_ids
     FROM station_users assignment JOIN kitchen_stations station ON station.id = assignment.station_id`,
  );
}

/**
 * Keeps the live accounts as they are, and deactivates every other account. With no live account (after a wipe or
 * through damage) that would lock everyone out, so the restored accounts then stay as they are and only their tokens
 * are revoked.
 */
export function mergeUserSecurityState(db: Database, accounts: readonly UserSecurityState[]): void {
  if (accounts.length === 0) {
    sql(`UPDATE users SET tokens_valid_after = ${MOVED_FORWARD}`, db).run(now());
    return;
  }
  const replacedEpoch = sqlValue<string | null>('SELECT tokens_valid_after FROM users WHERE id = ?', db);
  for (const account of accounts) {
    // An email address is unique, and may have belonged to another account when the copy was made.
    sql('UPDATE users SET email = NULL WHERE email = ? AND id IS NOT ?', db).run(account.email, account.id);
    const epoch = replacedEpoch.get(account.id);
    if (epoch === undefined) sql(INSERT_ACCOUNT, db).run({ ...account, now: now() });
    else sql(UPDATE_ACCOUNT, db).run({ ...account, tokens_valid_after: laterEpoch(account.tokens_valid_after, epoch) });
  }
  sql(
    `UPDATE users SET is_active = 0, tokens_valid_after = ${MOVED_FORWARD}
     WHERE NOT EXISTS (SELECT 1 FROM json_each(?) WHERE value = users.id)`,
    db,
  ).run(now(), JSON.stringify(accounts.map(({ id }) => id)));
}

/** Call it after `mergeUserSecurityState`. Throws when a live station's restrictions cannot be kept. */
export function mergeUserStationSecurityState(
  db: Database,
  assignments: readonly UserStationState[],
  userIds: readonly string[],
  stations: readonly KitchenStationSecurityState[],
): void {
  const stored = sql<KitchenStationSecurityState>(
    'SELECT id, is_active, category_ids FROM kitchen_stations WHERE id = ?',
    db,
  );
  const missing = stations.filter(({ id }) => !stored.get(id)).map(({ id }) => id);
  if (missing.length > 0) throw new Error(`Restore cannot preserve current kitchen station(s): ${missing.join(', ')}`);
  for (const station of stations) {
    sql(
      'UPDATE kitchen_stations SET is_active = @is_active, category_ids = @category_ids, updated_at = @now WHERE id = @id',
      db,
    ).run({ ...station, now: now() });
  }

  // With no live account, the accounts of the replaced data have stayed, and keep their stations.
  if (userIds.length === 0) return;

  const kept = assignments.filter(({ user_id }) => userIds.includes(user_id));
  const altered = kept.filter(({ station_id, is_active, category_ids }) => {
    const station = stored.get(station_id);
    return station?.is_active !== is_active || station.category_ids !== category_ids;
  });
  if (altered.length > 0) {
    const pairs = altered.map(({ user_id, station_id }) => `${user_id}:${station_id}`);
    throw new Error(`Restore cannot preserve current station security state(s): ${pairs.join(', ')}`);
  }

  sql('DELETE FROM station_users WHERE user_id IN (SELECT id FROM users)', db).run();
  const assign = sql('INSERT INTO station_users (user_id, station_id, created_at) VALUES (?, ?, ?)', db);
  for (const { user_id, station_id } of kept) assign.run(user_id, station_id, now());
}

/** Gives the union of the replaced and the live revocations. */
export function mergeRevocations(db: Database, revocations: readonly RevokedTokenRow[]): void {
  for (const revocation of revocations) {
    sql(
      `INSERT INTO revoked_tokens (token_hash, expires_at, revoked_at) VALUES (@token_hash, @expires_at, @revoked_at)
       ON CONFLICT (token_hash) DO UPDATE
       SET expires_at = MAX(expires_at, excluded.expires_at), revoked_at = MIN(revoked_at, excluded.revoked_at)`,
      db,
    ).run(revocation);
  }
}

function laterEpoch(live: string | null, replaced: string | null): string | null {
  const timeOf = (epoch: string | null) => {
    const time = parseDbTimestamp(epoch).getTime();
    return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time;
  };
  return timeOf(live) >= timeOf(replaced) ? live : replaced;
}
