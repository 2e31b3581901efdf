/** The time-based rules: who should get each one now, and with what message. */
import type { DatabaseStep } from '../../../db/maintenance/admission.ts';
import type { CustomerRow } from '../../../db/rows/customers.ts';
import { sql, sqlValue } from '../../../db/sql.ts';
import { toDbTimestamp } from '../../../db/timestamps.ts';
import { MAY_BE_WRITTEN_TO } from '../../../reads/customer-visits.ts';
import { runRead } from '../../../reads/pool.ts';
import type { ReadResult } from '../../../reads/protocol.ts';
import { DAY_MS, HOUR_MS } from '../../../rules/durations.ts';
import {
  creatorTag,
  ruleOf,
  type Trigger,
  templateBody,
  type WhatsAppAutomationConfig,
} from '../../../rules/whatsapp/automation-config.ts';
import { celebratedDates, isBirthdayGiftEligible } from '../../../rules/whatsapp/birthday-window.ts';
import { getRegionalSnapshot } from '../../../shop/settings/regional.ts';
import { logFailure } from '../log.ts';
import { ROW_STANDS } from '../messages.ts';
import { getAutomationConfig } from '../settings.ts';
import { workSignal } from '../work.ts';
import { grantBirthdayGift, revokeBirthdayGift } from './birthday-gift.ts';

const SWEEP_MAX_FAILED_RETRIES = 3;
const FEEDBACK_LOOK_BACK_MS = 7 * DAY_MS;
/** What a guest pays within this time belongs to one visit. */
const SAME_VISIT_MS = 12 * HOUR_MS;
const BIRTHDAY_REPEAT_WINDOW_MS = 300 * DAY_MS;

export interface Offer {
  readonly templateBody: string | undefined;
  /** Takes back what the message promises, when it does not go out. Never fails. */
  withdraw?(): void;
}

export interface Target {
  /** The key under which a refused recipient is skipped for a while. */
  readonly key: string;
  readonly customerId: string;
  readonly billId?: number;
  /** Called just before the message is written. */
  offer(): Offer;
}

export type Campaign = (config: WhatsAppAutomationConfig, time: number) => Target[];

/** True when one of the rule's messages for a target counts as sent, or too many of them have failed. */
const IS_DEALT_WITH = `(TOTAL(${ROW_STANDS}) > 0 OR TOTAL(status = 'failed') >= ${SWEEP_MAX_FAILED_RETRIES})`;

const CUSTOMERS_DEALT_WITH = `SELECT customer_id FROM whatsapp_messages
  WHERE created_by_user_id = @creator AND queued_at >= @since AND customer_id IS NOT NULL
  GROUP BY customer_id HAVING ${IS_DEALT_WITH}`;

/** In two halves, so that each is read from an index and the years before cost nothing. */
const BILLS_IN_FEEDBACK_WINDOW = `(
  SELECT id, order_id, customer_id, payment_status, paid_at FROM bills WHERE paid_at BETWEEN @floor AND @until
  UNION ALL
  SELECT id, order_id, customer_id, payment_status, created_at FROM bills
  WHERE payment_status = 'paid' AND paid_at IS NULL AND created_at BETWEEN @floor AND @until)`;

function plainOffer(config: WhatsAppAutomationConfig, trigger: Trigger): Offer {
  return { templateBody: templateBody(config, ruleOf(config, trigger).templateId) };
}

/**
 * Asks about a guest's newest bill only, and not about an older one when that is refunded. A later visit does not count yet,
 * or a rule that waits for a day would never reach a guest who comes daily.
 */
export const feedbackTargets: Campaign = (config, time) => {
  const { trigger, delayHours } = ruleOf(config, 'feedback_delay');
  const due = time - delayHours * HOUR_MS;
  const rows = sql<{ billId: number; customerId: string }>(
    `SELECT billId, customerId FROM (
       SELECT p.id AS billId, c.id AS customerId, p.payment_status, p.paid_at,
         ROW_NUMBER() OVER (PARTITION BY c.id ORDER BY p.paid_at DESC, p.id DESC) AS place
       FROM ${BILLS_IN_FEEDBACK_WINDOW} p
       LEFT JOIN orders o ON o.id = p.order_id CROSS JOIN customers c ON c.id = COALESCE(p.customer_id, o.customer_id)
       WHERE ${MAY_BE_WRITTEN_TO})
     WHERE place = 1 AND payment_status = 'paid' AND paid_at <= @due
       AND NOT (SELECT ${IS_DEALT_WITH} FROM whatsapp_messages WHERE bill_id = billId AND created_by_user_id = @creator)
     ORDER BY paid_at DESC, billId DESC`,
  ).all({
    floor: toDbTimestamp(due - FEEDBACK_LOOK_BACK_MS),
    due: toDbTimestamp(due),
    until: toDbTimestamp(due + SAME_VISIT_MS),
    creator: creatorTag(trigger),
  });
  const offer = () => plainOffer(config, trigger);
  return rows.map((row) => ({ key: `feedback:${row.billId}`, ...row, offer }));
};

