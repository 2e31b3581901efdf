/*
 * Builds the snapshot of the cloud link that callers are shown. Most values come from the stored
 * settings, the relay mode from the shared link state in memory, and the two outbox counts from a
 * table. Apart from ensuring the identity, building it only reads. A stored error is turned into
 * one of three fixed sentences on the way out.
 */
import { ensureCloudIdentity } from '../../db/settings/installation-identity.ts';
import { getSettingValue, isSettingTrue, settingOr } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { DEFAULT_CLOUD_SERVER_URL } from '../../platform/maker-services.ts';
import { isDeletionUnresolved, isDisabledByUser, isFlagOn, SERVICE_REQUEST_FAILED } from './settings.ts';
import { link } from './state.ts';

export type CloudStatus = ReturnType<typeof getCloudStatus>;

/**
 * An empty stored text becomes null as well, so absent values have one form.
 */
const storedOrNull = (key: string) => getSettingValue(key) || null;

export function getCloudStatus() {
  const blocked = isDeletionUnresolved();
  // Skipped while a deletion runs or is unresolved, so that asking for the status cannot create an
  // identity in the middle of it.
  if (!blocked && !link.cloudDeletionInProgress) ensureCloudIdentity();
  return {
    cloud_server_url: settingOr('cloud_server_url', DEFAULT_CLOUD_SERVER_URL),
    cloud_pos_hash: storedOrNull('cloud_pos_hash'),
    cloud_pos_id: storedOrNull('cloud_pos_id'),
    cloud_sync_enabled: isFlagOn('cloud_sync_enabled'),
    cloud_orders_enabled: isFlagOn('cloud_orders_enabled'),
    cloud_reports_enabled: isFlagOn('cloud_reports_enabled'),
    cloud_command_polling_enabled: isFlagOn('cloud_command_polling_enabled'),
    cloud_registration_status: settingOr('cloud_registration_status', 'unregistered'),
    cloud_services_disabled_by_user: isDisabledByUser(),
    cloud_connected: isSettingTrue('cloud_connected'),
    cloud_last_sync: storedOrNull('cloud_last_sync'),
    cloud_last_heartbeat: storedOrNull('cloud_last_heartbeat'),
    cloud_last_error: describeLastError(),
    cloud_deletion_status: settingOr('cloud_deletion_status', ''),
    cloud_deletion_outcome: settingOr('cloud_deletion_outcome', ''),
    cloud_deletion_blocked: blocked,
    cloud_relay_mode: link.relayMode,
    outbox_pending: countOutbox('pending'),
    outbox_failed: countOutbox('failed'),
    loaded: true,
  };
}

/** The stored text is never shown: an older version may have left a raw error there. */
function describeLastError(): string | null {
  if (!getSettingValue('cloud_last_error')) return null;
  // The order decides: when a failed registration and a failed deletion are both stored, the
  // registration is named.
  if (getSettingValue('cloud_registration_status') === 'registration_failed') return 'Cloud registration failed';
  if (getSettingValue('cloud_deletion_status') === 'failed') return 'Cloud deletion request failed';
  return SERVICE_REQUEST_FAILED;
}

function countOutbox(status: 'pending' | 'failed'): number {
  try {
    return sqlValue<number>('SELECT COUNT(*) FROM cloud_sync_outbox WHERE status = ?').get(status) ?? 0;
  } catch {
    // A failed query counts as zero, so an unreadable outbox does not cost the caller the rest of
    // the status.
    return 0;
  }
}
