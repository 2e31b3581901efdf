import { randomUUID } from 'node:crypto';
import { log } from '../../platform/log.ts';
import {
  isClientOnlyDisplayCode,
  isOperationReference,
  type OperationFailure,
  serializeOperationFailure,
} from '../../rules/diagnostics/operation-failure.ts';
import type { CapturePoint, Outcome } from '../../rules/diagnostics/registry.ts';
import { CommitFailure, CompletionFailure, Refusal } from '../../rules/refusal.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { Answer } from './answer.ts';
import type { ApiRequest } from './request.ts';

/** How a route answers and records what its handler throws. With an empty policy nothing is recorded. */
export interface FailurePolicy {
  /** The log line of an unexpected failure. */
  readonly logAs?: string;
  /** The message of the 500 answer. */
  readonly message?: string | ((error: unknown) => string);
  /** Turns an area's own errors into refusals, or rewords a refusal; undefined leaves the error as it is. */
  readonly translate?: (error: unknown) => Refusal | undefined;
  /** Where refusals below 500 are recorded. A function picks by refusal, and may pick none. */
  readonly refused?: CapturePoint | ((refusal: Refusal) => CapturePoint | undefined);
  /** Where every other failure before the commit is recorded. */
  readonly failed?: CapturePoint;
  /** The outcome recorded with `failed`; "not_applied" unless given. */
  readonly failedOutcome?: Outcome;
  /** Where a failure after the commit is recorded (see `completing`). */
  readonly incomplete?: CapturePoint;
  /** Adds the record's fields to the answer, for the operations whose failures the till explains and retries. */
  readonly structured?: boolean;
}

/** The one place where a thrown refusal or failure becomes a status, a body and a diagnostic record. */
export function failureAnswer(req: ApiRequest, thrown: unknown, policy: FailurePolicy): Answer {
  const error = thrown instanceof CompletionFailure || thrown instanceof CommitFailure ? thrown.cause : thrown;
  const refusal = policy.translate?.(error) ?? (error instanceof Refusal ? error : unexpected(error, policy));

  const [point, outcome] = captureSite(refusal, thrown, policy);
  const { displayCode, facts } = outcome === 'not_applied' && refusal.status < 500 ? refusal.diagnosis : {};
  const record =
    point && recordFailure(req, point, outcome, displayCode ? { ...facts, display_code: displayCode } : facts);

  const explanation = record && policy.structured ? explain(record, displayCode) : {};
  return new Answer(refusal.status, { error: refusal.message, ...explanation, ...refusal.fields });
}

/** Records a request's failure under its `x-operation-id`. Null when the registry does not know such a failure. */
export function recordFailure(
  req: ApiRequest,
  point: CapturePoint,
  outcome: Outcome,
  facts?: OperationFailure['facts'],
): OperationFailure | null {
  const operationId = req.get('x-operation-id');
  const correlation_id = isOperationReference(operationId) ? operationId : randomUUID();
  const record = serializeOperationFailure({ capture_point: point, outcome, correlation_id, facts });
  if (record) {
    req.diagnosticsCaptured = true;
    captureOperationFailure(record);
  }
  return record;
}

function unexpected(error: unknown, { logAs, message = 'Internal server error' }: FailurePolicy): Refusal {
  log.error(logAs ?? '[API] Internal error:', error);
  return new Refusal(500, typeof message === 'string' ? message : message(error));
}

function captureSite(refusal: Refusal, thrown: unknown, policy: FailurePolicy): [CapturePoint | undefined, Outcome] {
  if (thrown instanceof CompletionFailure) return [policy.incomplete, 'applied'];
  if (thrown instanceof CommitFailure) return [policy.failed, 'unknown'];
  if (refusal.status >= 500) return [policy.failed, policy.failedOutcome ?? 'not_applied'];
  const point = typeof policy.refused === 'function' ? policy.refused(refusal) : policy.refused;
  return [point, (point === policy.failed && policy.failedOutcome) || 'not_applied'];
}

function explain({ capture_point, facts, ...fields }: OperationFailure, displayCode: string | undefined) {
  const display_code = isClientOnlyDisplayCode(capture_point, displayCode) ? displayCode : facts.display_code;
  return { ...fields, display_code };
}
