import { replacementSignal } from '../../db/connection.ts';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { upsertTelemetryLastPing } from '../../db/settings/installation-identity.ts';
import { isTelemetryEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import { PendingWork } from '../../platform/pending-work.ts';
import type { AnonymousResult } from '../../rules/diagnostics/verdicts.ts';
import { HOUR_MS } from '../../rules/durations.ts';
import type { Fields } from '../../rules/fields.ts';
import { postHogNetworkSuppressed } from './analytics/config.ts';
import { invalidatePostHogConsentCache } from './analytics/consent.ts';
import { runPostHogDailyChecks } from './analytics/daily-checks.ts';
import { capturePostHogUsage } from './analytics/events.ts';
import { isTelemetrySuppressed, NOT_SENT, postDiagnosticReport, sendEventImpl } from './collector.ts';
import { isDailyPingDue } from './daily-ping.ts';

const DAILY_PING_INTERVAL_MS = HOUR_MS;

const inFlight = new PendingWork();
let hourlyTimer: NodeJS.Timeout | undefined;
/** Set from the moment a stop begins. */
let stopped: Promise<unknown> | undefined;

export const telemetry = {
  start(): void {
    reset();
    if (isAllSuppressed()) return;
    void sendEvent('app_launch');
    armDailyChecks();
  },

  resumeDailyChecks(): void {
    reset();
    if (!isAllSuppressed()) armDailyChecks();
  },

  suspendDailyChecks(): void {
    clearInterval(hourlyTimer);
    hourlyTimer = undefined;
  },

  /** Resolves when the requests in progress have ended. */
  stop(): Promise<unknown> {
    if (!stopped) {
      reset();
      stopped = inFlight.idle();
    }
    return stopped;
  },
};

/** Exported for tests. */
export function isTelemetryDailyTimerActive(): boolean {
  return hourlyTimer !== undefined;
}

/** Reports usage to the product analytics and to the collector, each under its own rules. Never rejects. */
export async function sendEvent(eventType: 'app_launch' | 'feature_used', payload?: Fields): Promise<boolean> {
  capturePostHogUsage(eventType, payload);
  return stopped ? false : inFlight.track(sendEventImpl(eventType, payload));
}

export async function sendAnonymousDiagnosticReport(report: Fields): Promise<AnonymousResult> {
  return stopped ? NOT_SENT : inFlight.track(postDiagnosticReport(report));
}

function reset(): void {
  stopped = undefined;
  invalidatePostHogConsentCache();
  telemetry.suspendDailyChecks();
}

function isAllSuppressed(): boolean {
  return isTelemetrySuppressed() && postHogNetworkSuppressed();
}

function armDailyChecks(): void {
  const check = () =>
    inFlight.track(runDailyChecks().catch((error) => log.debug('[Mirel] telemetry send failed (non-fatal):', error)));
  void check();
  hourlyTimer = setInterval(check, DAILY_PING_INTERVAL_MS).unref();
}

/** A ping that fails leaves no stamp, so the next hour tries again. The analytics do not depend on the collector. */
async function runDailyChecks(): Promise<void> {
  const replaced = replacementSignal();
  const { ping } = await withDatabaseRequest(() => {
    if (stopped || !isTelemetryEnabled()) return {};
    runPostHogDailyChecks();
    // Wrapped, so that a backup does not have to wait for the network.
    return { ping: isDailyPingDue('telemetry_last_ping_at') && sendEventImpl('daily_ping') };
  });
  if (await ping) await withDatabaseRequest(() => replaced.aborted || upsertTelemetryLastPing());
}
