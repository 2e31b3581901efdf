/** Sends what has come due. Every decision is taken afresh from the message table, so a restart repeats nothing. */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { bindToDatabase, type DatabaseStep } from '../../../db/maintenance/admission.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { creatorTag, ruleOf, type Trigger } from '../../../rules/whatsapp/automation-config.ts';
import { isBlocked } from '../blocklist.ts';
import { logFailure } from '../log.ts';
import { sendMessage } from '../send.ts';
import { STOP_REASONS, type WhatsAppSendResult } from '../send-request.ts';
import { getAutomationConfig } from '../settings.ts';
import { connectedSocket, isMessagingOn, isWhatsAppTerminal, service } from '../state.ts';
import { trackWhatsAppWork } from '../work.ts';
import {
  birthdayTargets,
  type Campaign,
  feedbackTargets,
  findAbsentCustomers,
  type Offer,
  type Target,
  winbackTargets,
} from './campaigns.ts';
import { buildWhatsAppTemplateContext, renderStoreTemplate } from './context.ts';
import { sendDueDeferredMessages } from './held-messages.ts';
import { findRecipient, phoneOf } from './recipients.ts';

const MAX_DISPATCHES_PER_STEP = 25;
const SWEEP_REJECT_COOLDOWN_MS = 30 * MINUTE_MS;

type SweepResult = Record<'feedbackSent' | 'winbackSent' | 'birthdaySent' | 'deferredSent', number>;

let activeAutomationSweepPromise: Promise<SweepResult> | undefined;

/** One at a time: a call made while a sweep runs gets that sweep's result. */
export function runScheduledAutomationSweep(time = Date.now()): Promise<SweepResult> {
  activeAutomationSweepPromise ??= trackWhatsAppWork(
    sweep(time).finally(() => {
      activeAutomationSweepPromise = undefined;
    }),
  );
  return activeAutomationSweepPromise;
}

async function sweep(time: number): Promise<SweepResult> {
  const counts = { feedbackSent: 0, winbackSent: 0, birthdaySent: 0, deferredSent: 0 };
  if (!isMessagingOn() || !connectedSocket()) return counts;
  for (const [key, until] of service.sweepRecipientCooldownUntil) {
    // More than the whole time is left only when the clock has been set back.
    if (until <= time || until > time + SWEEP_REJECT_COOLDOWN_MS) service.sweepRecipientCooldownUntil.delete(key);
  }
  const inSameDatabase = bindToDatabase();
  const run = async (trigger: Trigger, targetsOf: Campaign) => {
    const targets = await inSameDatabase(() => {
      const config = getAutomationConfig();
      return ruleOf(config, trigger).enabled ? targetsOf(config, time) : [];
    });
    return sendToTargets(trigger, targets, time, inSameDatabase);
  };

  try {
    counts.deferredSent = await sendDueDeferredMessages(time, inSameDatabase);
  } catch (error) {
    logFailure('error', 'deferred_send_failed', error);
  }
  counts.feedbackSent = await run('feedback_delay', feedbackTargets);
  counts.winbackSent = await run('winback', winbackTargets(await findAbsentCustomers(time, inSameDatabase)));
  counts.birthdaySent = await run('birthday', birthdayTargets);
  return counts;
}

/** Gives the number of messages handed to WhatsApp. */
async function sendToTargets(
  trigger: Trigger,
  targets: Target[],
  time: number,
  inSameDatabase: DatabaseStep,
): Promise<number> {
  let dispatched = 0;
  let sent = 0;
  for (const target of targets) {
    if (isWhatsAppTerminal() || dispatched >= MAX_DISPATCHES_PER_STEP) break;
    if (service.sweepRecipientCooldownUntil.has(target.key)) continue;
    // There may be thousands who cannot be written to, and the tills are served between them.
    await nextTurn();
    const result = await sendToTarget(trigger, target, inSameDatabase);
    if (!result) continue;
    if (result.ok) sent += 1;
    if (result.ok || result.messageId) dispatched += 1;
    else if (isOneOf(STOP_REASONS, result.reason)) break;
    else service.sweepRecipientCooldownUntil.set(target.key, time + SWEEP_REJECT_COOLDOWN_MS);
  }
  return sent;
}

async function sendToTarget(
  trigger: Trigger,
  target: Target,
  inSameDatabase: DatabaseStep,
): Promise<WhatsAppSendResult | undefined> {
  const about = { billId: target.billId, customerId: target.customerId };
  let offer: Offer | undefined;
  let result: WhatsAppSendResult | undefined;
  try {
    const message = await inSameDatabase(() => {
      const customer = findRecipient(target.customerId);
      const phoneE164 = customer && phoneOf(customer);
      if (!phoneE164 || isBlocked(phoneE164)) return undefined;
      offer = target.offer();
      return { phoneE164, body: renderStoreTemplate(offer.templateBody, buildWhatsAppTemplateContext(about)) };
    });
    if (message?.body)
      result = await sendMessage({ ...message, ...about, kind: 'auto_followup', userId: creatorTag(trigger) });
    return result;
  } finally {
    if (!result?.ok) await inSameDatabase(() => offer?.withdraw?.());
  }
}
