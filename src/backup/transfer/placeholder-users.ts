import type { Database } from 'better-sqlite3';
import { sql } from '../../db/sql.ts';
import { isRole } from '../../rules/access/roles.ts';
import { type Fields, fieldsOf, toText, trimmedText } from '../../rules/fields.ts';

/** Stored in place of the password hash. It is not a valid hash, so no password matches it. */
const NO_PASSWORD = '!imported-without-password:';

/**
 * Sales name their staff, so each exported account that this installation lacks comes back as one that cannot sign in.
 * Gives the number of those made.
 */
export function restoreRedactedUserPlaceholders(
  db: Database,
  users: readonly unknown[],
  knownIds: Set<string>,
): number {
  const insert = sql(
    `INSERT OR IGNORE INTO users (id, name, password, role, category_ids, is_active, created_at, updated_at)
     VALUES (@id, @name, @password, @role, @category_ids, 0, @created_at, @updated_at)`,
    db,
  );
  let created = 0;
  for (const user of users.map(fieldsOf)) {
    const id = toText(user.id ?? '');
    if (!id || knownIds.has(id) || filledText(user.password)) continue;
    if (insert.run(placeholderFor(id, user)).changes === 0) continue;
    knownIds.add(id);
    created += 1;
  }
  return created;
}

function placeholderFor(id: string, user: Fields): Fields {
  const rowTime = filledText(user.updated_at) ?? new Date().toISOString();
  return {
    id,
    name: trimmedText(user.name) ? user.name : `Imported staff ${id}`,
    password: NO_PASSWORD + id,
    role: isRole(user.role) ? user.role : 'cashier',
    category_ids: typeof user.category_ids === 'string' ? user.category_ids : null,
    created_at: filledText(user.created_at) ?? rowTime,
    updated_at: rowTime,
  };
}

function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}
