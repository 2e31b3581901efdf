/** The message table. A row holds a message's history and delivery status, and the sending limits count these rows. */
import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { isOneOf } from '../../rules/fields.ts';

export const REPORT_MESSAGE_KINDS = ['z_report', 'daily_sales_report'] as const;

const ACK_TIMEOUT_MS = 5 * MINUTE_MS;
const ACK_TIMEOUT_ERROR = 'WhatsApp never confirmed this message; it may still have been delivered.';
const SEND_TIMEOUT_ERROR = 'The message was not handed to WhatsApp in time.';

const IS_PENDING = "status IN ('queued', 'seen', 'typing')";

/** A message that was handed over and merely never confirmed may have arrived, so it is not sent again. */
export const ROW_STANDS = `(status != 'failed' OR error IS '${ACK_TIMEOUT_ERROR}')`;

/** In the order in which a message reaches them. */
export const ACKNOWLEDGED_STATUSES = ['sent', 'delivered', 'read'] as const;

const NOTE_EXTERNAL_ID = `WHEN NEW.external_message_id IS NOT NULL BEGIN
  INSERT INTO whatsapp_external_ids VALUES (NEW.external_message_id, NEW.id) ON CONFLICT DO NOTHING; END`;

/**
 * Receipts also arrive for messages that the owner writes on their own phone, and those match no row. An entry may
 * remain after its row's id has changed, so a lookup checks the row too.
 */
