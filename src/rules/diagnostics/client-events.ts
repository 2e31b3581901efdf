/*
 * Holds the event codes that a client may log, with the metadata kept for each, and words the
 * summary of a failure. One table maps each code to projections, and both the code check and the
 * sanitizer read it, so a new row there is enough to admit a code. The summary prefers the print
 * failure class in the metadata and falls back on the error class.
 */
import { type Fields, isOneOf, isRecord, isSafeInteger, ownValue } from '../fields.ts';
import { PRINT_CONNECTION_TYPES, PRINT_FAILURE_CLASSES } from './fact-values.ts';
import { classClauseSummary } from './signature.ts';

/** The older way for a client to report a failure. Such an event stays in the local log and is never sent. */
export interface DiagnosticEvent {
  readonly event_id: string;
  readonly event_code: string;
  readonly severity: string;
  readonly message?: string;
  readonly metadata?: Fields;
  readonly occurred_at?: string;
}

export const DIAGNOSTIC_SEVERITIES = ['debug', 'info', 'warn', 'error', 'critical'] as const;

/** Gives what is stored of a field, or undefined to drop it. */
type Projection = (value: unknown) => unknown;

/**
 * A value outside the list only loses its own field; the other fields of the event are kept.
 */
const oneOf =
  (allowed: readonly string[]): Projection =>
  (value) =>
    isOneOf(allowed, value) ? value : undefined;
/**
 * Both bounds are inclusive: integer(100, 599) keeps 599 and drops 600.
 */
const integer =
  (min: number, max = Number.MAX_SAFE_INTEGER): Projection =>
  (value) =>
    isSafeInteger(value) && value >= min && value <= max ? value : undefined;

const status = integer(100, 599);
const ORDER_PLACE = { stage: oneOf(['order_place']), status };
/**
 * Shared by receipt and kitchen ticket events, so a change here affects both.
 */
const PRINT = {
  connection_type: oneOf(PRINT_CONNECTION_TYPES),
  kind: oneOf(['receipt', 'kot']),
  failure_class: oneOf(PRINT_FAILURE_CLASSES),
  os_platform: oneOf(['aix', 'android', 'darwin', 'freebsd', 'linux', 'openbsd', 'win32']),
  platform_error_code: integer(-1_000_000, 1_000_000),
  job_id: integer(1),
  printer_status: integer(0),
};

/** The event codes, each with the only metadata that is kept of it. */
const METADATA_BY_EVENT_CODE: Readonly<Record<string, Readonly<Record<string, Projection>>>> = {
  'order.place.failed': ORDER_PLACE,
  'order.place.rejected': ORDER_PLACE,
  'order.place.unreachable': ORDER_PLACE,
  'order.place.storage_unavailable': ORDER_PLACE,
  'order.create.failed': {
    stage: oneOf(['inventory_validation', 'order_insert']),
    status,
    item_count: integer(0, 10_000),
  },
  'payment.batch.failed': { stage: oneOf(['payment_batch']), status },
  'server.internal_error': {
    // The only free text that the table lets through, cut to 200 characters. An empty route is
    // dropped.
    route: (value) => (typeof value === 'string' && value ? value.slice(0, 200) : undefined),
    method: oneOf(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS', 'HEAD']),
    status: integer(500, 599),
  },
  'print.receipt.failed': PRINT,
  'print.kot.failed': PRINT,
};

/**
 * The type demands a sentence for each class except unknown, so a class added to the list does not
 * compile until it has one here.
 */
const PRINT_FAILURE_REASON: Record<Exclude<(typeof PRINT_FAILURE_CLASSES)[number], 'unknown'>, string> = {
  not_configured: 'No printer is configured',
  offline: 'The printer was offline or disconnected',
  needs_attention: 'The printer needs attention - check its paper, cover and consumables',
  queue_unavailable: 'The print queue was not accepting jobs',
  spooler_error: 'The print spooler rejected the job',
  driver_error: 'The printer driver failed',
  permission_denied: 'Access to the printer was denied',
  timeout: 'The printer did not respond in time',
  write_error: 'The printer failed while writing the job',
  unsupported: 'This print is not supported on the current setup',
};

export function isAllowedDiagnosticEventCode(value: unknown): value is string {
  // Only own keys count, so an inherited name such as constructor is no event code.
  return typeof value === 'string' && Object.hasOwn(METADATA_BY_EVENT_CODE, value);
}

/** The fields that the event's code allows; undefined when none survives. */
export function sanitizeDiagnosticMetadata(eventCode: string, metadata: unknown): Fields | undefined {
  if (!isRecord(metadata)) return undefined;
  // The walk goes over the table and not over the given metadata, so an unlisted name is never
  // copied. For order.create.failed, a stage of order_insert with a status of 700 and a note keeps
  // only the stage.
  const kept = Object.entries(ownValue(METADATA_BY_EVENT_CODE, eventCode) ?? {})
    .map(([name, project]) => [name, project(metadata[name])])
    .filter(([, value]) => value !== undefined);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

/** The summary of an event whose message says too little. */
export function describeDiagnosticFailure(eventCode: string, metadata: Fields | undefined, errorClass: string): string {
  // Without metadata the lookup asks for the text 'undefined', which is no key, so the error class
  // decides, as it does for codes outside printing.
  const reason = eventCode.startsWith('print.') && ownValue(PRINT_FAILURE_REASON, String(metadata?.failure_class));
  return reason ? `${reason}.` : classClauseSummary(errorClass);
}
