import { host } from '../../../platform/host.ts';
import { type Fields, fieldsOf, trimmedText } from '../../../rules/fields.ts';

export const SEVERITIES = ['low', 'normal', 'high', 'urgent'] as const;

/** A ticket as the outbox stores it. A member without a value is left out, never null. */
export interface SupportTicketPayload {
  readonly client_ticket_id: string;
  readonly subject: string;
  readonly message: string;
  readonly severity: (typeof SEVERITIES)[number];
  readonly event_code?: string;
  readonly correlation_id?: string;
  readonly contact?: { readonly name?: string; readonly email?: string; readonly phone?: string };
  readonly app_version: string;
  readonly platform: string;
  readonly diagnostics?: Fields;
  readonly log_tail?: string;
}

export type SupportTicket = Omit<SupportTicketPayload, 'severity' | 'app_version' | 'platform'> &
  Partial<Pick<SupportTicketPayload, 'severity'>>;

export function ticketPayload(ticket: SupportTicket): SupportTicketPayload {
  const { client_ticket_id, subject, message, severity = 'normal', diagnostics, log_tail, ...references } = ticket;
  return { client_ticket_id, subject, message, severity, ...references, ...applicationFacts(), diagnostics, log_tail };
}

export function applicationFacts() {
  return { app_version: host().version, platform: process.platform };
}

export function isClientTicketId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f-]{36}$/i.test(value);
}

/** The short name by which staff and the support team speak of a ticket. */
export function supportCodeFor(clientTicketId: string): string {
  return `S-${clientTicketId.replaceAll('-', '').slice(0, 6).toUpperCase()}`;
}

/** In Russian, which the support team reads, whatever language the shop speaks. */
export function renderSupportTicketText(ticket: SupportTicketPayload): string {
  const { restaurant_name, country, submitted_by_role, category } = fieldsOf(ticket.diagnostics);
  const { name, phone, email } = fieldsOf(ticket.contact);
  const codes = joined([ticket.event_code, ticket.correlation_id], ' · ');
  const lines = [
    `Заявка в поддержку Pellic · ${supportCodeFor(ticket.client_ticket_id)}`,
    `Кафе: ${joined([restaurant_name, country], ', ') || '—'}`,
    `От: ${joined([name, submitted_by_role, phone, email], ' · ') || '—'}`,
    `Раздел: ${trimmedText(category) || 'general'} · срочность: ${ticket.severity}`,
    `Тема: ${ticket.subject}`,
    '',
    ticket.message,
    '',
    codes && `Код: ${codes}`,
    `Версия ${ticket.app_version}, ${ticket.platform}`,
  ];
  return lines
    .filter((line, index) => line !== '' || lines[index - 1] !== '')
    .join('\n')
    .trim();
}

export function renderAttachmentText({ diagnostics, log_tail }: SupportTicketPayload): string | null {
  const sections = [diagnostics && JSON.stringify(diagnostics, null, 2), log_tail && `--- log ---\n${log_tail}`];
  return sections.filter(Boolean).join('\n\n') || null;
}

function joined(values: unknown[], separator: string): string {
  return values.map(trimmedText).filter(Boolean).join(separator);
}
