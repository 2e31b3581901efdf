/** The rules that a paid bill triggers. They run after the payment's response is sent, and cannot affect it. */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { bindToDatabase } from '../../../db/maintenance/admission.ts';
import type { BillRow } from '../../../db/rows/billing.ts';
import { sql } from '../../../db/sql.ts';
import { ago } from '../../../db/timestamps.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { isTerminalItemStatus } from '../../../rules/orders/item-statuses.ts';
import {
  creatorTag,
  ruleOf,
  type Trigger,
  templateBody,
  type WhatsAppAutomationConfig,
} from '../../../rules/whatsapp/automation-config.ts';
import { findBill, isRefundedBill, listOrderBills } from '../../../shop/billing/records.ts';
import { getStampBalance } from '../../../shop/customers/stamps/balances.ts';
import { ledgerTotal } from '../../../shop/customers/wallet.ts';
import { logFailure } from '../log.ts';
import { hasNthVisitMessageForOrder, hasRuleMessageForBill, hasRuleMessageToPhone } from '../messages.ts';
import { sendMessage } from '../send.ts';
import type { WhatsAppSendResult } from '../send-request.ts';
import { getAutomationConfig } from '../settings.ts';
import { isMessagingOn, service } from '../state.ts';
import { trackWhatsAppWork } from '../work.ts';
import {
  buildWhatsAppTemplateContext,
  customerOfBill,
  renderStoreTemplate,
  roundLoyaltyAmount,
  stampsEarnedOnOrder,
  type WhatsAppTemplateContext,
} from './context.ts';
import { hasDeferredSend, type StampRule, sendOrDeferStampMessage } from './held-messages.ts';
import { activeCustomerPhone } from './recipients.ts';

const POINTS_REMINDER_WINDOW_MS = 7 * DAY_MS;

/** A paid bill, and whom to write to about it. */
interface Sale {
  readonly config: WhatsAppAutomationConfig;
  readonly bill: BillRow;
  readonly customerId: string;
  readonly phoneE164: string;
  readonly context: WhatsAppTemplateContext;
}

type Attempt = Promise<{ trigger: Trigger; result: WhatsAppSendResult }>;

interface Outcome {
  /** The rules whose message was handed to WhatsApp. */
  readonly triggered: Trigger[];
  readonly results: Partial<Record<Trigger, WhatsAppSendResult>>;
}

/** Run in this order. Each decides synchronously, and returns its send if it starts one. */
const RULES: readonly ((sale: Sale) => Attempt | undefined)[] = [
  sendReceipt,
  rewardPoints,
  rewardNthVisit,
  reportStamps,
  notifyStampGiftUsed,
];

const inFlightBillAutomations = new Map<number, Promise<Outcome>>();
const ordersBeingToldOfGift = new Set<string>();

/** Never fails. Calls for one bill share a run, and a later run does not repeat messages that were already sent. */
export function triggerBillPaidAutomation(billId: number, { pointsEarned }: { pointsEarned?: number } = {}) {
  const run =
    inFlightBillAutomations.get(billId) ??
    trackWhatsAppWork(runRules(billId, pointsEarned).finally(() => inFlightBillAutomations.delete(billId)));
  inFlightBillAutomations.set(billId, run);
  return run;
}

async function runRules(billId: number, pointsEarned: number | undefined): Promise<Outcome> {
  const outcome: Outcome = { triggered: [], results: {} };
  if (!isMessagingOn()) return outcome;
  const inSameDatabase = bindToDatabase();
  try {
    await nextTurn();
    const sale = await inSameDatabase(() => readSale(billId, pointsEarned));
    if (!sale) return outcome;
    for (const rule of RULES) {
      // Wrapped, or the database would count as in use for as long as the send takes.
      const { attempt } = await inSameDatabase(() => ({ attempt: rule(sale) }));
      if (!attempt) continue;
      const { trigger, result } = await attempt;
      outcome.results[trigger] = result;
      if (result.ok) outcome.triggered.push(trigger);
    }
  } catch (error) {
    logFailure('warn', 'bill_automation_error', error, { billId });
  }
  return outcome;
}

function readSale(billId: number, pointsEarned: number | undefined): Sale | undefined {
  const bill = findBill(billId);
  if (bill?.payment_status !== 'paid') return undefined;
  const customerId = customerOfBill(bill);
  const phoneE164 = customerId && activeCustomerPhone(customerId);
  if (!customerId || !phoneE164) return undefined;
  const context = buildWhatsAppTemplateContext({ billId, customerId, pointsEarned });
  return { config: getAutomationConfig(), bill, customerId, phoneE164, context };
}

function sendReceipt(sale: Sale): Attempt | undefined {
  return isOwed(sale, 'after_payment') ? send(sale, 'after_payment', 'bill_receipt') : undefined;
}

