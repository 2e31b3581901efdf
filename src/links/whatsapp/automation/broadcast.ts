/** One template to many customers, slowly: WhatsApp bans an account that sends in bulk. */
import { createHash } from 'node:crypto';
import { bindToDatabase, type DatabaseStep } from '../../../db/maintenance/admission.ts';
import { getSettingValue, upsertSetting } from '../../../db/settings/settings-store.ts';
import { one, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { dayBoundsInTimezone, localDateInTimezone } from '../../../rules/business-date.ts';
import { type Fields, fieldsOf, isOneOf, parseJson, toNumber } from '../../../rules/fields.ts';
import { creatorTag, templateBody } from '../../../rules/whatsapp/automation-config.ts';
import { getRegionalSnapshot } from '../../../shop/settings/regional.ts';
import { isBlocked } from '../blocklist.ts';
import { isCurrentlyQuietHours, skipsDelays } from '../limits.ts';
import { logFailure, logWhatsApp } from '../log.ts';
import { sendMessage } from '../send.ts';
import { failure, refusal, STOP_REASONS } from '../send-request.ts';
import { getAutomationConfig } from '../settings.ts';
import { connectedSocket, isMessagingOn } from '../state.ts';
import { randomBetween } from '../timing.ts';
import { abortableDelay, ignore, isCancelled, trackWhatsAppWork, workSignal } from '../work.ts';
import { type BroadcastMessage, type FindCustomers, selectAudience } from './broadcast-audience.ts';

const LAST_BROADCAST_SETTING_KEY = 'whatsapp_last_broadcast';
const BROADCAST_DAILY_CAP = 150;
const BROADCAST_GAP_MIN_MS = 30_000;
const BROADCAST_GAP_MAX_MS = 90_000;
const FINGERPRINT_LENGTH = 12;

interface BroadcastSummary {
  startedAt: string;
  /** Null while it runs. Stays null if the register restarts before it finishes. */
  finishedAt: string | null;
  queued: number;
  sent: number;
  failed: number;
  stopReason: string | null;
}

let isBroadcasting = false;

/** Answers as soon as the queue is built; the sending outlives the request. */
export async function runBroadcast(request: Fields, findCustomers: FindCustomers) {
  const dryRun = request.dry_run === true;
  const config = getAutomationConfig();
  const template = templateBody(config, request.template_id)?.trim();
  if (!template) return failure('body_required', 'Template body required');
  if (!isMessagingOn()) return refusal('feature_off');
  if (!dryRun && !connectedSocket()) return refusal('not_connected');
  if (isCurrentlyQuietHours(config.safety)) {
    return failure(
      'quiet_hours',
      'Quiet hours are on right now, so a broadcast cannot be sent. Try again after quiet hours end.',
    );
  }
  if (!dryRun && isBroadcasting) return failure('broadcast_running', 'A broadcast is already being sent.');

  // The rendered text differs for each customer, so the tag is used to tell that a number has had this template.
  const tag = creatorTag(`broadcast:${createHash('sha1').update(template).digest('hex').slice(0, FINGERPRINT_LENGTH)}`);
  const allowance = Math.max(0, BROADCAST_DAILY_CAP - broadcastsSentToday());
  const inSameDatabase = bindToDatabase();
  const selection = selectAudience(request, { template, tag, allowance }, findCustomers, inSameDatabase);
  if (!dryRun) {
    isBroadcasting = true;
    const sending = selection.then(({ queue }) => broadcast(queue, tag, inSameDatabase)).catch(ignore);
    void trackWhatsAppWork(
      sending.finally(() => {
        isBroadcasting = false;
      }),
    );
  }

  const { queue, matched, skippedReasons } = await selection;
  const queued = queue.length;
  return {
    ok: true,
    dryRun,
    matched,
    queued,
    skipped: matched - queued,
    skippedReasons,
    dailyCapRemaining: allowance,
  } as const;
}

export function getLastBroadcast(): BroadcastSummary | null {
  const stored = fieldsOf(parseJson(getSettingValue(LAST_BROADCAST_SETTING_KEY)));
  if (typeof stored.startedAt !== 'string') return null;
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  const count = (value: unknown) => toNumber(value) || 0;
  return {
    startedAt: stored.startedAt,
    finishedAt: text(stored.finishedAt),
    queued: count(stored.queued),
    sent: count(stored.sent),
    failed: count(stored.failed),
    stopReason: text(stored.stopReason),
  };
}

/** Failed ones count too. */
function broadcastsSentToday(): number {
  const { timezone } = getRegionalSnapshot();
  const [midnight] = dayBoundsInTimezone(localDateInTimezone(Date.now(), timezone), timezone);
  const count = sqlValue<number>(
    `SELECT COUNT(*) FROM whatsapp_messages
     WHERE direction = 'outbound' AND created_by_user_id GLOB 'rule:broadcast*' AND queued_at BETWEEN ? AND ?`,
  );
  return one(count.get(midnight, now()));
}

async function broadcast(queue: BroadcastMessage[], tag: string, inSameDatabase: DatabaseStep): Promise<void> {
  if (queue.length === 0) return;
  const signal = workSignal();
  const summary: BroadcastSummary = {
    startedAt: now(),
    finishedAt: null,
    queued: queue.length,
    sent: 0,
    failed: 0,
    stopReason: null,
  };
  await writeSummary(summary, inSameDatabase);
  try {
    summary.stopReason = await sendBroadcastQueue(queue, tag, summary, signal, inSameDatabase);
  } catch (error) {
    summary.stopReason = isCancelled(signal) ? 'aborted' : 'error';
    if (!isCancelled(signal)) logFailure('error', 'broadcast_failed', error);
  }
  await writeSummary({ ...summary, finishedAt: now() }, inSameDatabase);
  const { queued, sent, failed, stopReason } = summary;
  logWhatsApp(stopReason ? 'warn' : 'info', 'broadcast_finished', { queued, sent, failed, stopReason });
}

/** Counts into the summary, and gives the reason for which it stopped early. */
async function sendBroadcastQueue(
  queue: BroadcastMessage[],
  tag: string,
  summary: BroadcastSummary,
  signal: AbortSignal,
  inSameDatabase: DatabaseStep,
) {
  for (const [index, message] of queue.entries()) {
    if (!isMessagingOn()) return 'feature_off';
    if (!connectedSocket()) return 'not_connected';
    if (index > 0) await abortableDelay(broadcastGapMs(), signal);
    if ((await inSameDatabase(broadcastsSentToday)) >= BROADCAST_DAILY_CAP) return 'daily_cap';
    if (await inSameDatabase(() => isBlocked(message.phoneE164))) continue;

    const result = await sendMessage({ ...message, kind: 'auto_followup', userId: tag });
    summary[result.ok ? 'sent' : 'failed'] += 1;
    if (!result.ok && isOneOf(STOP_REASONS, result.reason)) return result.reason;
  }
  return null;
}

function broadcastGapMs(): number {
  return skipsDelays() ? 0 : randomBetween(BROADCAST_GAP_MIN_MS, BROADCAST_GAP_MAX_MS);
}

function writeSummary(summary: BroadcastSummary, inSameDatabase: DatabaseStep): Promise<void> {
  return inSameDatabase(() => upsertSetting(LAST_BROADCAST_SETTING_KEY, JSON.stringify(summary))).catch(
    (error: unknown) => logFailure('error', 'broadcast_summary_write_failed', error),
  );
}
