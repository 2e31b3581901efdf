/*
 * Checks a diagnostic report as a whole, reduces it to what may be sent, and reads the collector's
 * reply. The failure is built anew from its capture point, outcome and facts and compared with
 * what the report states, so a report that disagrees with the registry yields nothing. The reply
 * is matched to the report by id and becomes one disposition for the sender.
 */
import { type Fields, fieldsOf, isList, isOneOf, isPositiveInteger, isRecord } from '../fields.ts';
import { isOperationReference, serializeOperationFailure } from './operation-failure.ts';
import { DIAGNOSTIC_REPORT_MAX_COUNT, isBuildLabel, isExactAnswer, MAX_EXAMPLES, PLATFORMS } from './report.ts';
import { type AnonymousResult, isRetryableStatus, MAX_RETRY_AFTER_MS } from './verdicts.ts';

/** What a report holds beside `schema_version` and `examples`, in the order in which it is sent. */
const PROJECTED_KEYS = [
  'report_id',
  'reason_code',
  'classification',
  'operation',
  'stage',
  'outcome',
  'capture_point',
  'count',
  'window_start',
  'first_occurred_at',
  'last_occurred_at',
  'app_version',
  'app_build',
  'platform',
  'facts',
];
const DIAGNOSTIC_REPORT_KEYS = [...PROJECTED_KEYS, 'examples'];
/**
 * The registry fixes these four for each capture point, so a report that states another value for
 * one is not sound.
 */
const REGISTRY_KEYS = ['reason_code', 'classification', 'operation', 'stage'] as const;

/**
 * The report as the collector may see it, or null when any part of it is not what the till itself would write. The
 * examples are left out, so that an anonymous report cannot be linked to single operations.
 */
export function safeAnonymousDiagnosticProjection(report: unknown): Fields | null {
  if (!isExactAnswer(report, DIAGNOSTIC_REPORT_KEYS)) return null;
  const { schema_version, report_id, count, examples, capture_point, outcome, facts } = report;
  const failure = serializeOperationFailure({ capture_point, outcome, facts });
  // The order matters: the null test guards the reads of failure[key], and the list test guards
  // examples.length.
  const isSound =
    failure !== null &&
    REGISTRY_KEYS.every((key) => failure[key] === report[key]) &&
    isOperationReference(report_id) &&
    isPositiveInteger(count) &&
    count <= DIAGNOSTIC_REPORT_MAX_COUNT &&
    isList(examples) &&
    examples.length <= MAX_EXAMPLES &&
    examples.every(isExample) &&
    liesInOneHour(report) &&
    isBuildLabel(report.app_version) &&
    isBuildLabel(report.app_build) &&
    isOneOf(PLATFORMS, report.platform);
  if (!isSound) return null;
  // The rebuilt facts come last and replace the report's own, in which a code that only the till
  // knows may still stand.
  return {
    schema_version,
    ...Object.fromEntries(PROJECTED_KEYS.map((key) => [key, report[key]])),
    facts: failure.facts,
  };
}

/** What the collector's answer to the report with this id means. */
export function judgeAcknowledgement(
  reportId: unknown,
  { status, body, retryAfterMs }: { status: number; body: unknown; retryAfterMs?: number },
): AnonymousResult {
  // Tested before the body is read, so a retryable status counts as a network error whatever the
  // answer says.
  if (isRetryableStatus(status)) {
    // A missing or zero wait is left out, and a longer one is cut to the maximum.
    const wait = retryAfterMs ? { retry_after_ms: Math.min(retryAfterMs, MAX_RETRY_AFTER_MS) } : {};
    return { disposition: 'network_error', ...wait };
  }
  const { report_id, disposition } = fieldsOf(body);
  // A valid id of another report is told apart from an unreadable answer, which ends as
  // invalid_ack below.
  if (isOperationReference(report_id) && report_id !== reportId) return { disposition: 'report_id_mismatch' };
  if (isExactAnswer(body, ['disposition', 'report_id']) && report_id === reportId) {
    // Status and disposition must agree: accepted with 422, or rejected with 200, falls through to
    // invalid_ack.
    if (status >= 200 && status < 300 && isOneOf(['accepted', 'duplicate'], disposition)) return { disposition };
    if (status === 422 && disposition === 'rejected') return { disposition };
  }
  return { disposition: 'invalid_ack' };
}

function isExample(example: unknown): boolean {
  return isRecord(example) && Object.keys(example).length === 1 && isOperationReference(example.correlation_id);
}

function liesInOneHour({ window_start: start, first_occurred_at: first, last_occurred_at: last }: Fields): boolean {
  if (!isUtcSecond(start) || !isUtcSecond(first) || !isUtcSecond(last)) return false;
  // With a last time of 2025-06-15T10:42:07Z the start must be 2025-06-15T10:00:00Z. Comparing as
  // text works because every part has a fixed width.
  return start === `${last.slice(0, 13)}:00:00Z` && start <= first && first <= last;
}

function isUtcSecond(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/.test(value)) return false;
  // The pattern lets 31 February through. Such a day comes back as another date or as null, so it
  // differs from the text.
  return new Date(value).toJSON() === value.replace('Z', '.000Z');
}
