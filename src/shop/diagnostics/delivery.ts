import { startInDatabase, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { isDiagnosticsConsentEnabled, isDiagnosticsTransmissionEnabled } from '../../db/settings/switches.ts';
import { aggregateTotals } from './aggregates.ts';
import { beginDiagnosticsShutdown, isSuspended, waitForDiagnostics } from './background.ts';
import { isConsentSyncPending, isLatestChoice, postDiagnosticsConsent, recordExplicitChoice } from './consent.ts';
import { startFlush } from './flush.ts';
import { listOpenGaps } from './gaps.ts';
import { availableTransports, canDeliver, type Transport } from './links.ts';
import { outboxTotals } from './outbox.ts';

const OUTBOX_INTERVAL_MS = 15_000;

let diagnosticsOutboxTimer: NodeJS.Timeout | undefined;

/**
 * Refuses new work and waits for what is under way. Not to be called the moment a shutdown is requested: the failure
 * that caused it has only just been captured, and is not written yet.
 */
export function stopDiagnostics(): Promise<void> {
  beginDiagnosticsShutdown();
  pauseDiagnosticsDelivery();
  return waitForDiagnostics();
}

/** The cloud link calls it whenever it reloads: at the start, after maintenance, and when its settings change. */
export function reloadDiagnosticsDelivery(): void {
  refreshDiagnosticsOutbox(true);
}

export function pauseDiagnosticsDelivery(): void {
  clearInterval(diagnosticsOutboxTimer);
  diagnosticsOutboxTimer = undefined;
}

/** Records the owner's choice, which applies locally at once, tells the cloud, and starts or stops delivery. */
export async function setDiagnosticsConsent(enabled: boolean, signal?: AbortSignal): Promise<void> {
  const changeId = await withDatabaseRequest(recordExplicitChoice, signal);
  await startInDatabase(() => {
    return postDiagnosticsConsent({ enabled: enabled && isDiagnosticsTransmissionEnabled(), changeId }, signal);
  }, signal);
  // When a newer choice was made during the post, that one decides whether the timer runs.
  await withDatabaseRequest(() => isLatestChoice(changeId) && refreshDiagnosticsOutbox(enabled), signal);
}

/** The timer exists only while delivery can run, so a till that reports nothing is never woken for it. */
function refreshDiagnosticsOutbox(enabled: boolean): void {
  if (enabled && !isSuspended() && canDeliver()) {
    startFlush();
    diagnosticsOutboxTimer ??= setInterval(startFlush, OUTBOX_INTERVAL_MS).unref();
  } else {
    pauseDiagnosticsDelivery();
  }
}

/** Counts only: it never shows a report or an error text. */
export function listDiagnosticDeliveryHealth() {
  const outbox = outboxTotals();
  const aggregates = aggregateTotals();
  const gaps = listOpenGaps();
  return {
    effective_consent: isDiagnosticsConsentEnabled(),
    transmission_enabled: isDiagnosticsTransmissionEnabled(),
    consent_sync_pending: isConsentSyncPending(),
    delayed: outbox.pendingReports > 0 || aggregates.rows > 0 || gaps.length > 0,
    transport: transportInUse(),
    pending_reports: outbox.pendingReports,
    pending_occurrences: outbox.pendingOccurrences,
    pending_aggregates: aggregates.rows,
    pending_aggregate_occurrences: aggregates.occurrences,
    permanently_rejected_reports: outbox.rejectedReports,
    gaps,
  };
}

function transportInUse(): Transport | 'disabled' | 'local' {
  const transports = availableTransports();
  if (!transports || !isDiagnosticsTransmissionEnabled()) return 'disabled';
  const [transport = 'local'] = transports;
  return transport === 'signed' && isConsentSyncPending() ? 'disabled' : transport;
}
