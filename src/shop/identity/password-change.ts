import type { UserRow } from '../../db/rows/staff.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import { PASSWORD_POLICY_MESSAGE, validatePassword } from '../../rules/access/credentials.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hashCredential } from './accounts.ts';
import { Lockouts } from './attempt-counters.ts';
import { credentialsChangeTime, invalidateUserAuthCache } from './user-status.ts';

const PASSWORD_CHANGE_MAX_ATTEMPTS = 5;
const PASSWORD_CHANGE_LOCKOUT_MINUTES = 5;

/** Wrong current passwords, by user. */
const wrongPasswords = new Lockouts(PASSWORD_CHANGE_MAX_ATTEMPTS, PASSWORD_CHANGE_LOCKOUT_MINUTES);

/** Replaces the user's own password. That ends all their sessions, the one that asked included. */
export function changeOwnPassword(account: UserRow, { current_password: current, password }: Fields): void {
  refuseWhileLocked(account.id);
  if (typeof current !== 'string' || !current) throw new Refusal(400, 'Current password is required');
  if (typeof password !== 'string' || !password) throw new Refusal(400, 'Password is required');
  if (!verifyPin(account.password, current)) throw countWrongPassword(account.id);
  wrongPasswords.forget(account.id);

  const hash = hashCredential(readNewPassword(password));
  updateRow<UserRow>('users', account.id, passwordColumns(account, hash));
  invalidateUserAuthCache(account.id);
}

export function readNewPassword(value: unknown): string {
  return validatePassword(value) ? value : refuse(400, PASSWORD_POLICY_MESSAGE);
}

/** What a new password changes in its account's row: with it, every token issued before is refused. */
export function passwordColumns(account: UserRow, hash: string): Partial<UserRow> {
  return { password: hash, tokens_valid_after: credentialsChangeTime(account), updated_at: now() };
}

/** Lifts every lock, as a restart does. Exported for tests. */
export function forgetPasswordChangeAttempts(): void {
  wrongPasswords.forgetAll();
}

function refuseWhileLocked(userId: string): void {
  const minutes = wrongPasswords.minutesLeft(userId);
  if (minutes > 0) throw new Refusal(429, `Too many password change attempts. Try again in ${minutes} minutes.`);
}

/** The refusal is a 400, because a 401 would end the session. */
function countWrongPassword(userId: string): Refusal {
  const remaining = wrongPasswords.count(userId);
  return new Refusal(400, 'Current password is incorrect', {
    attempts_remaining: remaining,
    lockout_minutes: remaining === 0 ? PASSWORD_CHANGE_LOCKOUT_MINUTES : undefined,
  });
}
