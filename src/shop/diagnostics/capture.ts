/*
 * Takes in failures and client events and writes them down in two steps. The first runs at once in
 * the caller: it checks and reshapes the input and returns a function holding the write. The
 * second runs that function in the background, after the caller has returned and maintenance has
 * ended. Failures go to both the local log and the hourly counts and may start a flush, while
 * client events go to the log alone.
 */
import { withTxn } from '../../db/connection.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import {
  DIAGNOSTIC_SEVERITIES,
  type DiagnosticEvent,
  describeDiagnosticFailure,
  isAllowedDiagnosticEventCode,
  sanitizeDiagnosticMetadata,
} from '../../rules/diagnostics/client-events.ts';
import { type FailureReport, serializeOperationFailure } from '../../rules/diagnostics/operation-failure.ts';
import { sortedFacts, timesOfOneOccurrence } from '../../rules/diagnostics/report.ts';
import { deriveDiagnosticSignature } from '../../rules/diagnostics/signature.ts';
import { DAY_MS } from '../../rules/durations.ts';
import { isOneOf } from '../../rules/fields.ts';
import { countOccurrence, type Occurrence } from './aggregates.ts';
import { admitted, isSuspended, runBackground } from './background.ts';
import { currentBuildFacts } from './build-facts.ts';
import { startFlush } from './flush.ts';
import { canDeliver } from './links.ts';
import { recordLocalDiagnostic } from './local-log.ts';

const MAX_TIME_CHARS = 64;

/** Records a failed operation once the caller has returned. Never throws: diagnostics must not change a business answer. */
export function captureOperationFailure(report: FailureReport & { readonly occurred_at?: string }): void {
  recordLater('diagnostic capture', () => {
    const failure = serializeOperationFailure(report);
    if (!failure) return undefined;
    // The facts are sorted because the key of the hourly count depends on their order.
    const occurrence = {
      ...failure,
      facts: sortedFacts(failure.facts),
      ...timesOfOneOccurrence(plausibleInstant(report.occurred_at)),
      ...currentBuildFacts(),
    };
    // Taken before the wait, so a long maintenance does not shift it, and shared by both writes.
    const timestamp = now();
    return () => {
      // The log entry and the count are stored together or not at all. The flush starts only after
      // this transaction has ended, so it can find the new count.
      withTxn(() => {
        recordLocalDiagnostic(logEntryOf(occurrence), timestamp);
        countOccurrence(occurrence, timestamp);
      });
      if (canDeliver()) startFlush();
    };
  });
}

/** Records a client's event in the local log alone. Of its message only the signature is kept. Never throws. */
export function reportDiagnostic(event: DiagnosticEvent): void {
  recordLater('diagnostic enqueue', () => {
    const { event_id, event_code, severity, message, occurred_at } = event;
    if (!isAllowedDiagnosticEventCode(event_code) || !isOneOf(DIAGNOSTIC_SEVERITIES, severity)) return undefined;
    // The id must have 1 to 128 characters of this set, but it is not part of the entry.
    if (!/^[\w.:-]{1,128}$/.test(event_id)) return undefined;
    const metadata = sanitizeDiagnosticMetadata(event_code, event.metadata);
    const { error_class, signature, summary, is_informative } = deriveDiagnosticSignature({ message });
    const entry = {
      event_code,
      severity,
      error_class,
      signature,
      summary: is_informative ? summary : describeDiagnosticFailure(event_code, metadata, error_class),
      metadata,
      occurred_at: isTimeText(occurred_at) ? occurred_at : new Date().toISOString(),
    };
    return () => recordLocalDiagnostic(entry, now());
  });
}

/** `prepare` runs now and gives the write to make later, or nothing for input that is to be dropped. */
function recordLater(label: string, prepare: () => (() => void) | undefined): void {
  // This catches what goes wrong while preparing. The write runs later, out of reach of this
  // block, and its failure is handled by the background runner.
  try {
    // Suspension is tested here to spare the work, and again just before the write, since it can
    // begin during the wait.
    const write = isSuspended() ? undefined : prepare();
    if (write) runBackground(admitted(write), label);
  } catch (error) {
    log.debug(`[Diagnostics] ${label} failed:`, error);
  }
}

/** The stated time, unless it lies more than a year back or a day ahead. */
function plausibleInstant(stated: string | undefined): number {
  const present = Date.now();
  // A missing, overlong or differently shaped time becomes NaN, which fails both comparisons below
  // and so gives the present. Date.parse alone would also take looser forms.
  const instant = isTimeText(stated) && /^\d{4}-\d{2}-\d{2}T/.test(stated) ? Date.parse(stated) : Number.NaN;
  return instant >= present - 365 * DAY_MS && instant <= present + DAY_MS ? instant : present;
}

function isTimeText(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_TIME_CHARS;
}

function logEntryOf(occurrence: Occurrence) {
  // The facts are spread last into the metadata, so a fact named like one of the fixed fields
  // would replace it there.
  const { capture_point, operation, stage, reason_code, classification, outcome, correlation_id, facts } = occurrence;
  return {
    event_code: reason_code,
    severity: classification === 'expected_rejection' ? 'warn' : 'error',
    error_class: classification,
    signature: `${operation}:${stage}:${reason_code}`,
    summary: `${operation} failed during ${stage} (${reason_code}).`,
    metadata: { capture_point, operation, stage, reason_code, classification, outcome, correlation_id, ...facts },
    occurred_at: occurrence.first_occurred_at,
  };
}
