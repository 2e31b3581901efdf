/** Who gets a broadcast: only those who have written to the store, and a given text at most once a week. */
import { sql } from '../../../db/sql.ts';
import { ago, toDbTimestamp } from '../../../db/timestamps.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { type Fields, toNumber } from '../../../rules/fields.ts';
import { LEDGER_BALANCE } from '../../../shop/customers/wallet.ts';
import { isBlocked } from '../blocklist.ts';
import { hasInboundMessage, hasRuleMessageToPhone } from '../messages.ts';
import { buildWhatsAppTemplateContext, renderStoreTemplate, roundLoyaltyAmount } from './context.ts';
import { CUSTOMER_VISITS, IS_REACHABLE, phoneOf, type Recipient } from './recipients.ts';

const BROADCAST_REPEAT_WINDOW_MS = 7 * DAY_MS;
const DEFAULT_AUDIENCE_LIMIT = 25;
const MAX_AUDIENCE_LIMIT = 50;

type SkipReason =
  | 'invalid_phone'
  | 'duplicate_phone'
  | 'opted_out'
  | 'not_opted_in'
  | 'empty_message'
  | 'already_received'
  | 'daily_cap'
  | 'over_limit';

export interface BroadcastMessage {
  readonly phoneE164: string;
  readonly customerId: string;
  readonly body: string;
}

interface Broadcast {
  readonly template: string;
  readonly tag: string;
  /** How many more messages today's cap allows. */
  readonly allowance: number;
}

export function selectAudience(filters: Fields, { template, tag, allowance }: Broadcast) {
  const limit = Math.min(
    MAX_AUDIENCE_LIMIT,
    Math.max(1, Math.round(toNumber(filters.limit) || DEFAULT_AUDIENCE_LIMIT)),
  );
  const queue: BroadcastMessage[] = [];
  const seenPhones = new Set<string>();

  const consider = (customer: Recipient): BroadcastMessage | SkipReason => {
    const phoneE164 = phoneOf(customer);
    if (!phoneE164) return 'invalid_phone';
    if (seenPhones.has(phoneE164)) return 'duplicate_phone';
    seenPhones.add(phoneE164);
    if (isBlocked(phoneE164)) return 'opted_out';
    if (!hasInboundMessage(phoneE164)) return 'not_opted_in';
    const body = renderStoreTemplate(template, buildWhatsAppTemplateContext({ customerId: customer.id }));
    if (!body) return 'empty_message';
    if (hasRuleMessageToPhone(phoneE164, tag, ago(BROADCAST_REPEAT_WINDOW_MS))) return 'already_received';
    if (queue.length >= allowance) return 'daily_cap';
    return queue.length >= limit ? 'over_limit' : { phoneE164, customerId: customer.id, body };
  };

  const candidates = findCandidates(filters);
  const skippedReasons: Partial<Record<SkipReason, number>> = {};
  for (const candidate of candidates) {
    const verdict = consider(candidate);
    if (typeof verdict === 'string') skippedReasons[verdict] = (skippedReasons[verdict] ?? 0) + 1;
    else queue.push(verdict);
  }
  return { queue, matched: candidates.length, skippedReasons };
}

function findCandidates({ min_visits, inactive_days, min_points }: Fields): Recipient[] {
  const whole = (value: unknown) => Math.round(toNumber(value) || 0);
  const inactiveMs = whole(inactive_days) * DAY_MS;
  return sql<Recipient>(
    `SELECT c.id, c.phone, c.country_code FROM customers c
     LEFT JOIN ${CUSTOMER_VISITS} v ON v.customer_id = c.id
     LEFT JOIN (SELECT customer_id, ${LEDGER_BALANCE} AS points FROM loyalty_ledger GROUP BY customer_id) l
       ON l.customer_id = c.id
     WHERE ${IS_REACHABLE} AND COALESCE(v.visits, 0) >= @minVisits AND COALESCE(l.points, 0) >= @minPoints
       AND (@cutoff IS NULL OR v.last_visit <= @cutoff)
     ORDER BY c.created_at DESC, c.id`,
  ).all({
    minVisits: whole(min_visits),
    minPoints: roundLoyaltyAmount(toNumber(min_points)),
    cutoff: inactiveMs > 0 ? toDbTimestamp(Math.max(0, Date.now() - inactiveMs)) : null,
  });
}
