/** The owner's Z summary after a day or shift close: one attempt a closure, and only a person ever retries it. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { creatorTag, ruleOf } from '../../rules/whatsapp/automation-config.ts';
import { findClosure } from '../../shop/closing/closure-store.ts';
import { parseStorePhone } from '../../shop/customers/records.ts';
import { releaseClaimedRow, sendClaimedRow } from './follow-up.ts';
import { logFailure } from './log.ts';
import { findMessage } from './messages.ts';
import { sendFailed, type WhatsAppSendResult } from './send-request.ts';
import { getAutomationConfig } from './settings.ts';
import { isMessagingOn } from './state.ts';
import { trackWhatsAppWork } from './work.ts';
import { formatStoredZReportWhatsAppMessage } from './z-report-text.ts';

const NOT_SENT = 'Automatic Z-report was not sent.';

type SkipReason =
  | 'invalid_closure'
  | 'offline_mode'
  | 'feature_off'
  | 'rule_disabled'
  | 'phone_required'
  | 'invalid_phone'
  | 'not_day_close'
  | 'duplicate_closure'
  | 'not_found';

type TriggerResult = WhatsAppSendResult | { ok: false; skipped: true; reason: SkipReason };

/** For the day close's own transaction, so that the row commits or rolls back with the closure. */
export function claimDayCloseZReportAttempt(closureId: number) {
  const row = claimRow(closureId);
  return typeof row === 'string' ? null : { messageId: row.id, phoneE164: row.phone_e164, body: row.body };
}

/** Sends on the claimed row, or claims one first. Never fails: a failure is in the result and in the row. */
export function triggerDayCloseZReport(closureId: number, claimedId: number | null = null): Promise<TriggerResult> {
  return trackWhatsAppWork(dispatch(closureId, claimedId));
}

async function dispatch(closureId: number, claimedId: number | null): Promise<TriggerResult> {
  const inSameDatabase = bindToDatabase();
  const release = () => claimedId && releaseClaimedRow(claimedId, NOT_SENT, inSameDatabase);
  try {
    // The close is answered first.
    await nextTurn();
    const row = await inSameDatabase(() => (claimedId ? findClaimedRow(closureId, claimedId) : claimRow(closureId)));
    if (typeof row === 'string') {
      await release();
      return { ok: false, skipped: true, reason: row };
    }
    return await sendClaimedRow(row, {
      onFault: (error) => logFailure('warn', 'day_close_z_report_send_error', error, { closureId, messageId: row.id }),
    });
  } catch (error) {
    await release();
    logFailure('error', 'day_close_z_report_error', error, { closureId });
    return sendFailed(error, 'Failed to dispatch day-close Z report');
  }
}

function findClaimedRow(closureId: number, messageId: number): WhatsappMessageRow | SkipReason {
  if (!isClosureId(closureId)) return 'invalid_closure';
  const row = findMessage(messageId, 'outbound');
  return row?.cash_closure_id === closureId && row.kind === 'z_report' ? row : 'not_found';
}

/** The unique index, not an earlier read, decides between two claims of one closure. */
function claimRow(closureId: number): WhatsappMessageRow | SkipReason {
  if (!isClosureId(closureId)) return 'invalid_closure';
  if (isOfflineMode()) return 'offline_mode';
  if (!isMessagingOn()) return 'feature_off';
  const rule = ruleOf(getAutomationConfig(), 'z_report_day_close');
  if (!rule.enabled) return 'rule_disabled';
  if (!rule.recipientPhone) return 'phone_required';
  const recipient = parseStorePhone(rule.recipientPhone);
  if (!recipient) return 'invalid_phone';
  const closure = findClosure(closureId);
  if (!closure) return 'not_day_close';

  const claimed = sql<WhatsappMessageRow>(
    `INSERT OR IGNORE INTO whatsapp_messages
       (phone_e164, direction, kind, status, body, queued_at, created_by_user_id, cash_closure_id)
     VALUES (?, 'outbound', 'z_report', 'queued', ?, ?, ?, ?) RETURNING *`,
  ).get(recipient.e164, formatStoredZReportWhatsAppMessage(closure), now(), creatorTag(rule.trigger), closureId);
  return claimed ?? 'duplicate_closure';
}

function isClosureId(id: number): boolean {
  return Number.isInteger(id) && id > 0;
}
