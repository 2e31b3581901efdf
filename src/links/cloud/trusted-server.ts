/** Whoever runs the recovery server can approve a new owner password, so a stored address alone is not trusted. */
import { envFlag } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { DEFAULT_CLOUD_SERVER_URL, normalizeCloudServerUrl } from '../../platform/maker-services.ts';
import { CloudRequestError } from './network.ts';
import { storedServerUrl } from './settings.ts';
import { link } from './state.ts';

function isDevCloudRecoveryAllowed(): boolean {
  return host().isDesktopShell && !host().isPackaged && envFlag('HARBRIN_ALLOW_DEV_CLOUD_RECOVERY');
}

/** Without an argument: whether the stored server is trusted and is the one that the link runs on. */
export function isTrustedRecoveryServerUrl(rawUrl?: string): boolean {
  try {
    const url = rawUrl === undefined ? storedServerUrl() : normalizeCloudServerUrl(rawUrl);
    if (rawUrl === undefined && link.settings && link.settings.server_url !== url) return false;
    return url === DEFAULT_CLOUD_SERVER_URL || isDevCloudRecoveryAllowed();
  } catch {
    return false;
  }
}

export function assertTrustedRecoveryServer(rawUrl?: string): void {
  if (!isTrustedRecoveryServerUrl(rawUrl)) {
    throw new CloudRequestError('Password recovery requires the official Dunmere server', 403);
  }
}

export function resolveTrustedRecoveryServerUrl(): string {
  assertTrustedRecoveryServer();
  return storedServerUrl();
}
