import { withTxn } from '../../db/connection.ts';
import type { UserRow } from '../../db/rows/staff.ts';
import { upsertSettings } from '../../db/settings/settings-store.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { isValidEmail, normalizeEmail } from '../../rules/access/credentials.ts';
import { INITIAL_ADMIN_ROLE } from '../../rules/access/roles.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { rejection } from '../diagnostics/rejection.ts';
import { findAccount, findActiveAccountByEmail, getUserCount, hashCredential } from './accounts.ts';
import { hasActiveAdministrator } from './administration.ts';
import { assertMasterPin } from './master-pin.ts';
import { passwordColumns, readNewPassword } from './password-change.ts';
import { invalidateUserAuthCache } from './user-status.ts';

/** How the person at the till proved their right to the store. */
export interface RecoveryChannel {
  readonly name: string;
  /** Whether it makes the account an owner when nobody can administer the store any more. */
  readonly mayPromote: boolean;
  /** The answer when the account changed while it was being recovered. */
  readonly conflict: string;
}

const TRY_AGAIN = 'Owner access changed during recovery. Try again.';
const MASTER_PIN: RecoveryChannel = { name: 'Master PIN', mayPromote: true, conflict: TRY_AGAIN };
const SETUP_KEY: RecoveryChannel = { name: 'Pellic recovery code', mayPromote: true, conflict: TRY_AGAIN };

export const PASSWORD_RESET = 'Password reset successfully. You can now log in with your new password.';
const ACCESS_RESTORED = 'Owner access restored. You can now log in with your new password.';

export function recoverByMasterPin(body: Fields, address: string) {
  requireSetupDone();
  const { email, password } = readRecovery(body);
  assertMasterPin(body.master_pin, address);
  const account = hasActiveAdministrator()
    ? requireActiveOwner(email)
    : (findActiveAccountByEmail(email) ?? refuse(404, 'No active account found with that email on this install'));
  const { restoredOwnerAccess } = applyOwnerRecovery(account.id, password, MASTER_PIN);
  return { message: restoredOwnerAccess ? ACCESS_RESTORED : PASSWORD_RESET };
}

/** For the local service of a hosted register, which has shown the setup key and checked the recovery code itself. */
export function recoverBySetupKey(body: Fields) {
  const { email, password } = readRecovery(body);
  applyOwnerRecovery(requireActiveOwner(email).id, password, SETUP_KEY);
  return { message: PASSWORD_RESET };
}

export function requireSetupDone(): void {
  if (getUserCount() === 0) {
    throw new Refusal(409, 'Setup has not been completed yet. Use first-run setup to create the owner account.');
  }
}

/** The write of every recovery. It decides on the rows as they are now, not as they were when the caller looked. */
export function applyOwnerRecovery(userId: string, password: string, channel: RecoveryChannel) {
  const hash = hashCredential(password);
  const promoted = withTxn(() => {
    const promote = channel.mayPromote && !hasActiveAdministrator();
    const account = findAccount(userId);
    if (account?.is_active !== 1 || (!promote && account.role !== INITIAL_ADMIN_ROLE)) {
      throw rejection('hb.backend.auth.recovery.owner_state_changed', 409, channel.conflict);
    }
    updateRow<UserRow>('users', userId, { ...passwordColumns(account, hash), role: INITIAL_ADMIN_ROLE });
    const at = now();
    upsertSettings({ last_password_recovery_at: at, last_password_recovery_user_id: userId });
    if (promote) upsertSettings({ last_owner_recovery_at: at, last_owner_recovery_user_id: userId });
    return promote;
  });
  invalidateUserAuthCache(userId);
  const what = promoted ? 'owner access' : 'owner password';
  log.warn(`[Auth] Password recovery: ${what} was reset locally via ${channel.name} for user ${userId}`);
  return { restoredOwnerAccess: promoted };
}

function readRecovery(body: Fields) {
  const email = normalizeEmail(body.email);
  if (!isValidEmail(email)) throw new Refusal(400, 'A valid email is required');
  return { email, password: readNewPassword(body.new_password) };
}

function requireActiveOwner(email: string): UserRow {
  const account = findActiveAccountByEmail(email);
  if (account?.role !== INITIAL_ADMIN_ROLE) {
    throw new Refusal(404, 'No active owner account found with that email on this install');
  }
  return account;
}
