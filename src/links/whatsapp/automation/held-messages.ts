/** Stamp-card messages that fall into quiet hours are held, and sent by the sweep once those end. */
import { bindToDatabase, type DatabaseStep } from '../../../db/maintenance/admission.ts';
import type { WhatsappDeferredSendRow } from '../../../db/rows/outboxes.ts';
import { insertRow, JSON_LIST, sql, sqlValue } from '../../../db/sql.ts';
import { now, toDbTimestamp } from '../../../db/timestamps.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { creatorTag } from '../../../rules/whatsapp/automation-config.ts';
import { findBill } from '../../../shop/billing/records.ts';
import { findCustomer } from '../../../shop/customers/records.ts';
import { isBlocked } from '../blocklist.ts';
import { quietHoursEndAt } from '../limits.ts';
import { logWhatsApp } from '../log.ts';
import { hasRuleMessageForBill } from '../messages.ts';
import { sendMessage } from '../send.ts';
import { STOP_REASONS, type WhatsAppSendResult } from '../send-request.ts';
import { isWhatsAppTerminal } from '../state.ts';

const DEFERRED_SEND_MAX_AGE_MS = DAY_MS;
const DEFERRED_SEND_BATCH = 25;

export type StampRule = 'stamp_progress' | 'stamp_gift_ready' | 'stamp_gift_used';

type StampMessage = Omit<WhatsappDeferredSendRow, 'id' | 'not_before' | 'created_at'>;

export async function sendOrDeferStampMessage(
  message: StampMessage & { rule_key: StampRule },
): Promise<WhatsAppSendResult & { deferredUntil?: string }> {
  const inSameDatabase = bindToDatabase();
  const result = await sendStampMessage(message);
  if (result.ok || result.reason !== 'quiet_hours') return result;
  return inSameDatabase(() => {
    const deferredUntil = quietHoursEndAt();
    insertRow<WhatsappDeferredSendRow>('whatsapp_deferred_sends', {
      ...message,
      not_before: deferredUntil,
      created_at: now(),
    });
    return { ...result, deferredUntil };
  });
}

export function hasDeferredSend(billIds: readonly number[], ruleKey: StampRule): boolean {
  const held = sqlValue<1>(`SELECT 1 FROM whatsapp_deferred_sends WHERE rule_key = ? AND bill_id IN ${JSON_LIST}`);
  return held.get(ruleKey, JSON.stringify(billIds)) !== undefined;
}

/** Gives the number of held messages that were handed to WhatsApp. */
export async function sendDueDeferredMessages(time: number, inSameDatabase: DatabaseStep): Promise<number> {
  let sent = 0;
  for (const row of await inSameDatabase(() => takeDueRows(time))) {
    if (isWhatsAppTerminal()) break;
    const obsolete = await inSameDatabase(() => reasonToDrop(row));
    if (obsolete) {
      await inSameDatabase(() => drop(row, 'info', obsolete));
      continue;
    }
    const result = await sendStampMessage(row);
    if (result.ok) {
      sent += 1;
      await inSameDatabase(() => remove(row));
    } else if (isOneOf(STOP_REASONS, result.reason)) break;
    else if (result.reason !== 'rate_limited') await inSameDatabase(() => drop(row, 'warn', result.reason));
  }
  return sent;
}

function takeDueRows(time: number): WhatsappDeferredSendRow[] {
  const expiry = toDbTimestamp(time - DEFERRED_SEND_MAX_AGE_MS);
  const count = sql('DELETE FROM whatsapp_deferred_sends WHERE not_before < ?').run(expiry).changes;
  if (count > 0) logWhatsApp('warn', 'deferred_send_expired', { count });
  return sql<WhatsappDeferredSendRow>(
    'SELECT * FROM whatsapp_deferred_sends WHERE not_before <= ? ORDER BY not_before, id LIMIT ?',
  ).all(toDbTimestamp(time), DEFERRED_SEND_BATCH);
}

function reasonToDrop({ customer_id, bill_id, rule_key, phone_e164 }: StampMessage): string | undefined {
  if (customer_id && findCustomer(customer_id)?.is_active !== 1) return 'customer_inactive';
  // A refunded bill no longer carries the stamps that the message speaks of.
  if (bill_id && findBill(bill_id)?.payment_status !== 'paid') return 'bill_not_paid';
  if (bill_id && hasRuleMessageForBill(bill_id, creatorTag(rule_key))) return 'already_sent';
  return isBlocked(phone_e164) ? 'blocked' : undefined;
}

function sendStampMessage({ phone_e164, body, bill_id, customer_id, rule_key }: StampMessage) {
  const about = { billId: bill_id, customerId: customer_id };
  return sendMessage({ phoneE164: phone_e164, body, ...about, kind: 'auto_followup', userId: creatorTag(rule_key) });
}

function drop(row: WhatsappDeferredSendRow, level: 'info' | 'warn', reason: string): void {
  remove(row);
  logWhatsApp(level, 'deferred_send_dropped', { id: row.id, rule: row.rule_key, reason });
}

function remove({ id }: WhatsappDeferredSendRow): void {
  sql('DELETE FROM whatsapp_deferred_sends WHERE id = ?').run(id);
}
