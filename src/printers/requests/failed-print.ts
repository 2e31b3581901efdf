import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import type { DetailedPrintResult } from '../jobs/detailed.ts';

/** `fallback` is the error message to use when the job gave none. */
export function refuseFailedPrint(result: DetailedPrintResult, fallback: string, further: Fields = {}): never {
  const { detail, failureClass, code, correlationId, stage } = result;
  const fields = { detail, failure_class: failureClass, code, correlation_id: correlationId, stage };
  refuse(502, detail || fallback, { ...fields, ...further });
}
