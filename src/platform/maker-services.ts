/**
 * Where the maker's services are. None of their hosts or keys is built in, so a register that has not been told of them
 * contacts none. `docs/cloud-and-telemetry.md` describes each value.
 */
import { normalizeServerUrl } from '../rules/cloud/addresses.ts';
import { envText } from './environment.ts';

/** The admin service, until a store names its own. It is also the one server that password recovery trusts. */
export const DEFAULT_CLOUD_SERVER_URL =
  admittedUrl(envText('MIREL_CLOUD_SERVER_URL')) ?? 'https://cloud.dunmere.invalid';

/** Contacted only with a project token, and no token is shipped. */
export const DEFAULT_POSTHOG_HOST = 'https://eu.i.posthog.com';

/** The collector's full address, or null when there is no collector. */
export function telemetryUrl(): string | null {
  return admittedUrl(envText('MIREL_TELEMETRY_URL'));
}

/** An empty text means the default server. Throws for an address that is not allowed. */
export function normalizeCloudServerUrl(raw: string | null | undefined): string {
  return normalizeServerUrl(raw?.trim() || DEFAULT_CLOUD_SERVER_URL);
}

function admittedUrl(text: string | undefined): string | null {
  try {
    return text ? normalizeServerUrl(text) : null;
  } catch {
    return null;
  }
}
