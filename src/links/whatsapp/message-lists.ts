import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { sql } from '../../db/sql.ts';
import { type Fields, isOneOf, isSafeInteger, toNumber } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { extractTriggerRule } from '../../rules/whatsapp/automation-config.ts';

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 200;
const NEWEST_PAGE = 'ORDER BY queued_at DESC, id DESC LIMIT @limit OFFSET @offset';

interface Reader {
  /** Inbound rows are every private message to the owner's own account. */
  readonly canReadInbox: boolean;
  readonly canViewReports: boolean;
  readonly canExportDailySales: boolean;
}

export function listMessages(query: Fields, reader: Reader) {
  const filter = {
    ...readPage(query),
    billId: readWholeNumber(query.bill_id, 0, 'bill_id must be a non-negative integer'),
    direction: isOneOf(['inbound', 'outbound'], query.direction) ? query.direction : '',
    status: typeof query.status === 'string' ? query.status : '',
    phone: typeof query.phone === 'string' ? query.phone : '',
  };
  const conditions = [
    filter.direction && 'direction = @direction',
    filter.status && 'status = @status',
    filter.phone && 'phone_e164 = @phone',
    filter.billId && 'bill_id = @billId',
    !reader.canReadInbox && "direction = 'outbound'",
    !reader.canViewReports && "kind != 'z_report'",
    !(reader.canViewReports && reader.canExportDailySales) && "kind != 'daily_sales_report'",
  ].filter(Boolean);

  const rows = sql<Omit<WhatsappMessageRow, 'external_message_id'>>(
    `SELECT id, phone_e164, bill_id, customer_id, cash_closure_id, direction, kind, status, body, error,
       queued_at, seen_at, typing_at, sent_at, delivered_at, read_at, failed_at, created_by_user_id
     FROM whatsapp_messages WHERE ${conditions.join(' AND ') || '1'} ${NEWEST_PAGE}`,
  ).all(filter);
  return rows.map((row) => ({ ...row, trigger_rule: extractTriggerRule(row.created_by_user_id) }));
}

export function listInbox(query: Fields) {
  return sql<Pick<WhatsappMessageRow, 'id' | 'phone_e164' | 'body' | 'status' | 'queued_at'>>(
    `SELECT id, phone_e164, body, status, queued_at FROM whatsapp_messages WHERE direction = 'inbound' ${NEWEST_PAGE}`,
  ).all(readPage(query));
}

function readPage(query: Fields) {
  const badLimit = `limit must be an integer between 1 and ${MAX_PAGE_SIZE}`;
  const limit = readWholeNumber(query.limit, DEFAULT_PAGE_SIZE, badLimit);
  if (limit < 1 || limit > MAX_PAGE_SIZE) refuse(400, badLimit);
  return { limit, offset: readWholeNumber(query.offset, 0, 'offset must be a non-negative integer') };
}

function readWholeNumber(value: unknown, fallback: number, refusal: string): number {
  const number = value === undefined ? fallback : toNumber(value);
  return isSafeInteger(number) && number >= 0 ? number : refuse(400, refusal);
}
