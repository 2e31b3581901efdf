/*
 * Holds the schema and the data changes for staff accounts: roles, PINs, station assignments,
 * permission overrides and tokens. The exported SQL strings create tables only if they are absent,
 * while the functions alter or rebuild `users` in place. The role check is built once from
 * `ROLE_KEYS` and shared by the override table and the rebuilt `users` table, so both accept the
 * same roles. Marking station assignments reads `station_users`, so that table must exist first.
 */
import bcrypt from 'bcrypt';
import type { Database } from 'better-sqlite3';
import { ROLE_KEYS } from '../../../rules/access/roles.ts';
import { now } from '../../timestamps.ts';
import { addColumns, allColumns, hasColumn, rebuildTable } from '../schema-edits.ts';
import { stepLog } from '../step-log.ts';

/**
 * Role keys 'a' and 'b' would give CHECK (role IN ('a', 'b')). The keys go into the SQL unescaped,
 * so a key must not hold a single quote. SQLite stores the text with the table, so a later change
 * to `ROLE_KEYS` does not reach tables that already exist.
 */
export const USER_ROLE_SQL_CHECK = `CHECK (role IN (${ROLE_KEYS.map((role) => `'${role}'`).join(', ')}))`;

export const STATION_USERS = `
  CREATE TABLE IF NOT EXISTS station_users (
    user_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    station_id TEXT NOT NULL REFERENCES kitchen_stations(id) ON DELETE CASCADE,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (user_id, station_id)
  );
`;

export const REVOKED_TOKENS = `
  CREATE TABLE IF NOT EXISTS revoked_tokens (
    token_hash TEXT PRIMARY KEY,
    expires_at INTEGER NOT NULL,
    revoked_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_revoked_tokens_expires_at ON revoked_tokens (expires_at);
`;

/**
 * The primary keys allow one effect for each role or user and permission, so 'allow' and 'deny'
 * cannot both be stored for the same pair. The audit log also accepts NULL as the previous or next
 * effect, which lets it record an override that appears or goes away. Its `target_id` has no
 * foreign key because it can name a role as well as a user.
 */
export const PERMISSION_OVERRIDES = `
  CREATE TABLE IF NOT EXISTS role_permission_overrides (
    role TEXT NOT NULL ${USER_ROLE_SQL_CHECK},
    permission_id TEXT NOT NULL,
    effect TEXT NOT NULL CHECK (effect IN ('allow', 'deny')),
    updated_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (role, permission_id)
  );
  CREATE INDEX IF NOT EXISTS idx_role_permission_overrides_role ON role_permission_overrides (role);
  CREATE TABLE IF NOT EXISTS user_permission_overrides (
    user_id TEXT NOT NULL REFERENCES users(id),
    permission_id TEXT NOT NULL,
    effect TEXT NOT NULL CHECK (effect IN ('allow', 'deny')),
    updated_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (user_id, permission_id)
  );
  CREATE INDEX IF NOT EXISTS idx_user_permission_overrides_user ON user_permission_overrides (user_id);
  CREATE TABLE IF NOT EXISTS authorization_audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    batch_id TEXT NOT NULL,
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    target_type TEXT NOT NULL CHECK (target_type IN ('role', 'user')),
    target_id TEXT NOT NULL,
    permission_id TEXT NOT NULL,
    previous_effect TEXT CHECK (previous_effect IS NULL OR previous_effect IN ('allow', 'deny')),
    next_effect TEXT CHECK (next_effect IS NULL OR next_effect IN ('allow', 'deny')),
    details_json TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_authorization_audit_created ON authorization_audit_log (created_at, id);
  CREATE INDEX IF NOT EXISTS idx_authorization_audit_target ON authorization_audit_log (target_type, target_id, id);
`;

export const CUSTOMER_DISPLAY_TOKENS = `
  CREATE TABLE IF NOT EXISTS customer_display_tokens (
    id TEXT PRIMARY KEY,
    token_hash TEXT NOT NULL UNIQUE,
    label TEXT NOT NULL,
    created_by TEXT,
    created_at TEXT NOT NULL,
    last_seen_at TEXT,
    revoked_at TEXT
  );
`;

