/** The numbers that asked to stop. Nothing is ever sent to one of them. */
import type { WhatsappBlocklistRow } from '../../db/rows/outboxes.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';

export function isBlocked(phoneE164: string): boolean {
  return sqlValue<1>('SELECT 1 FROM whatsapp_blocklist WHERE phone_e164 = ?').get(phoneE164) !== undefined;
}

/** A number that is listed again keeps the user who listed it first. */
export function addToBlocklist(phoneE164: string, reason: string, userId: string): void {
  sql(
    `INSERT INTO whatsapp_blocklist (phone_e164, reason, blocked_at, blocked_by_user_id) VALUES (?, ?, ?, ?)
     ON CONFLICT (phone_e164) DO UPDATE SET reason = excluded.reason, blocked_at = excluded.blocked_at`,
  ).run(phoneE164, reason, now(), userId);
}

export function listBlocklist(): WhatsappBlocklistRow[] {
  return sql<WhatsappBlocklistRow>(
    'SELECT phone_e164, reason, blocked_at, blocked_by_user_id FROM whatsapp_blocklist ORDER BY blocked_at DESC',
  ).all();
}

export function removeFromBlocklist(phoneE164: string): boolean {
  return sql('DELETE FROM whatsapp_blocklist WHERE phone_e164 = ?').run(phoneE164).changes > 0;
}
