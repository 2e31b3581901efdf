import { isDiagnosticsTransmissionEnabled, isTelemetryEnabled } from '../../db/settings/switches.ts';
import { seam } from '../../platform/seam.ts';
import type { AnonymousResult } from '../../rules/diagnostics/verdicts.ts';
import type { Fields } from '../../rules/fields.ts';
import { isCloudDeletionBlocking } from '../settings/cloud-deletion.ts';

export type Transport = 'signed' | 'anonymous';

export interface CloudLink {
  /** Null when the configuration cannot be read. Never creates the installation's identity. */
  loadSettings(): { sync_enabled: boolean; api_key: string | null; cloud_deletion_status: string | null } | null;
  isDeletionInProgress(): boolean;
  signedFetch(
    path: string,
    request: { method: 'GET' | 'POST'; body?: string; signal?: AbortSignal },
  ): Promise<Response>;
}

export interface TelemetryLink {
  isTelemetrySuppressed(): boolean;
  /** Checks the stored report again before it sends it, and never throws. */
  sendAnonymousDiagnosticReport(report: Fields): Promise<AnonymousResult>;
}

export const cloudLink = seam<CloudLink>('the cloud link of the diagnostics');

export const telemetryLink = seam<TelemetryLink>('the telemetry link of the diagnostics');

/** The transports that can carry a report now, the preferred one first; null while a deletion blocks them all. */
export function availableTransports(): Transport[] | null {
  const cloud = cloudLink.get();
  const settings = cloud.loadSettings();
  if (!settings || cloud.isDeletionInProgress() || isCloudDeletionBlocking(settings.cloud_deletion_status)) return null;
  const transports: Transport[] = [];
  if (settings.sync_enabled && settings.api_key) transports.push('signed');
  if (isTelemetryEnabled()) transports.push('anonymous');
  return transports;
}

/** Whether the owner lets reports leave the till and something can carry them. */
export function canDeliver(): boolean {
  return isDiagnosticsTransmissionEnabled() && Boolean(availableTransports()?.length);
}
