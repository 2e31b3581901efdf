import type { UserRow } from '../../db/rows/staff.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import { PASSWORD_POLICY_MESSAGE, validatePassword } from '../../rules/credentials.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hashCredential } from './accounts.ts';
import { invalidateUserAuthCache } from './user-status.ts';

const PASSWORD_CHANGE_MAX_ATTEMPTS = 5;
const PASSWORD_CHANGE_LOCKOUT_MINUTES = 5;
const MINUTE_MS = 60_000;

/** Wrong current passwords by user. They do not expire: only the right one, or a lock that has run out, clears them. */
const wrongPasswords = new Map<string, { count: number; lockedUntil?: number }>();

/** Replaces the user's own password. That ends all their sessions, the one that asked included. */
export function changeOwnPassword(account: UserRow, { current_password: current, password }: Fields): void {
  refuseWhileLocked(account.id);
  if (typeof current !== 'string' || !current) throw new Refusal(400, 'Current password is required');
  if (typeof password !== 'string' || !password) throw new Refusal(400, 'Password is required');
  if (!verifyPin(account.password, current)) throw countWrongPassword(account.id);
  wrongPasswords.delete(account.id);

  updateRow<UserRow>('users', account.id, passwordColumns(readNewPassword(password)));
  invalidateUserAuthCache(account.id);
}

export function readNewPassword(value: unknown): string {
  return validatePassword(value) ? value : refuse(400, PASSWORD_POLICY_MESSAGE);
}

/** What a new password changes in its account's row: with it, every token issued before is refused. */
export function passwordColumns(password: string): Partial<UserRow> {
  const hash = hashCredential(password);
  const changedAt = now();
  return { password: hash, tokens_valid_after: changedAt, updated_at: changedAt };
}

/** Lifts every lock, as a restart does. */
export function forgetPasswordChangeAttempts(): void {
  wrongPasswords.clear();
}

function refuseWhileLocked(userId: string): void {
  const lockedUntil = wrongPasswords.get(userId)?.lockedUntil;
  if (lockedUntil === undefined) return;
  const minutes = Math.ceil((lockedUntil - Date.now()) / MINUTE_MS);
  if (minutes > 0) throw new Refusal(429, `Too many password change attempts. Try again in ${minutes} minutes.`);
  wrongPasswords.delete(userId);
}

/** The refusal is a 400, because a 401 would end the session. */
function countWrongPassword(userId: string): Refusal {
  const count = (wrongPasswords.get(userId)?.count ?? 0) + 1;
  const locked = count >= PASSWORD_CHANGE_MAX_ATTEMPTS;
  const lockedUntil = locked ? Date.now() + PASSWORD_CHANGE_LOCKOUT_MINUTES * MINUTE_MS : undefined;
  wrongPasswords.set(userId, { count, lockedUntil });
  return new Refusal(400, 'Current password is incorrect', {
    attempts_remaining: PASSWORD_CHANGE_MAX_ATTEMPTS - count,
    lockout_minutes: locked ? PASSWORD_CHANGE_LOCKOUT_MINUTES : undefined,
  });
}
