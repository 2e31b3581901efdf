import { withTxn } from '../../db/connection.ts';
import { bindToDatabase, startInDatabase } from '../../db/maintenance/admission.ts';
import { isDiagnosticsTransmissionEnabled } from '../../db/settings/switches.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { isCurrentReport } from '../../rules/diagnostics/report.ts';
import {
  judgeAnonymousResult,
  judgeSignedAnswer,
  parseRetryAfterMs,
  type Verdict,
} from '../../rules/diagnostics/verdicts.ts';
import { parseJson } from '../../rules/fields.ts';
import { isSuspended, runBackground, shutdownSignal } from './background.ts';
import { reconcileDiagnosticsConsent, withdrawConsentAsTold } from './consent.ts';
import { availableTransports, cloudLink, type Transport, telemetryLink } from './links.ts';
import {
  type DueReport,
  listDueReports,
  markDiagnosticReportDelivered,
  markDiagnosticReportPending,
  markDiagnosticReportRejected,
  markDiagnosticReportSending,
  recoverInterruptedReports,
  retryDiagnosticReport,
} from './outbox.ts';
import { sealDiagnostics } from './sealing.ts';

const REPORT_PATH = '/api/pos/diagnostics/v2';
const NETWORK_ERROR: Verdict = { kind: 'retry', reason: 'network_error' };

let diagnosticsFlushPromise: Promise<void> | undefined;

/**
 * Turns the counts into reports and sends those that are due. A call during a flush joins that flush.
 * Exported for tests.
 */
export function flushDiagnosticsOutbox(): Promise<void> {
  if (isSuspended()) return Promise.resolve();
  diagnosticsFlushPromise ??= flush().finally(() => {
    diagnosticsFlushPromise = undefined;
  });
  return diagnosticsFlushPromise;
}

export function startFlush(): void {
  runBackground(flushDiagnosticsOutbox(), 'diagnostics outbox flush');
}

/** The till does not wait for the receiver: maintenance may run between any two of these steps. */
async function flush(): Promise<void> {
  const inSameDatabase = bindToDatabase(shutdownSignal);
  const transport = await inSameDatabase(() => !isSuspended() && availableTransports()?.[0]);
  if (!transport || (transport === 'signed' && !(await startInDatabase(reconcileDiagnosticsConsent, shutdownSignal)))) {
    return;
  }
  for (const row of await inSameDatabase(() => prepareReports(transport))) {
    const sending = await inSameDatabase(() => startSending(row));
    if (!sending) continue;
    const verdict = await sending.verdict;
    if (!(await inSameDatabase(() => settle(row, verdict)))) return;
  }
}

function prepareReports(transport: Transport): DueReport[] {
  const transports = permittedTransports();
  if (!transports.includes(transport)) return [];
  recoverInterruptedReports();
  sealDiagnostics(transport);
  return isOfflineMode() || telemetryLink.get().isTelemetrySuppressed() ? [] : listDueReports(transports);
}

/** Asks again for each report, because the owner may have withdrawn consent during the last request. */
function startSending(row: DueReport): { verdict: Promise<Verdict | null> } | undefined {
  if (!permittedTransports().includes(row.carrier)) return undefined;
  markDiagnosticReportSending(row);
  return { verdict: send(row).catch(() => NETWORK_ERROR) };
}

function permittedTransports(): Transport[] {
  return isSuspended() || !isDiagnosticsTransmissionEnabled() ? [] : (availableTransports() ?? []);
}

/** Null when the answer came too late to act on; the next flush then sends the report again under the same id. */
async function send({ event_id, payload, carrier }: DueReport): Promise<Verdict | null> {
  const report: unknown = JSON.parse(payload);
  if (!isCurrentReport(report)) return { kind: 'rejected', reason: 'local_retention' };
  if (carrier === 'anonymous') {
    return judgeAnonymousResult(await telemetryLink.get().sendAnonymousDiagnosticReport(report));
  }
  const response = await cloudLink
    .get()
    .signedFetch(REPORT_PATH, { method: 'POST', body: payload, signal: shutdownSignal });
  const body = parseJson(await response.text());
  if (isSuspended()) return null;
  const retryAfterMs = parseRetryAfterMs(response.headers.get('retry-after'), Date.now());
  return judgeSignedAnswer(event_id, { status: response.status, body, retryAfterMs });
}

/** Records the verdict, and tells whether the flush goes on with the next report. */
function settle(row: DueReport, verdict: Verdict | null): boolean {
  switch (verdict?.kind) {
    case 'delivered':
      markDiagnosticReportDelivered(row);
      return true;
    case 'rejected':
      markDiagnosticReportRejected(row, verdict.reason);
      return true;
    case 'retry':
      if (!shutdownSignal.aborted) retryDiagnosticReport(row, verdict.reason, verdict.retryAfterMs);
      return false;
    case 'consent_disabled':
      withTxn(() => {
        withdrawConsentAsTold();
        markDiagnosticReportPending(row);
      });
      return false;
    default:
      return false;
  }
}
