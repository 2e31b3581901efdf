import { hostname } from 'node:os';
import { ensureCloudIdentity } from '../../db/settings/installation-identity.ts';
import { getSettingValue, isSettingTrue, settingOr } from '../../db/settings/settings-store.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { endpoint } from '../../rules/cloud/addresses.ts';
import { errorMessage } from '../../rules/errors.ts';
import { textOrUndefined } from '../../rules/fields.ts';
import { normalizeSupportedCurrencyCode } from '../../rules/regional/currencies.ts';
import { findFirstActiveOwner } from '../../shop/identity/accounts.ts';
import { readCountryProvenance } from '../../shop/settings/country-provenance.ts';
import { readSecretSetting } from '../../shop/settings/secret-settings.ts';
import { getInstallSource, getRunMode } from '../telemetry/installation.ts';
import { requestEmailVerification } from './account.ts';
import { reloadCloudLink } from './activity.ts';
import { admitted } from './background.ts';
import { assertAccepted, readAnswer, throwIfRequestAborted, trackedFetch } from './network.ts';
import { isDeletionUnresolved, isDisabledByUser, markHeartbeat, noteSettings, storedServerUrl } from './settings.ts';
import { signedPost } from './signed-request.ts';
import { assertNoDeletionRunning, isHalted } from './state.ts';
import { type CloudStatus, getCloudStatus } from './status.ts';

/** Makes the till known to the admin service, or renews its profile there, and stores the API key that it is given. */
export async function register(signal?: AbortSignal): Promise<CloudStatus> {
  assertMayGoOn(signal);
  return admitted(async () => {
    assertMayGoOn(signal);
    if (isDeletionUnresolved()) throw new Error('Cloud deletion is pending; cancel it before registering again');
    const request = registrationRequest();
    const serverUrl = storedServerUrl();
    try {
      await submit(serverUrl, request, signal);
      reloadCloudLink();
      await requestWelcomeMail(signal);
    } catch (error) {
      markRegistrationFailed();
      throw error;
    }
    return getCloudStatus();
  }, signal);
}

export async function testConnection(signal?: AbortSignal): Promise<{ ok: true; status: CloudStatus }> {
  throwIfRequestAborted(signal);
  const response = await signedPost('/api/pos/connection-test', {}, { signal });
  throwIfRequestAborted(signal);
  assertNoDeletionRunning();
  assertAccepted(response, 'Cloud test failed');
  markHeartbeat();
  return { ok: true, status: await admitted(getCloudStatus, signal) };
}

function assertMayGoOn(signal?: AbortSignal): void {
  throwIfRequestAborted(signal);
  if (isHalted()) throw new Error('Cloud shutdown in progress');
}

/** The device secret itself never leaves the till. */
function registrationRequest() {
  const { posHash, deviceSecret } = ensureCloudIdentity();
  return {
    pos_hash: posHash,
    device_secret_hash: sha256Hex(deviceSecret),
    device_name: hostname(),
    platform: process.platform,
    arch: process.arch,
    app_version: host().version,
    run_mode: getRunMode(),
    install_source: getInstallSource(),
    store_type: 'cafe',
    business: storeProfile(),
    requested_at: new Date().toISOString(),
  };
}

function storeProfile() {
  const place = readCountryProvenance();
  return {
    name: settingOr('business_name', ''),
    contact_name: findFirstActiveOwner()?.name ?? '',
    email: settingOr('email', ''),
    phone: settingOr('business_phone', settingOr('phone', '')),
    instagram_handle: settingOr('instagram_handle', ''),
    country: place.country,
    currency: normalizeSupportedCurrencyCode(getSettingValue('currency')) ?? undefined,
    country_source: place.countrySource,
    os_country: place.osCountry,
    os_locale: place.osLocale,
    os_timezone: place.osTimezone,
    timezone: settingOr('timezone', ''),
    address: settingOr('business_address', ''),
  };
}

async function submit(serverUrl: string, request: { pos_hash: string }, signal?: AbortSignal): Promise<void> {
  const response = await trackedFetch(endpoint(serverUrl, '/api/pos/register'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Mirel-POS-Hash': request.pos_hash },
    body: JSON.stringify(request),
    signal,
  });
  const answer = await readAnswer(response);
  assertMayGoOn(signal);
  assertAccepted(response, 'Registration failed', answer.error);
  const apiKey = textOrUndefined(answer.api_key) ?? readSecretSetting('cloud_api_key');
  if (!apiKey) throw new Error('Registration response did not include api_key');
  markHeartbeat({
    cloud_server_url: serverUrl,
    cloud_api_key: apiKey,
    cloud_pos_id: textOrUndefined(answer.pos_id),
    cloud_store_id: textOrUndefined(answer.store_id),
    cloud_registration_status: 'registered',
    cloud_deletion_status: '',
    cloud_deletion_outcome: '',
  });
}

/** Asked for once. When it fails, the registration stays valid and the next one asks again. */
async function requestWelcomeMail(signal?: AbortSignal): Promise<void> {
  if (getSettingValue('cloud_verification_welcome_requested') === '1') return;
  const preferences = {
    product_updates: isSettingTrue('email_product_updates'),
    marketing: isSettingTrue('email_marketing'),
    source: 'signup',
  };
  try {
    await requestEmailVerification(preferences, { signal });
    noteSettings({ cloud_verification_welcome_requested: '1' });
  } catch (error) {
    throwIfRequestAborted(signal);
    log.warn('[CloudSync] welcome email request failed (registration remains valid)', errorMessage(error));
  }
}

function markRegistrationFailed(): void {
  if (isHalted() || isOfflineMode() || isDisabledByUser()) return;
  noteSettings({
    cloud_registration_status: 'registration_failed',
    cloud_connected: false,
    cloud_last_error: 'Cloud registration failed',
  });
}
