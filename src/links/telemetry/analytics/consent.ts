import { getSettingsRevision } from '../../../db/connection.ts';
import { isDiagnosticsTransmissionEnabled } from '../../../db/settings/switches.ts';
import { envText } from '../../../platform/environment.ts';
import type { SharingLevel } from '../../../rules/analytics/levels.ts';
import { type PostHogConfig, postHogEnvironment, readPostHogConfig } from './config.ts';
import { type PostHogIdentity, readProductAnalyticsLevel, resolvePostHogIdentity } from './identity.ts';

const CONSENT_CACHE_MS = 30_000;

const WATCHED_VARIABLES = [
  'CI',
  'MIREL_MATRIX_OFFLINE',
  'E2E_TASK_LOCAL_PORTS',
  'NODE_ENV',
  'MIREL_E2E_SKIP_OPTIONAL_NETWORK',
  'MIREL_POSTHOG_DEV',
  'MIREL_POSTHOG_DEV_TOKEN',
  'MIREL_POSTHOG_DEV_HOST',
] as const;

export interface ConsentState {
  level: SharingLevel;
  identity: PostHogIdentity;
  config: PostHogConfig | null;
  diagnosticsEnabled: boolean;
  environment: ReturnType<typeof postHogEnvironment>;
}

let cached: { state: ConsentState; envKey: string; revision: number; expiresAt: number } | undefined;

/** What every event must ask first. It is kept until a setting, an account or a watched variable changes. */
export function getConsentState(): ConsentState {
  const envKey = WATCHED_VARIABLES.map(envText).join('|');
  if (
    cached &&
    cached.expiresAt > Date.now() &&
    cached.revision === getSettingsRevision() &&
    cached.envKey === envKey
  ) {
    return cached.state;
  }
  const level = readProductAnalyticsLevel();
  const state = {
    level,
    identity: resolvePostHogIdentity(level),
    config: readPostHogConfig(),
    diagnosticsEnabled: isDiagnosticsTransmissionEnabled(),
    environment: postHogEnvironment(),
  };
  // The revision is taken last, because resolving the identity may itself write a setting.
  cached = { state, envKey, revision: getSettingsRevision(), expiresAt: Date.now() + CONSENT_CACHE_MS };
  return state;
}

export function invalidatePostHogConsentCache(): void {
  cached = undefined;
}

/** The project to report to, or null when neither usage nor exceptions may be sent. */
export function permittedProject({
  environment,
  config,
  level,
  diagnosticsEnabled,
}: ConsentState): PostHogConfig | null {
  return environment && (level !== 'off' || diagnosticsEnabled) ? config : null;
}
