/** Who gets a broadcast: only those who have written to the store, and a given text at most once a week. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { withTxn } from '../../../db/connection.ts';
import type { DatabaseStep } from '../../../db/maintenance/admission.ts';
import { ago, toDbTimestamp } from '../../../db/timestamps.ts';
import type { CustomerFilter } from '../../../reads/customer-visits.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { type Fields, toNumber } from '../../../rules/fields.ts';
import { batchesOf } from '../../../rules/lists.ts';
import { isBlocked } from '../blocklist.ts';
import { hasInboundMessage, hasRuleMessageToPhone } from '../messages.ts';
import { buildWhatsAppTemplateContext, renderStoreTemplate, roundLoyaltyAmount } from './context.ts';
import { findRecipient, phoneOf, type Recipient } from './recipients.ts';

const BROADCAST_REPEAT_WINDOW_MS = 7 * DAY_MS;
const DEFAULT_AUDIENCE_LIMIT = 25;
const MAX_AUDIENCE_LIMIT = 50;
/** Writing to one takes up to half a millisecond, and the tills are served between the batches. */
const CUSTOMERS_AT_ONCE = 25;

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

/** Runs the long read `reachableCustomers`. */
export type FindCustomers = (filter: CustomerFilter) => Promise<string[]>;

export async function selectAudience(
  filters: Fields,
  { template, tag, allowance }: Broadcast,
  findCustomers: FindCustomers,
  inSameDatabase: DatabaseStep,
) {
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

  let matched = 0;
  const skippedReasons: Partial<Record<SkipReason, number>> = {};
  const tally = (customerId: string) => {
    const candidate = findRecipient(customerId);
    if (!candidate) return;
    matched += 1;
    const verdict = consider(candidate);
    if (typeof verdict === 'string') skippedReasons[verdict] = (skippedReasons[verdict] ?? 0) + 1;
    else queue.push(verdict);
  };
  for (const batch of batchesOf(await findCustomers(filterOf(filters)), CUSTOMERS_AT_ONCE)) {
    // One transaction, because rendering may give many customers their card numbers.
    await inSameDatabase(() => withTxn(() => batch.forEach(tally)));
    await nextTurn();
  }
  return { queue, matched, skippedReasons };
}

function filterOf({ min_visits, inactive_days, min_points }: Fields): CustomerFilter {
  const whole = (value: unknown) => Math.round(toNumber(value) || 0);
  const inactiveMs = whole(inactive_days) * DAY_MS;
  return {
    minVisits: whole(min_visits),
    minPoints: roundLoyaltyAmount(toNumber(min_points)),
    lastVisitUntil: inactiveMs > 0 ? toDbTimestamp(Math.max(0, Date.now() - inactiveMs)) : null,
  };
}