/** Crossing the threshold always sends; staying above it reminds once a week. */
function rewardPoints(sale: Sale): Attempt | undefined {
  if (!isOwed(sale, 'points_threshold')) return undefined;
  const { pointsThreshold, trigger } = ruleOf(sale.config, 'points_threshold');
  const { points_balance: balance, points_earned: earned } = sale.context;
  const before = roundLoyaltyAmount(balance - earned + roundLoyaltyAmount(ledgerTotal(sale.bill.id, 'debit')));
  const wasReminded = hasRuleMessageToPhone(sale.phoneE164, creatorTag(trigger), ago(POINTS_REMINDER_WINDOW_MS));
  return balance >= pointsThreshold && (before < pointsThreshold || !wasReminded) ? send(sale, trigger) : undefined;
}

function rewardNthVisit(sale: Sale): Attempt | undefined {
  const { config, bill, customerId, context } = sale;
  const { enabled, nthVisit, trigger } = ruleOf(config, 'nth_visit');
  if (!enabled || context.visit_count === 0 || context.visit_count % nthVisit !== 0) return undefined;
  if (hasNthVisitMessageForOrder(bill.id, bill.order_id, customerId)) return undefined;
  const key = `order:${bill.order_id}:customer:${customerId}`;
  return unlessUnderWay(service.inFlightNthVisitKeys, key, () => send(sale, trigger));
}

function reportStamps(sale: Sale): Attempt | undefined {
  const { config, bill, customerId } = sale;
  const earned = stampsEarnedOnOrder(bill.order_id, customerId);
  const { enabled, balance, stampsPerReward: per } = getStampBalance(customerId);
  if (!enabled || earned <= 0) return undefined;

  const giftBecameReady = Math.floor(balance / per) > Math.floor(Math.max(0, balance - earned) / per);
  if (!giftBecameReady && per - (balance % per) > ruleOf(config, 'stamp_progress').stampsLeftAtMost) return undefined;
  const trigger = giftBecameReady ? 'stamp_gift_ready' : 'stamp_progress';
  return isOwed(sale, trigger) && !hasDeferredSend([bill.id], trigger) ? sendOrHold(sale, trigger) : undefined;
}

/** Tells the card's holder, who may not be the payer: that is how they learn of someone else using their number. */
function notifyStampGiftUsed({ config, bill }: Sale): Attempt | undefined {
  const { enabled, trigger } = ruleOf(config, 'stamp_gift_used');
  if (!enabled) return undefined;
  const bills = listOrderBills(bill.order_id);
  if (!bills.every((check) => check.payment_status === 'paid' || isRefundedBill(check))) return undefined;
  const customerId = giftHolderOf(bill.order_id);
  const phoneE164 = customerId && activeCustomerPhone(customerId);
  if (!customerId || !phoneE164) return undefined;
  const billIds = bills.map(({ id }) => id);
  if (billIds.some((id) => hasRuleMessageForBill(id, creatorTag(trigger))) || hasDeferredSend(billIds, trigger))
    return undefined;

  const context = buildWhatsAppTemplateContext({ billId: bill.id, customerId });
  return unlessUnderWay(ordersBeingToldOfGift, String(bill.order_id), () =>
    sendOrHold({ config, bill, customerId, phoneE164, context }, trigger),
  );
}

function giftHolderOf(orderId: number): string | undefined {
  const redemptions = sql<{ customer_id: string; status: string | null }>(
    `SELECT e.customer_id, i.status FROM loyalty_stamp_events e LEFT JOIN order_items i ON i.id = e.order_item_id
     WHERE e.order_id = ? AND e.kind = 'redeem' ORDER BY e.id`,
  ).all(orderId);
  return redemptions.find(({ status }) => !isTerminalItemStatus(status))?.customer_id;
}

function isOwed({ config, bill }: Sale, trigger: Trigger): boolean {
  return ruleOf(config, trigger).enabled && !hasRuleMessageForBill(bill.id, creatorTag(trigger));
}

/** The checks of one order may be paid together, and a message has no row while it waits for its turn. */
function unlessUnderWay(keys: Set<string>, key: string, start: () => Attempt | undefined): Attempt | undefined {
  if (keys.has(key)) return undefined;
  const attempt = start();
  if (attempt) keys.add(key);
  return attempt?.finally(() => keys.delete(key));
}

function send(sale: Sale, trigger: Trigger, kind = 'auto_followup'): Attempt | undefined {
  const { phoneE164, customerId, bill } = sale;
  return attemptWith(sale, trigger, (body) =>
    sendMessage({ phoneE164, body, billId: bill.id, customerId, kind, userId: creatorTag(trigger) }),
  );
}

function sendOrHold(sale: Sale, trigger: StampRule): Attempt | undefined {
  const about = { phone_e164: sale.phoneE164, customer_id: sale.customerId, bill_id: sale.bill.id };
  return attemptWith(sale, trigger, (body) => sendOrDeferStampMessage({ ...about, rule_key: trigger, body }));
}

function attemptWith(
  { config, context }: Sale,
  trigger: Trigger,
  deliver: (body: string) => Promise<WhatsAppSendResult>,
) {
  const body = renderStoreTemplate(templateBody(config, ruleOf(config, trigger).templateId), context);
  return body ? deliver(body).then((result) => ({ trigger, result })) : undefined;
}