function winbackCutoff(config: WhatsAppAutomationConfig, time: number): string {
  return toDbTimestamp(time - ruleOf(config, 'winback').inactiveDays * DAY_MS);
}

/**
 * Nobody while the rule is off, or when the service stops meanwhile. Every paid bill counts, so this is a long read:
 * maintenance cancels it, and with it the sweep.
 */
export async function findAbsentCustomers(time: number, inSameDatabase: DatabaseStep): Promise<string[]> {
  const signal = workSignal();
  // Wrapped, or the database would count as in use for as long as the read takes.
  const { reading } = await inSameDatabase(() => {
    const config = getAutomationConfig();
    const read = { name: 'absentCustomers', args: [winbackCutoff(config, time)] } as const;
    return { reading: ruleOf(config, 'winback').enabled ? runRead(() => read, signal) : [] };
  });
  try {
    return (await reading) as ReadResult<'absentCustomers'>;
  } catch (error) {
    if (signal.aborted) return [];
    throw error;
  }
}

/** A customer who stays away is reminded again only when the last reminder is `inactiveDays` old. */
export function winbackTargets(absentCustomers: readonly string[]): Campaign {
  return (config, time) => {
    const { trigger } = ruleOf(config, 'winback');
    const messages = { creator: creatorTag(trigger), since: winbackCutoff(config, time) };
    const dealtWith = new Set(sqlValue<string>(CUSTOMERS_DEALT_WITH).all(messages));
    const offer = () => plainOffer(config, trigger);
    return absentCustomers
      .filter((id) => !dealtWith.has(id))
      .map((customerId) => ({ key: `winback:${customerId}`, customerId, offer }));
  };
}

export const birthdayTargets: Campaign = (config, time) => {
  const { trigger, birthdayGift } = ruleOf(config, 'birthday');
  const { timezone } = getRegionalSnapshot();
  const customers = sql<CustomerRow & { celebrated: string }>(
    `SELECT c.*, day.value AS celebrated FROM customers c JOIN json_each(@dates) day ON day.key = substr(c.birthday, 6, 5)
     WHERE ${MAY_BE_WRITTEN_TO} AND c.id NOT IN (${CUSTOMERS_DEALT_WITH}) ORDER BY c.id`,
  ).all({
    dates: JSON.stringify(Object.fromEntries(celebratedDates(time, timezone))),
    since: toDbTimestamp(time - BIRTHDAY_REPEAT_WINDOW_MS),
    creator: creatorTag(trigger),
  });
  return customers.map((customer) => {
    const { id, created_at, birthday_set_at, celebrated } = customer;
    const getsGift = birthdayGift && isBirthdayGiftEligible(created_at, birthday_set_at, celebrated, timezone);
    const offer = () => (getsGift && giftOffer(config, id, celebrated.slice(0, 4))) || plainOffer(config, trigger);
    return { key: `birthday:${id}`, customerId: id, offer };
  });
};

/** The gift is on the card before the greeting promises it. */
function giftOffer(config: WhatsAppAutomationConfig, customerId: string, year: string): Offer | undefined {
  const greeting = { templateBody: templateBody(config, ruleOf(config, 'birthday').giftTemplateId) };
  const withdraw = () => {
    try {
      revokeBirthdayGift(customerId, year);
    } catch (error) {
      logFailure('error', 'birthday_gift_revoke_failed', error, { customerId });
    }
  };
  try {
    const grant = grantBirthdayGift(customerId, year);
    if (grant === 'off') return undefined;
    return grant === 'granted' ? { ...greeting, withdraw } : greeting;
  } catch (error) {
    logFailure('error', 'birthday_gift_failed', error, { customerId });
    return undefined;
  }
}
