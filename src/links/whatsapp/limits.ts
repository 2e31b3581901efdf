/** How often and when a number may be written to. WhatsApp bans a linked device that behaves like a machine. */
import { one, sqlValue } from '../../db/sql.ts';
import { ago, now } from '../../db/timestamps.ts';
import { envFlag } from '../../platform/environment.ts';
import { wallTimeAt } from '../../rules/business-date.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../rules/durations.ts';
import { isOneOf } from '../../rules/fields.ts';
import type { WhatsAppSafety } from '../../rules/whatsapp/automation-config.ts';
import { isTimeWithinQuietHours, nextTimeOfDay } from '../../rules/whatsapp/quiet-hours.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { isReportMessageKind, REPORT_MESSAGE_KINDS } from './messages.ts';
import { refusal, type SendFailure, type WhatsAppSendRequest } from './send-request.ts';
import { getAutomationConfig } from './settings.ts';
import { isWhatsAppTerminal, type RecentBody, service, setBounded, setLastError, setTimer } from './state.ts';
import { after, randomBetween } from './timing.ts';

const RATE_LIMIT_MAX_PER_HOUR = 4;
const RATE_LIMIT_MIN_GAP_MS = 30_000;
const CONVERSATION_MAX_PER_HOUR = 20;
const CONVERSATION_MIN_GAP_MS = 2000;
const CONVERSATION_TYPING_MS = 1000;
const BODY_REPEAT_WINDOW_MS = 10 * MINUTE_MS;
const RECENT_BODIES_PER_PHONE_MAX = 10;
const LAST_SEND_PHONES_MAX = 1000;
const TYPING_MIN_MS = 800;
const TYPING_MAX_PER_100_CHARS_MS = 4000;
const FAST_TYPING_MS = 5;
const COOLDOWN_MS = 5 * MINUTE_MS;
const RATE_LIMITED_STATUS_CODES: ReadonlySet<unknown> = new Set([429]);

/** The receipt, and messages sent at most once a year or per full card. The cap neither blocks nor counts them. */
const WEEKLY_CAP_EXEMPT = ['rule:after_payment', 'rule:birthday', 'rule:stamp_gift_ready', 'rule:stamp_gift_used'];
/** Whoever has just paid at the till is awake. */
const QUIET_HOURS_EXEMPT = ['rule:after_payment', 'rule:points_threshold', 'rule:nth_visit'];

/** What is dated later than now was sent while the clock was wrong, and would count until that day has passed. */
const OUTBOUND_IN_WINDOW = `whatsapp_messages
  WHERE phone_e164 = @phoneE164 AND queued_at BETWEEN @since AND @now AND direction = 'outbound' AND id IS NOT @ownRow`;

export function skipsDelays(): boolean {
  return envFlag('MIREL_WHATSAPP_FAST_DELAY');
}

function isAutomated({ kind, userId }: WhatsAppSendRequest): boolean {
  return !isReportMessageKind(kind) && (kind === 'auto_followup' || userId?.startsWith('rule:') === true);
}

export function automationRefusal(request: WhatsAppSendRequest): SendFailure | undefined {
  if (!isAutomated(request)) return undefined;
  const { safety } = getAutomationConfig();
  if (!isOneOf(QUIET_HOURS_EXEMPT, request.userId) && isCurrentlyQuietHours(safety)) return refusal('quiet_hours');
  if (!isOneOf(WEEKLY_CAP_EXEMPT, request.userId) && isOverWeeklyAutomatedCap(request, safety.maxPerCustomerPerWeek)) {
    return refusal('weekly_cap');
  }
  return undefined;
}

export function isCurrentlyQuietHours({ quietHoursEnabled, quietHoursStart, quietHoursEnd }: WhatsAppSafety): boolean {
  if (!quietHoursEnabled) return false;
  const storeClock = new Date(wallTimeAt(Date.now(), getRegionalSnapshot().timezone)).toISOString().slice(11, 16);
  return isTimeWithinQuietHours(storeClock, quietHoursStart, quietHoursEnd);
}

export function quietHoursEndAt(): string {
  return nextTimeOfDay(getAutomationConfig().safety.quietHoursEnd, Date.now(), getRegionalSnapshot().timezone);
}

