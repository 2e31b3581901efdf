import { randomUUID } from 'node:crypto';
import { parsePhoneE164 } from '../../../rules/customers/phones.ts';
import {
  isOperationReference,
  type OperationFailure,
  serializeOperationFailure,
} from '../../../rules/diagnostics/operation-failure.ts';
import { clippedText, type Fields, fieldsOf, isOneOf, isRecord, toText } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import type { RequestUser } from '../../../shop/identity/request-user.ts';
import { isClientTicketId, SEVERITIES, type SupportTicket } from './payload.ts';
import { buildSystemDiagnostics, resolveCategory, type SupportProfile, supportProfile } from './profile.ts';

export const LOG_TAIL_MAX_BYTES = 200_000;
const MAX_LINE_LENGTH = 255;
const MAX_MESSAGE_LENGTH = 20_000;
const MAX_CODE_LENGTH = 64;
const MAX_DIAGNOSTICS_LENGTH = 15_000;

const FAILURE_KEYS = ['capture_point', 'operation_id', 'outcome', 'facts'];
const INVALID_FAILURE = 'invalid operation_failure';

/** Validates a ticket from a screen, and adds the store details that this user may see. */
export function readTicket(body: Fields, user: RequestUser | undefined): SupportTicket {
  const subject = clippedText(body.subject, MAX_LINE_LENGTH);
  const message = clippedText(body.message, MAX_MESSAGE_LENGTH);
  if (!subject || !message) refuse(400, 'subject and message are required');

  const failure = readOperationFailure(body);
  const contact = readContact(body, supportProfile(user));
  const diagnostics = {
    ...fieldsOf(body.diagnostics),
    ...buildSystemDiagnostics(user, body.category),
    ...(failure && { operation_failure: failure }),
  };
  if (JSON.stringify(diagnostics).length > MAX_DIAGNOSTICS_LENGTH) refuse(400, 'diagnostics are too large');

  return {
    client_ticket_id: isClientTicketId(body.client_ticket_id) ? body.client_ticket_id : randomUUID(),
    subject,
    message,
    severity: isOneOf(SEVERITIES, body.severity) ? body.severity : undefined,
    event_code: code(body.event_code) ?? `support.${resolveCategory(body.category)}`,
    correlation_id: failure?.correlation_id ?? code(body.correlation_id),
    contact,
    diagnostics,
    log_tail: readLogTail(body.log_tail),
  };
}

function readOperationFailure({ operation_failure: given, correlation_id }: Fields): OperationFailure | undefined {
  if (given === undefined) return undefined;
  if (!isRecord(given) || Object.keys(given).some((key) => !FAILURE_KEYS.includes(key))) refuse(400, INVALID_FAILURE);
  const { operation_id, ...report } = given;
  if (!isOperationReference(operation_id) || operation_id !== correlation_id) {
    refuse(400, 'operation_failure must match correlation_id');
  }
  return serializeOperationFailure({ ...report, correlation_id }) ?? refuse(400, INVALID_FAILURE);
}

function readContact(body: Fields, profile: SupportProfile): SupportTicket['contact'] {
  const name = clippedText(body.contact_name || profile.contact_name, MAX_LINE_LENGTH);
  const email = clippedText(body.contact_email || profile.contact_email, MAX_LINE_LENGTH);
  if (email && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) refuse(400, 'contact_email must be a valid email address');

  const givenPhone = toText(body.contact_phone ?? '').trim();
  const phone = parsePhoneE164(givenPhone || profile.contact_phone, profile.country);
  if (givenPhone && !phone) refuse(400, 'contact_phone must be a valid phone number');
  return { name: name || undefined, email: email || undefined, phone: phone?.e164 };
}

function readLogTail(text: unknown): string | undefined {
  return typeof text === 'string' && text.trim()
    ? Buffer.from(text).subarray(-LOG_TAIL_MAX_BYTES).toString()
    : undefined;
}

function code(value: unknown): string | undefined {
  return toText(value ?? '').slice(0, MAX_CODE_LENGTH) || undefined;
}
