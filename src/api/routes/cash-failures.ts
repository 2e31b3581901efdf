import { Refusal } from '../../rules/refusal.ts';
import type { FailurePolicy } from '../http/failures.ts';

type CashOperation = 'session.open' | 'session.close' | 'movement.create' | 'movement.void' | 'day.close';

/** A cash write records and explains its own failures, and those refusals that carry a display code. */
export function cashFailures(operation: CashOperation, policy: FailurePolicy): FailurePolicy {
  return {
    refused: ({ diagnosis }) => (diagnosis.displayCode ? `hb.backend.cash.${operation}.validation` : undefined),
    failed: `hb.backend.cash.${operation}.persistence`,
    incomplete: `hb.backend.cash.${operation}.completion`,
    structured: true,
    ...policy,
  };
}

/** Answers a refusal with its message only, without the extra fields that another area gave it. */
export function messageOnly(error: unknown): Refusal | undefined {
  return error instanceof Refusal ? new Refusal(error.status, error.message, {}, error.diagnosis) : undefined;
}
