import bcrypt from 'bcrypt';
import type { UserRow } from '../../db/rows/staff.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { isList, parseJson, toText } from '../../rules/fields.ts';

const BCRYPT_COST = 10;

/** Blocks on purpose: its callers run from their first check to their commit without yielding. */
export function hashCredential(secret: string): string {
  return bcrypt.hashSync(secret, BCRYPT_COST);
}

/** The whole row, hashes included: never answer with it. */
export function findAccount(id: string): UserRow | undefined {
  return sql<UserRow>('SELECT * FROM users WHERE id = ?').get(id);
}

export function findActiveAccountByEmail(normalizedEmail: string): UserRow | undefined {
  return sql<UserRow>('SELECT * FROM users WHERE email = ? AND is_active = 1').get(normalizedEmail);
}

/** The active owner with the oldest account. */
export function findFirstActiveOwner(): UserRow | undefined {
  return sql<UserRow>("SELECT * FROM users WHERE role = 'owner' AND is_active = 1 ORDER BY created_at, id").get();
}

export function listLoginPinHolders(): UserRow[] {
  return sql<UserRow>('SELECT * FROM users WHERE login_pin_hash IS NOT NULL AND is_active = 1').all();
}

/** Active or not. */
export function getUserCount(): number {
  return one(sqlValue<number>('SELECT COUNT(*) FROM users').get());
}

/** The menu categories to which an account is limited, from the stored JSON text. */
export function parseCategoryIds(stored: unknown): string[] {
  const ids = parseJson(stored);
  return isList(ids) ? ids.map(toText) : [];
}

/** An account as the sign-in answers show it. */
export function userRecord({ id, name, email, role }: UserRow) {
  return { id, name, email, role };
}
