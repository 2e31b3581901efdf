/** Whether this process may contact PostHog at all, and which project it would report to. */
import { getSettingValue } from '../../../db/settings/settings-store.ts';
import { isOfficialReleaseBuild, readBuildPostHogSettings } from '../../../platform/build-identity.ts';
import { envFlag, envText } from '../../../platform/environment.ts';
import { host } from '../../../platform/host.ts';
import { DEFAULT_POSTHOG_HOST } from '../../../platform/maker-services.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { trimmedText } from '../../../rules/fields.ts';

const POSTHOG_PROJECT_TOKEN_SETTING = 'posthog_project_token';
const POSTHOG_HOST_SETTING = 'posthog_host';

export interface PostHogConfig {
  token: string;
  /** An origin. */
  host: string;
}

/** Null means that PostHog must not be contacted. */
export function postHogEnvironment(): 'production' | 'development' | null {
  const isTestRun =
    envText('CI') ||
    envText('E2E_TASK_LOCAL_PORTS') ||
    envText('NODE_ENV') === 'test' ||
    envFlag('MIREL_E2E_SKIP_OPTIONAL_NETWORK');
  if (isTestRun || !host().isDesktopShell || isOfflineMode()) return null;
  if (envFlag('MIREL_POSTHOG_DEV')) return 'development';
  return isOfficialReleaseBuild() ? 'production' : null;
}

export function postHogNetworkSuppressed(): boolean {
  return postHogEnvironment() === null;
}

/** The development variables come first, then the settings, then the build. Null without a token, or on any failure. */
export function readPostHogConfig(): PostHogConfig | null {
  try {
    const build = readBuildPostHogSettings();
    const origin = trimmedText(getSettingValue(POSTHOG_HOST_SETTING)) || build.host || DEFAULT_POSTHOG_HOST;
    const devToken = trimmedText(envText('MIREL_POSTHOG_DEV_TOKEN'));
    if (devToken && postHogEnvironment() === 'development') {
      return parsePostHogConfig(devToken, trimmedText(envText('MIREL_POSTHOG_DEV_HOST')) || origin);
    }
    return parsePostHogConfig(trimmedText(getSettingValue(POSTHOG_PROJECT_TOKEN_SETTING)) || build.token, origin);
  } catch {
    return null;
  }
}

/** The screens may reach PostHog only when the process itself may. */
export function postHogConnectOrigin(): string | null {
  return postHogNetworkSuppressed() ? null : (readPostHogConfig()?.host ?? null);
}

function parsePostHogConfig(token: string | undefined, address: string): PostHogConfig | null {
  if (!token || !URL.canParse(address)) return null;
  const { protocol, username, password, origin } = new URL(address);
  return (protocol === 'https:' || protocol === 'http:') && !username && !password ? { token, host: origin } : null;
}
