/*
 * Turns the bodies of client requests into an operation failure or a diagnostic event, or refuses
 * them with status 400. A capture must fit the registry exactly, while the metadata of an event is
 * trimmed to size by a recursive walk and then measured as JSON. The walk shares one budget
 * object, so wide and deep metadata draw on the same allowance.
 */
import { type Fields, isList, isOneOf, isRecord } from '../fields.ts';
import { refuse } from '../refusal.ts';
import { DIAGNOSTIC_SEVERITIES, type DiagnosticEvent, isAllowedDiagnosticEventCode } from './client-events.ts';
import { isOperationReference, type OperationFailure, serializeOperationFailure } from './operation-failure.ts';
import { OPERATION_FAILURE_REGISTRY } from './registry.ts';

const MAX_EVENT_CODE_CHARS = 64;
const MAX_MESSAGE_CHARS = 300;
const MAX_METADATA_JSON_BYTES = 4096;
/**
 * Top-level values are at level 1. In {a: {b: {c: {d: 1}}}} the value of d would be at level 4, so
 * it is dropped and c stays as an empty record.
 */
const MAX_METADATA_DEPTH = 3;
const MAX_METADATA_ENTRIES = 40;
const MAX_METADATA_STRING_CHARS = 300;
const MAX_METADATA_KEY_CHARS = 100;

const CAPTURE_FIELDS = ['capture_point', 'facts', 'operation_id', 'outcome'];

/** The register's own failures are captured where they happen, so no client may claim one. */
const FRONTEND_CAPTURE_POINTS = OPERATION_FAILURE_REGISTRY.map((row) => row.capture_point).filter((point) =>
  /^hb\.(frontend|client)\./.test(point),
);

/** The registry's closed lists bound every name and value, so no length needs a check of its own. */
export function readClientCapture(body: Fields): OperationFailure {
  const { capture_point, outcome, operation_id, facts } = body;
  const wellFormed =
    Object.keys(body).every((name) => CAPTURE_FIELDS.includes(name)) &&
    isOneOf(FRONTEND_CAPTURE_POINTS, capture_point) &&
    isOperationReference(operation_id);
  // The client's operation_id becomes the correlation_id of the record. A malformed body gives
  // false and an unregistered failure null, and both end in the refusal.
  const record =
    wellFormed && serializeOperationFailure({ capture_point, outcome, correlation_id: operation_id, facts });
  return record || refuse(400, 'Invalid diagnostic capture');
}

export function buildDiagnosticEvent(body: Fields, event_id: string, occurred_at: string): DiagnosticEvent {
  const { event_code, severity, message } = body;
  // The length is measured before trimming, so surrounding spaces count towards the limit.
  const code = typeof event_code === 'string' && event_code.length <= MAX_EVENT_CODE_CHARS && event_code.trim();
  // Missing or null metadata counts as empty, whereas a plain text makes the event invalid.
  const given = body.metadata ?? {};
  const metadata = isRecord(given) ? cleanFields(given, 0, { left: MAX_METADATA_ENTRIES }) : undefined;
  const valid =
    isAllowedDiagnosticEventCode(code) &&
    isOneOf(DIAGNOSTIC_SEVERITIES, severity) &&
    metadata !== undefined &&
    JSON.stringify(metadata).length <= MAX_METADATA_JSON_BYTES;
  // The lines below rely on this call not returning, since code and severity are known to be valid
  // only after it.
  if (!valid) refuse(400, 'Invalid diagnostic event');
  // A message that is not text, or is blank after the cut, is left undefined and does not
  // invalidate the event.
  const text = typeof message === 'string' ? message.slice(0, MAX_MESSAGE_CHARS).trim() : '';
  return { event_id, event_code: code, severity, message: text || undefined, metadata, occurred_at };
}

/** How many more entries the whole walk may visit. */
interface Budget {
  left: number;
}

/**
 * Numbers, booleans and null pass unchanged; text is cut, and lists and records are walked one
 * level deeper.
 */
function cleanValue(value: unknown, level: number, budget: Budget): unknown {
  if (level > MAX_METADATA_DEPTH) return undefined;
  if (typeof value === 'string') return value.slice(0, MAX_METADATA_STRING_CHARS);
  if (isList(value)) return cleanList(value, level, budget);
  return isRecord(value) ? cleanFields(value, level, budget) : value;
}

function cleanList(list: unknown[], level: number, budget: Budget): unknown[] {
  const kept: unknown[] = [];
  for (const element of list) {
    // An entry is paid for before it is cleaned, so dropped ones count too. With 40 left, the 41st
    // entry finds 0 and ends the loop.
    if (budget.left-- <= 0) break;
    const cleaned = cleanValue(element, level + 1, budget);
    if (cleaned !== undefined) kept.push(cleaned);
  }
  return kept;
}

function cleanFields(fields: Fields, level: number, budget: Budget): Fields {
  const kept: Record<string, unknown> = {};
  for (const name of Object.keys(fields)) {
    if (budget.left-- <= 0) break;
    // Assigning to __proto__ would change the prototype of the result instead of adding a key.
    const cleaned = name === '__proto__' ? undefined : cleanValue(fields[name], level + 1, budget);
    if (cleaned !== undefined) kept[name.slice(0, MAX_METADATA_KEY_CHARS)] = cleaned;
  }
  return kept;
}
