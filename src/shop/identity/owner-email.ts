import { getSettingValue, upsertSetting } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { normalizeEmail } from '../../rules/access/credentials.ts';
import { emit } from '../events.ts';

/** The address under which the store is known to the maker's services; empty when there is none. */
export function getRegisteredOwnerEmail(): string {
  return normalizeEmail(getSettingValue('email'));
}

/** The id of the active owner whose address is the registered one. */
export function findRegisteredOwnerId(): string | undefined {
  const email = getRegisteredOwnerEmail();
  if (!email) return undefined;
  return sqlValue<string>("SELECT id FROM users WHERE role = 'owner' AND is_active = 1 AND LOWER(email) = ?").get(
    email,
  );
}

/**
 * Makes sure that the registered address belongs to an active owner. It changes when that owner's address changes, and
 * becomes the oldest remaining owner's when that owner is demoted or deactivated. Call it after the account is saved.
 */
export function syncRegisteredOwnerEmail(previous = '', next = ''): void {
  const current = getRegisteredOwnerEmail();
  const follows = next !== '' && (current === '' || current === previous);
  if (follows || !findRegisteredOwnerId()) registerOwnerEmail(next || oldestOwnerEmail());
}

export function registerOwnerEmail(email: string): void {
  if (!email || email === getRegisteredOwnerEmail()) return;
  upsertSetting('email', email);
  emit('ownerEmailChanged', {});
}

function oldestOwnerEmail(): string {
  const oldest = sqlValue<string>(
    "SELECT email FROM users WHERE role = 'owner' AND is_active = 1 AND TRIM(email) != '' ORDER BY created_at, id LIMIT 1",
  );
  return normalizeEmail(oldest.get());
}