const EXTERNAL_IDS = {
  table: 'whatsapp_external_ids',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS whatsapp_external_ids
      (external_id TEXT, id INTEGER, PRIMARY KEY (external_id, id)) WITHOUT ROWID;
    CREATE TEMP TRIGGER IF NOT EXISTS whatsapp_external_ids_ai AFTER INSERT ON main.whatsapp_messages ${NOTE_EXTERNAL_ID};
    CREATE TEMP TRIGGER IF NOT EXISTS whatsapp_external_ids_au
      AFTER UPDATE OF external_message_id ON main.whatsapp_messages ${NOTE_EXTERNAL_ID};`,
  fill: `INSERT INTO whatsapp_external_ids
    SELECT external_message_id, id FROM whatsapp_messages WHERE external_message_id IS NOT NULL`,
};

/** The kind may come from a request; the table's own check refuses an unknown one. */
type NewMessage = Pick<WhatsappMessageRow, 'phone_e164' | 'direction' | 'status' | 'body'> & {
  kind: string;
} & Partial<Pick<WhatsappMessageRow, 'bill_id' | 'customer_id' | 'external_message_id' | 'created_by_user_id'>>;

export function isReportMessageKind(kind: string): boolean {
  return isOneOf(REPORT_MESSAGE_KINDS, kind);
}

export function recordMessageRow(message: NewMessage): number {
  return insertRow('whatsapp_messages', { ...message, queued_at: now() });
}

export function updateMessageRow(id: number, changes: Partial<WhatsappMessageRow>): void {
  updateRow<WhatsappMessageRow>('whatsapp_messages', id, changes);
}

export function findMessage(id: number, direction: WhatsappMessageRow['direction']): WhatsappMessageRow | undefined {
  return sql<WhatsappMessageRow>('SELECT * FROM whatsapp_messages WHERE id = ? AND direction = ?').get(id, direction);
}

export function findMessageByExternalId(externalId: string): WhatsappMessageRow | undefined {
  ensureTempIndex(EXTERNAL_IDS);
  return sql<WhatsappMessageRow>(
    `SELECT * FROM whatsapp_messages
     WHERE id IN (SELECT id FROM whatsapp_external_ids WHERE external_id = @externalId)
       AND external_message_id = @externalId
     ORDER BY id DESC LIMIT 1`,
  ).get({ externalId });
}

/** Receipts may arrive out of order. A receipt never lowers the status, and it implies the steps before it. */
export function advanceStatus(row: WhatsappMessageRow, acknowledged: (typeof ACKNOWLEDGED_STATUSES)[number]): void {
  const rankOf = (status: string) =>
    isOneOf(ACKNOWLEDGED_STATUSES, status) ? ACKNOWLEDGED_STATUSES.indexOf(status) : -1;
  const changes: Partial<WhatsappMessageRow> = row.error === ACK_TIMEOUT_ERROR ? { error: null, failed_at: null } : {};
  changes.status = rankOf(row.status) > rankOf(acknowledged) ? row.status : acknowledged;
  for (const step of ACKNOWLEDGED_STATUSES.slice(0, rankOf(acknowledged) + 1)) {
    changes[`${step}_at`] = row[`${step}_at`] ?? now();
  }
  updateMessageRow(row.id, changes);
}

/** Fails the outbound messages that have made no progress since before the cut-off, and counts them. */
export function sweepUnacknowledgedMessages(cutoff = Date.now() - ACK_TIMEOUT_MS): number {
  return sql(
    `UPDATE whatsapp_messages
     SET status = 'failed', failed_at = ?, error = CASE WHEN external_message_id IS NULL THEN ? ELSE ? END
     WHERE direction = 'outbound' AND ${IS_PENDING} AND COALESCE(typing_at, seen_at, queued_at) < ?`,
  ).run(now(), SEND_TIMEOUT_ERROR, ACK_TIMEOUT_ERROR, toDbTimestamp(cutoff)).changes;
}

/** Starts a failed row over. Of two concurrent claims only one is true. */
export function claimFailedMessage(id: number): boolean {
  const claim = sql(
    `UPDATE whatsapp_messages SET status = 'queued', queued_at = ?,
       error = NULL, failed_at = NULL, external_message_id = NULL, seen_at = NULL, typing_at = NULL
     WHERE id = ? AND direction = 'outbound' AND status = 'failed'`,
  );
  return claim.run(now(), id).changes > 0;
}

/** Leaves alone a row that has been acknowledged or has failed already. */
export function failPendingMessage(id: number, error: string): void {
  const fail = `UPDATE whatsapp_messages SET status = 'failed', error = ?, failed_at = ? WHERE id = ? AND ${IS_PENDING}`;
  sql(fail).run(error, now(), id);
}

/** Fails a pending row, or one that only ran out of time waiting for the server. False for any other. */
export function failUnconfirmedMessage(id: number, error: string): boolean {
  const fail = sql(
    `UPDATE whatsapp_messages SET status = 'failed', error = ?, failed_at = ?
     WHERE id = ? AND (${IS_PENDING} OR error = ?)`,
  );
  return fail.run(error, now(), id, ACK_TIMEOUT_ERROR).changes > 0;
}

/** With no `since`, at any time. */
export function hasInboundMessage(phoneE164: string, since = ''): boolean {
  return exists("phone_e164 = ? AND queued_at >= ? AND direction = 'inbound'", phoneE164, since);
}

export function hasRuleMessageForBill(billId: number, creator: string): boolean {
  return exists(`bill_id = ? AND created_by_user_id = ? AND ${ROW_STANDS}`, billId, creator);
}

/** From then until now: a later date comes from a clock that was wrong. */
export function hasRuleMessageToPhone(phoneE164: string, creator: string, since: string): boolean {
  return exists(
    `phone_e164 = ? AND queued_at BETWEEN ? AND ? AND created_by_user_id = ? AND ${ROW_STANDS}`,
    phoneE164,
    since,
    now(),
    creator,
  );
}

/** The checks of a split order are one visit. */
export function hasNthVisitMessageForOrder(billId: number, orderId: number, customerId: string): boolean {
  const creator = 'rule:nth_visit';
  const ofOrder = `bill_id IN (SELECT id FROM bills WHERE order_id = ?) AND customer_id = ? AND created_by_user_id = ?`;
  return hasRuleMessageForBill(billId, creator) || exists(`${ofOrder} AND ${ROW_STANDS}`, orderId, customerId, creator);
}

function exists(condition: string, ...values: (string | number)[]): boolean {
  return sqlValue<1>(`SELECT 1 FROM whatsapp_messages WHERE ${condition} LIMIT 1`).get(...values) !== undefined;
}
