import { fieldsOf, isOneOf, isRecord, isSafeInteger, ownValue } from '../fields.ts';
import { indexBy } from '../lists.ts';
import { isUuidV4 } from '../uuid.ts';
import {
  type CapturePoint,
  type FactRule,
  OPERATION_FAILURE_REGISTRY,
  type OperationFailureDefinition,
  type Outcome,
} from './registry.ts';

type Facts = Readonly<Record<string, string | number>>;

/** A failure as it is reported by the code that caught it. */
export interface FailureReport {
  readonly capture_point: CapturePoint;
  readonly outcome: Outcome;
  readonly correlation_id?: string;
  readonly facts?: Facts;
}

/** A failure described only by registry values. It has no free text, and so nothing about a person, order or amount. */
export interface OperationFailure extends FailureReport, Omit<OperationFailureDefinition, 'outcomes' | 'facts'> {
  readonly facts: Facts;
}

const REGISTRY_BY_CAPTURE_POINT = indexBy<OperationFailureDefinition, unknown>(
  OPERATION_FAILURE_REGISTRY,
  (row) => row.capture_point,
);

/** Codes that the till shows but the receiver does not know, each with the code recorded in its place, or none. */
const CLIENT_ONLY_DISPLAY_CODES: Partial<Record<CapturePoint, Readonly<Record<string, string | null>>>> = {
  'hb.backend.payment.create.validation': {
    card_transaction_id_required: 'payment_input_invalid',
    day_already_closed: null,
  },
  'hb.backend.payment.refund.validation': { day_already_closed: null },
};

/** An operation's id is random, so it says nothing of the operation. */
export const isOperationReference = isUuidV4;

export function isClientOnlyDisplayCode(point: CapturePoint, displayCode: unknown): boolean {
  return recordedCodeFor(point, displayCode) !== undefined;
}

/** The record of a report, a stored record or a received one; null when any part of it lies outside the registry. */
export function serializeOperationFailure(input: unknown): OperationFailure | null {
  const { capture_point, outcome, correlation_id, facts: given = {} } = fieldsOf(input);
  const row = REGISTRY_BY_CAPTURE_POINT.get(capture_point);
  if (!row || !isOneOf(row.outcomes, outcome)) return null;
  if (correlation_id !== undefined && !isOperationReference(correlation_id)) return null;
  const facts = readFacts(row, given);
  if (!facts) return null;
  const { outcomes, facts: rules, ...identity } = row;
  return { ...identity, outcome, ...(correlation_id && { correlation_id }), facts };
}

function readFacts(row: OperationFailureDefinition, given: unknown): Facts | null {
  if (!isRecord(given)) return null;
  const facts: Record<string, string | number> = {};
  for (const [name, stated] of Object.entries(given)) {
    const rule = ownValue(row.facts, name);
    if (!rule) return null;
    const replacement = name === 'display_code' ? recordedCodeFor(row.capture_point, stated) : undefined;
    if (replacement === null) continue;
    const value = replacement ?? stated;
    if (!obeys(rule, value)) return null;
    facts[name] = value;
  }
  const complete = Object.entries(row.facts).every(([name, rule]) => !rule.required || name in facts);
  return complete ? facts : null;
}

function obeys(rule: FactRule, value: unknown): value is string | number {
  if (rule.type === 'enum') return isOneOf(rule.values, value);
  return isSafeInteger(value) && value >= rule.min && value <= rule.max;
}

function recordedCodeFor(point: CapturePoint, displayCode: unknown): string | null | undefined {
  return typeof displayCode === 'string' ? ownValue(CLIENT_ONLY_DISPLAY_CODES[point] ?? {}, displayCode) : undefined;
}
