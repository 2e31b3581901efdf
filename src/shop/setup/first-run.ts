/*
 * Reports whether the installation still has to be set up, and carries the setup out. Both parts
 * rest on the user count: at zero setup may run, and above zero setUpStore refuses with 403. Setup
 * reads the request, hashes the credentials and stores the master PIN, then writes the owner, the
 * settings and the starting data in one transaction. The session is granted after that
 * transaction, for the user it inserted.
 */
import { randomUUID } from 'node:crypto';
import { getCurrentSchemaVersion, withTxn } from '../../db/connection.ts';
import type { UserRow } from '../../db/rows/staff.ts';
import { getSettingValue, upsertSettings } from '../../db/settings/settings-store.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { INITIAL_ADMIN_ROLE } from '../../rules/access/roles.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { getUserCount, hashCredential } from '../identity/accounts.ts';
import { isEmailRecoveryUsable } from '../identity/email-recovery.ts';
import { buildLocalTenant } from '../identity/local-tenant.ts';
import { isMasterPinAvailable, setMasterPin } from '../identity/master-pin.ts';
import { grantSession } from '../identity/sessions.ts';
import { clearPendingCurrencyReset, getPendingCurrencyReset } from './currency-reset-marker.ts';
import { readSetupRequest } from './first-run-request.ts';
import { firstRunSettings } from './first-run-settings.ts';
import { seedSetupProfile } from './seeds/profile.ts';

export function getSetupStatus() {
  // Counted once, so that needsSetup, userCount and currencyReset agree within one answer.
  const userCount = getUserCount();
  return {
    needsSetup: userCount === 0,
    userCount,
    initialRole: INITIAL_ADMIN_ROLE,
    schemaVersion: getCurrentSchemaVersion(),
    masterPinAvailable: isMasterPinAvailable(),
    cloudRecoveryAvailable: isEmailRecoveryUsable(),
    currencyReset: userCount === 0 ? getPendingCurrencyReset() : null,
    language: getSettingValue('language'),
  };
}

/** Turns an installation without accounts into a store, and signs its owner in. It never yields, so it succeeds once. */
export function setUpStore(body: Fields) {
  assertNoAccounts();
  // Read before the transaction, which clears the marker, and used there for two choices: the
  // settings and the seeding.
  const afterCurrencyReset = getPendingCurrencyReset() !== null;
  const request = readSetupRequest(body);
  const { owner, profile, serviceModel, businessType } = request;

  const user = { id: randomUUID(), name: owner.name, email: owner.email, role: INITIAL_ADMIN_ROLE } as const;
  const hashes = { password: hashCredential(owner.password), pin_hash: hashCredential(request.approvalPin) };
  // Before the owner exists: if the PIN cannot be stored, setup must remain possible.
  if (request.masterPin) setMasterPin(request.masterPin);

  withTxn(() => {
    // Checked again so that the insert below relies on a count taken in the same transaction.
    assertNoAccounts();
    const at = now();
    insertRow<UserRow>('users', {
      ...user,
      ...hashes,
      is_active: 1,
      terms_accepted_at: at,
      created_at: at,
      updated_at: at,
    });
    // After a currency reset the settings are built as for the empty profile, whatever was chosen;
    // the event below still names the chosen one.
    upsertSettings(firstRunSettings(afterCurrencyReset ? { ...request, profile: 'empty' } : request, body));
    // One or the other: a store set up after a currency reset gets no starting data, even if the
    // request asked for the demo profile.
    if (afterCurrencyReset) clearPendingCurrencyReset();
    else seedSetupProfile(profile, serviceModel, body.language, request.country.code);
    emit('setupCompleted', { profile, serviceModel, businessType });
  });

  const tenant = buildLocalTenant(user.id, user.role);
  return { ...grantSession(user), user, tenant, tenants: [tenant] };
}

function assertNoAccounts(): void {
  if (getUserCount() > 0) throw new Refusal(403, 'Setup already complete. This endpoint is disabled.');
}
