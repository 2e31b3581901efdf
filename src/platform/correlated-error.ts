import { randomUUID } from 'node:crypto';
import { CodedError, errorCode, errorMessage } from '../rules/errors.ts';
import { fieldsOf } from '../rules/fields.ts';

export interface ErrorDetails {
  readonly code: string;
  readonly correlationId: string;
  readonly message: string;
}

/** A reference by which one operation is found again in the log and the diagnostics. */
export function correlationId(): string {
  return randomUUID();
}

/** Exported for tests; the register does not call it. */
export function correlatedError(code: string, message: string, cause?: unknown): CodedError & ErrorDetails {
  const error = new CodedError(code, message, cause === undefined ? undefined : { cause });
  return Object.assign(error, { name: 'MirelOperationError', correlationId: correlationId() });
}

/** Exported for tests; the register does not call it. */
export function errorDetails(error: unknown, fallbackCode: string): ErrorDetails {
  const own = fieldsOf(error).correlationId;
  return {
    code: errorCode(error) || fallbackCode,
    correlationId: typeof own === 'string' && own ? own : correlationId(),
    message: errorMessage(error),
  };
}
