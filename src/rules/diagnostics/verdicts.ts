/*
 * Decides what happens to a report after a delivery attempt. Two judges, one for the anonymous
 * sender's result and one for a signed answer, translate their input into the same verdict type. A
 * retry verdict can carry the receiver's requested wait, which the delay calculation weighs
 * against the regular back-off.
 */
import { backoffMs, OUTBOX_BACKOFF } from '../backoff.ts';
import { HOUR_MS } from '../durations.ts';
import { fieldsOf } from '../fields.ts';
import type { DIAGNOSTICS_GAP_REASONS } from './fact-values.ts';
import { isOperationReference } from './operation-failure.ts';
import { isExactAnswer } from './report.ts';

export type GapReason = (typeof DIAGNOSTICS_GAP_REASONS)[number];

/** What one attempt to deliver a report means for its row in the outbox. */
export type Verdict =
  | { kind: 'delivered' }
  | { kind: 'rejected'; reason: GapReason }
  | { kind: 'retry'; reason: string; retryAfterMs?: number }
  | { kind: 'consent_disabled' };

/** How the anonymous sender interpreted the collector's answer. */
export interface AnonymousResult {
  disposition: 'accepted' | 'duplicate' | 'rejected' | 'invalid_ack' | 'report_id_mismatch' | 'network_error';
  retry_after_ms?: number;
}

interface SignedAnswer {
  status: number;
  /** Undefined when the body was not JSON. */
  body: unknown;
  retryAfterMs?: number;
}

export const MAX_RETRY_AFTER_MS = HOUR_MS;

/**
 * Any other status is final for a signed answer: it leads to a verdict other than `retry`.
 */
export function isRetryableStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500;
}

export function judgeAnonymousResult({ disposition, retry_after_ms }: AnonymousResult): Verdict {
  switch (disposition) {
    case 'accepted':
    case 'duplicate':
      return { kind: 'delivered' };
    case 'rejected':
      return { kind: 'rejected', reason: 'permanent_rejection' };
    // These two dispositions double as gap reasons, so they are passed on unchanged.
    case 'invalid_ack':
    case 'report_id_mismatch':
      return { kind: 'rejected', reason: disposition };
    default:
      return { kind: 'retry', reason: 'network_error', retryAfterMs: retry_after_ms };
  }
}

/**
 * The order of the checks sets the reason. A retryable status wins before the body is looked at,
 * and a foreign report id is named as such even if the other fields are wrong too.
 */
export function judgeSignedAnswer(reportId: string, { status, body, retryAfterMs }: SignedAnswer): Verdict {
  if (isRetryableStatus(status)) return { kind: 'retry', reason: `http_${status}`, retryAfterMs };

  const { report_id, disposition } = fieldsOf(body);
  if (!isOperationReference(report_id)) return { kind: 'rejected', reason: 'invalid_ack' };
  if (report_id !== reportId) return { kind: 'rejected', reason: 'report_id_mismatch' };
  // The body must hold `schema_version`, `disposition` and `report_id` and nothing more; one extra
  // field ends in `invalid_ack`.
  if (isExactAnswer(body, ['disposition', 'report_id'])) {
    const succeeded = status >= 200 && status < 300;
    if (succeeded && (disposition === 'accepted' || disposition === 'duplicate')) return { kind: 'delivered' };
    if (succeeded && disposition === 'consent_disabled') return { kind: 'consent_disabled' };
    // Unlike the other dispositions, a rejection needs no 2xx status: it counts with 422 as well,
    // whereas `accepted` with 422 is an `invalid_ack`.
    if (disposition === 'rejected') return { kind: 'rejected', reason: 'permanent_rejection' };
  }
  return { kind: 'rejected', reason: 'invalid_ack' };
}

/** The receiver may lengthen the back-off, up to an hour, but never shorten it. */
export function retryDelayMs(attempts: number, retryAfterMs = 0): number {
  // The cap applies to the receiver's wait alone, before the comparison, so a longer regular
  // back-off still stands.
  return Math.max(backoffMs(OUTBOX_BACKOFF, attempts), Math.min(retryAfterMs, MAX_RETRY_AFTER_MS));
}

/** Reads a Retry-After header, which gives seconds or a date. */
export function parseRetryAfterMs(value: string | null, nowMs: number): number | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  const seconds = Number(text);
  // `120` gives 120000 ms. The upper bound keeps the product finite when a huge number of seconds
  // would overflow.
  if (Number.isFinite(seconds) && seconds >= 0) return Math.min(seconds * 1000, Number.MAX_SAFE_INTEGER);
  const date = Date.parse(text);
  // A date already past gives 0, which leaves the regular back-off in charge.
  return Number.isNaN(date) ? undefined : Math.max(0, date - nowMs);
}
