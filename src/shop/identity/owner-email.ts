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
 * Keeps the registered address with an active owner: it follows one who changes theirs, and passes to the oldest
 * remaining owner when its own is demoted or deactivated. Call it once the account's row has been written.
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