export function hashPlaintextPins(db: Database): void {
  // Added before the check on `pin`, so a table without that column still gets `pin_hash`.
  addColumns(db, 'users', { pin_hash: 'TEXT' });
  if (!hasColumn(db, 'users', 'pin')) return;
  const users = db
    .prepare<[], { row: number; pin: string | number }>('SELECT rowid AS row, pin FROM users WHERE pin IS NOT NULL')
    .all();
  // One statement writes the hash and clears the PIN, so no row is left with both. A second run
  // skips these rows because their `pin` is NULL.
  const store = db.prepare('UPDATE users SET pin_hash = ?, pin = NULL WHERE rowid = ?');
  for (const user of users) {
    const pin = String(user.pin);
    // A value that starts with '$2' has the prefix of a bcrypt hash and is not hashed again.
    // `String` above is needed because the PIN may come back as a number, which has no
    // `startsWith`.
    if (pin !== '' && !pin.startsWith('$2')) store.run(bcrypt.hashSync(pin, 10), user.row);
  }
}

/** Early releases gave their demo staff this password. It is only compared, to shut those accounts off. */
const RETIRED_DEMO_PASSWORD = 'kiwi60718';

export function deactivateDemoAccounts(db: Database): void {
  const accounts = db
    .prepare<[], { id: string; password: string }>(
      "SELECT id, password FROM users WHERE id IN ('user-demo-manager', 'user-demo-cashier', 'user-demo-chef')",
    )
    .all();
  const deactivate = db.prepare(
    'UPDATE users SET is_active = 0, tokens_valid_after = @at, updated_at = @at WHERE id = @id',
  );
  // One timestamp serves the whole batch, so `tokens_valid_after` and `updated_at` are equal on
  // each account shut off in this run.
  const at = now();
  for (const { id, password } of accounts) {
    if (stillHasDemoPassword(id, password)) deactivate.run({ at, id });
  }
}

/**
 * bcrypt throws when the stored value is not a string. The error is logged and answered with
 * false, so that one account stays as it was and the loop goes on to the next.
 */
function stillHasDemoPassword(id: string, hash: string): boolean {
  try {
    return bcrypt.compareSync(RETIRED_DEMO_PASSWORD, hash);
  } catch {
    stepLog.warn(`[DB] Could not inspect demo credential for ${id}`);
    return false;
  }
}

/**
 * Users with at least one row in `station_users` get 1. The others keep the default 0, which tells
 * "never configured" apart from a later choice of no stations.
 */
export function markConfiguredStationAssignments(db: Database): void {
  addColumns(db, 'users', { station_assignments_configured: 'INTEGER NOT NULL DEFAULT 0' });
  db.exec('UPDATE users SET station_assignments_configured = 1 WHERE id IN (SELECT user_id FROM station_users)');
}

/**
 * Column list of `users` for the rebuild in `renameWaiterToServer`. A column missing here is lost
 * in that rebuild, so the guard there has to cover columns that later steps add.
 */
const USERS_AT_70 = `
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    email TEXT UNIQUE,
    password TEXT NOT NULL,
    role TEXT NOT NULL DEFAULT 'cashier' ${USER_ROLE_SQL_CHECK},
    pin TEXT,
    pin_hash TEXT,
    category_ids TEXT,
    is_active INTEGER DEFAULT 1,
    terms_accepted_at TEXT,
    tokens_valid_after TEXT DEFAULT NULL,
    station_assignments_configured INTEGER NOT NULL DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP`;

export function renameWaiterToServer(db: Database): void {
  // A table that has the login PIN is newer than this step, and the rebuild would drop that column.
  if (hasColumn(db, 'users', 'login_pin_hash')) return;
  // SQLite cannot change a CHECK constraint in place, so a new set of roles needs a new table.
  rebuildTable(db, 'users', USERS_AT_70, (rebuilt) => {
    // Both column lists come from the rebuilt table, which keeps names and values aligned. `role`
    // is taken out because it is written separately: 'waiter' turns into 'server', 'cashier'
    // stays. A role that the new check does not accept makes the insert throw.
    const columns = allColumns(db, rebuilt)
      .filter((column) => column !== 'role')
      .join(', ');
    db.exec(`
      INSERT INTO ${rebuilt} (role, ${columns})
      SELECT CASE role WHEN 'waiter' THEN 'server' ELSE role END, ${columns} FROM users`);
  });
}