function isOverWeeklyAutomatedCap(request: WhatsAppSendRequest, cap: number): boolean {
  const count = sqlValue<number>(
    `SELECT COUNT(*) FROM ${OUTBOUND_IN_WINDOW}
       AND kind NOT IN (SELECT value FROM json_each(@reports))
       AND (kind = 'auto_followup' OR created_by_user_id GLOB 'rule:*')
       AND COALESCE(created_by_user_id, '') NOT IN (SELECT value FROM json_each(@exempt))`,
  ).get({
    ...windowOf(request, 7 * DAY_MS),
    reports: JSON.stringify(REPORT_MESSAGE_KINDS),
    exempt: JSON.stringify(WEEKLY_CAP_EXEMPT),
  });
  return one(count) >= cap;
}

export function isOverHourlyLimit(request: WhatsAppSendRequest, isConversation: boolean): boolean {
  const count = sqlValue<number>(`SELECT COUNT(*) FROM ${OUTBOUND_IN_WINDOW}`).get(windowOf(request, HOUR_MS));
  return one(count) >= (isConversation ? CONVERSATION_MAX_PER_HOUR : RATE_LIMIT_MAX_PER_HOUR);
}

function windowOf({ phoneE164, preclaimedMessageId }: WhatsAppSendRequest, ms: number) {
  return { phoneE164, since: ago(ms), now: now(), ownRow: preclaimedMessageId ?? null };
}

/** The time left until this number may get another message. Zero for rules, as one payment may trigger several. */
export function remainingGapMs(request: WhatsAppSendRequest, isConversation: boolean): number {
  const last = service.lastSendByPhone.get(request.phoneE164);
  if (last === undefined || last > Date.now() || isAutomated(request) || skipsDelays()) return 0;
  return Math.max(0, last + (isConversation ? CONVERSATION_MIN_GAP_MS : RATE_LIMIT_MIN_GAP_MS) - Date.now());
}

export function recordHandOff(phoneE164: string): void {
  setBounded(service.lastSendByPhone, phoneE164, Date.now(), LAST_SEND_PHONES_MAX);
}

export function isRepeatedBody({ phoneE164, body }: WhatsAppSendRequest): boolean {
  return recentBodiesOf(phoneE164).some((recent) => recent.body === body);
}

/** Only a text that went out is remembered, so one that failed can be sent again at once. */
export function rememberBody(phoneE164: string, sent: RecentBody): void {
  service.recentBodies.set(phoneE164, [...recentBodiesOf(phoneE164), sent].slice(-RECENT_BODIES_PER_PHONE_MAX));
}

/** For a text that went out and was then rejected. */
export function forgetBody(phoneE164: string, body: string): void {
  const others = recentBodiesOf(phoneE164).filter((recent) => recent.body !== body);
  service.recentBodies.set(phoneE164, others);
}

function recentBodiesOf(phoneE164: string): RecentBody[] {
  const since = Date.now() - BODY_REPEAT_WINDOW_MS;
  return service.recentBodies.get(phoneE164)?.filter(({ at }) => at >= since && at <= Date.now()) ?? [];
}

export function typingTimeMs(body: string, isConversation: boolean): number {
  if (skipsDelays()) return FAST_TYPING_MS;
  if (isConversation) return CONVERSATION_TYPING_MS;
  const hundreds = Math.ceil(body.length / 100);
  return randomBetween(TYPING_MIN_MS * hundreds, TYPING_MAX_PER_100_CHARS_MS * hundreds);
}

export function isCoolingDown(): boolean {
  return service.cooldownUntil !== null && Date.parse(service.cooldownUntil) > Date.now();
}

/** Pauses all sending when the code of a refusal says that WhatsApp has throttled the account. */
export function coolDownIfThrottled(code: number | undefined): void {
  if (!RATE_LIMITED_STATUS_CODES.has(code) || isWhatsAppTerminal()) return;
  service.cooldownUntil = new Date(Date.now() + COOLDOWN_MS).toISOString();
  setLastError('Send rate-limited by WhatsApp (429). Cooling down for 5 minutes.', 'rate_limited');
  const end = () => {
    service.cooldownUntil = null;
  };
  setTimer('cooldown', after(COOLDOWN_MS, end));
}
