/*
 * Applies a partial change to the cloud settings and answers with the resulting status. The role,
 * address and flag checks come before the single write, so a request refused by them stores
 * nothing. The link and the registration profile are refreshed after the write, and the status is
 * built last.
 */
import { CLOUD_FLAGS } from '../../db/settings/cloud-defaults.ts';
import { normalizeCloudServerUrl } from '../../platform/maker-services.ts';
import type { Role } from '../../rules/access/roles.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { isMaskedSecret } from '../../shop/settings/read-settings.ts';
import { boolFlag } from '../../shop/settings/values.ts';
import { reloadCloudLink } from './activity.ts';
import { refreshRegistrationProfile } from './auto-registration.ts';
import { writeCloudSettings } from './settings.ts';
import { type CloudStatus, getCloudStatus } from './status.ts';

export const CLOUD_SERVICES_UNAVAILABLE = 'Cloud services are not available in Pellic';

/**
 * Undefined means not sent and leaves the setting alone, while null is treated as an empty text.
 */
const givenText = (value: unknown) => (value === undefined ? undefined : toText(value ?? ''));

/** Stores the server, the credentials and the flags that were sent. A flag can only be switched off. */
export function changeCloudSettings(body: Fields, role: Role): CloudStatus {
  const serverUrl = givenText(body.cloud_server_url);
  // A masked key counts as not sent, since storing the mask would overwrite the real key.
  const apiKey = isMaskedSecret(body.cloud_api_key) ? undefined : givenText(body.cloud_api_key);
  const storeId = givenText(body.cloud_store_id);
  // An empty text counts as sent, so clearing the key needs the owner role too.
  if (role !== 'owner' && (serverUrl ?? apiKey ?? storeId) !== undefined) {
    refuse(403, 'Only the store owner can modify cloud credentials or server URL');
  }
  const cloud_server_url = serverUrl === undefined ? undefined : normalizeCloudServerUrl(serverUrl);
  const flags = CLOUD_FLAGS.filter((flag) => body[flag] !== undefined);
  // One flag sent as on refuses the whole request, even when others are being switched off.
  if (flags.some((flag) => boolFlag(body[flag]) === 'true')) refuse(409, CLOUD_SERVICES_UNAVAILABLE);

  writeCloudSettings({
    cloud_server_url,
    cloud_api_key: apiKey,
    cloud_store_id: storeId,
    ...Object.fromEntries(flags.map((flag) => [flag, '0'])),
  });
  reloadCloudLink();
  refreshRegistrationProfile();
  return getCloudStatus();
}
