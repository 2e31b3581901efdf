import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import type { CLOUD_FLAGS } from '../../db/settings/cloud-defaults.ts';
import { ensureCloudIdentity } from '../../db/settings/installation-identity.ts';
import { getSettingValue, isSettingTrue, settingOr } from '../../db/settings/settings-store.ts';
import { log } from '../../platform/log.ts';
import { normalizeCloudServerUrl } from '../../platform/maker-services.ts';
import { errorMessage } from '../../rules/errors.ts';
import { isCloudDeletionBlocking } from '../../shop/settings/cloud-deletion.ts';
import { readSecretSetting, sealSecret } from '../../shop/settings/secret-settings.ts';
import { saveSettings } from '../../shop/settings/values.ts';
import { admitted, runBackground } from './background.ts';
import { type CloudConfig, isHalted, link } from './state.ts';

/** Settings by key. An undefined entry leaves its setting as it is. */
export type SettingChanges = Readonly<Record<string, string | boolean | undefined>>;

export const SERVICE_REQUEST_FAILED = 'Cloud service request failed';

const SECRET_KEYS = ['cloud_api_key', 'cloud_deletion_status_token'];

export const isFlagOn = (flag: (typeof CLOUD_FLAGS)[number]) => getSettingValue(flag) === '1';
export const isDisabledByUser = () => isSettingTrue('cloud_services_disabled_by_user');
export const isDeletionUnresolved = () => isCloudDeletionBlocking(getSettingValue('cloud_deletion_status'));
export const storedServerUrl = () => normalizeCloudServerUrl(getSettingValue('cloud_server_url'));

/** Null when the database cannot be read or the stored server address is not allowed. */
export function loadSettings(ensureIdentity = true): CloudConfig | null {
  try {
    if (ensureIdentity) ensureCloudIdentity();
    return {
      server_url: storedServerUrl(),
      api_key: readSecretSetting('cloud_api_key'),
      store_id: settingOr('cloud_store_id', ''),
      pos_id: settingOr('cloud_pos_id', ''),
      pos_hash: settingOr('cloud_pos_hash', ''),
      sync_enabled: isFlagOn('cloud_sync_enabled'),
      orders_enabled: isFlagOn('cloud_orders_enabled'),
      reports_enabled: isFlagOn('cloud_reports_enabled'),
      command_polling_enabled: isFlagOn('cloud_command_polling_enabled'),
      cloud_registration_status: settingOr('cloud_registration_status', 'unregistered'),
      cloud_deletion_status: settingOr('cloud_deletion_status', ''),
      cloud_deletion_outcome: settingOr('cloud_deletion_outcome', ''),
    };
  } catch (error) {
    log.warn('[CloudSync] settings unavailable', errorMessage(error));
    return null;
  }
}

/** The configuration in force, provided that it lets the till push to the service. */
export function syncingConfig(): CloudConfig | null {
  const config = link.settings ?? loadSettings();
  return config?.sync_enabled && config.api_key ? config : null;
}

/** Writes at once, all or nothing, with the secrets encrypted. The caller holds an admission to the database. */
export function writeCloudSettings(changes: SettingChanges): void {
  const stored = Object.entries(changes).map(([key, value]) => [
    key,
    typeof value === 'string' && SECRET_KEYS.includes(key) ? sealSecret(value) : value,
  ]);
  saveSettings(Object.fromEntries(stored));
}

/** Stores the link's state. The write is dropped during a deletion or the shutdown, and delayed during maintenance. */
export function noteSettings(changes: SettingChanges): void {
  if (isHalted()) return;
  if (isDatabaseMaintenanceActive()) {
    // A reset gives the till a new identity, and state from the old identity must not reach the new database.
    const identity = link.settings?.pos_hash;
    runBackground(
      admitted(() => link.settings?.pos_hash === identity && noteSettings(changes)),
      'settings update',
    );
  } else {
    writeCloudSettings(changes);
  }
}

export function markConnected(changes: SettingChanges = {}): void {
  noteSettings({ cloud_connected: true, cloud_last_error: '', ...changes });
}

export function markHeartbeat(changes: SettingChanges = {}): void {
  markConnected({ cloud_last_heartbeat: new Date().toISOString(), ...changes });
}

/** Only the log gets the error's own message, which may quote a request. */
export function markError(failure: unknown): void {
  if (isHalted() || isDisabledByUser()) return;
  noteSettings({ cloud_connected: false, cloud_last_error: SERVICE_REQUEST_FAILED });
  log.warn('[CloudSync]', errorMessage(failure));
}

export function isCloudAccountAvailable(): boolean {
  return (
    getSettingValue('cloud_registration_status') === 'registered' &&
    readSecretSetting('cloud_api_key') !== '' &&
    !isDisabledByUser() &&
    !isDeletionUnresolved()
  );
}
