/** The maker's collector of anonymous telemetry. It knows an installation only by a random id. */
import { ensureTelemetryAnonId } from '../../db/settings/installation-identity.ts';
import { isDiagnosticsTransmissionEnabled, isTelemetryEnabled } from '../../db/settings/switches.ts';
import { getBuildIdentity } from '../../platform/build-identity.ts';
import { envFlag, envText } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { telemetryUrl } from '../../platform/maker-services.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { fetchOutside } from '../../platform/outbound-http.ts';
import { judgeAcknowledgement, safeAnonymousDiagnosticProjection } from '../../rules/diagnostics/anonymous-report.ts';
import { DIAGNOSTIC_SCHEMA_VERSION } from '../../rules/diagnostics/report.ts';
import { type AnonymousResult, parseRetryAfterMs } from '../../rules/diagnostics/verdicts.ts';
import { type Fields, parseJson } from '../../rules/fields.ts';
import { getInstallSource, getRunMode, reportedRegion } from './installation.ts';

export type UsageEventType = 'app_launch' | 'daily_ping' | 'feature_used';

interface EventContent {
  event_type: UsageEventType | 'diagnostic_counts';
  app_build?: string;
  country?: string;
  currency?: string;
  payload?: Fields;
}

const REQUEST_TIMEOUT_MS = 8000;
const TEST_VERSION = /(^|[-.])(test|e2e)($|[-.])/i;

export const NOT_SENT: AnonymousResult = { disposition: 'network_error' };

/** True when nothing may go to the collector, whatever the owner has chosen. */
export function isTelemetrySuppressed(): boolean {
  if (isOfflineMode() || envText('E2E_TASK_LOCAL_PORTS') || envFlag('MIREL_E2E_SKIP_OPTIONAL_NETWORK')) return true;
  if (!telemetryUrl()) return true;
  if (envFlag('MIREL_TELEMETRY_DEV')) return false;
  if (envText('NODE_ENV') === 'test' || envText('CI') || TEST_VERSION.test(host().version)) return true;
  return getBuildIdentity() === 'dev';
}

/** True only when the collector accepted the event. Never rejects. */
export async function sendEventImpl(event_type: UsageEventType, payload?: Fields): Promise<boolean> {
  try {
    if (isTelemetrySuppressed() || !isTelemetryEnabled()) return false;
    const response = await post({ event_type, ...reportedRegion(), payload });
    await response.body?.cancel();
    if (isTelemetrySuppressed()) return false;
    if (!response.ok) log.debug(`[Mirel] telemetry rejected with HTTP ${response.status}`);
    return response.ok;
  } catch (error) {
    log.debug('[Mirel] telemetry send failed (non-fatal):', error);
    return false;
  }
}

/** Sends one hour's count of one failure, without the store's region. Never rejects. */
export async function postDiagnosticReport(stored: Fields): Promise<AnonymousResult> {
  try {
    if (isTelemetrySuppressed() || !isTelemetryEnabled() || !isDiagnosticsTransmissionEnabled()) return NOT_SENT;
    const report = safeAnonymousDiagnosticProjection(stored);
    if (!report) return { disposition: 'invalid_ack' };
    const payload = { schema_version: DIAGNOSTIC_SCHEMA_VERSION, report };
    const response = await post({ event_type: 'diagnostic_counts', app_build: getBuildIdentity(), payload });
    const body = parseJson(await response.text());
    if (isTelemetrySuppressed()) return NOT_SENT;
    const retryAfterMs = parseRetryAfterMs(response.headers.get('retry-after'), Date.now());
    return judgeAcknowledgement(report.report_id, { status: response.status, body, retryAfterMs });
  } catch {
    return NOT_SENT;
  }
}

function post({ event_type, app_build, country, currency, payload }: EventContent): Promise<Response> {
  const event = {
    anon_id: ensureTelemetryAnonId(),
    app: 'harbrin',
    app_version: host().version,
    app_build,
    event_type,
    platform: process.platform,
    run_mode: getRunMode(),
    install_source: getInstallSource(),
    country,
    currency,
    payload,
  };
  return fetchOutside(telemetryUrl() ?? '', {
    feature: 'Telemetry',
    timeoutMs: REQUEST_TIMEOUT_MS,
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(event),
  });
}
