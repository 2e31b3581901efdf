/** Reports hold the store's takings, so their messages and their recipient need more than the WhatsApp rights. */

import type { PermissionId } from '../../rules/access/permissions.ts';
import { type Fields, fieldsOf, isList } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import {
  resolveWhatsAppRuleTrigger,
  ruleOf,
  type WhatsAppAutomationConfig,
} from '../../rules/whatsapp/automation-config.ts';
import { parseStorePhone } from '../../shop/customers/records.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import type { RequestUser } from '../../shop/identity/request-user.ts';
import { isReportMessageKind } from './messages.ts';
import { getAutomationConfig, saveAutomationConfig } from './settings.ts';

const Z_TRIGGER = 'z_report_day_close';

/**
 * The two fields of the Z rule that need rights of their own. Patches are compared with the stored
 * rule by these alone.
 */
interface ZDelivery {
  readonly enabled: boolean;
  readonly recipientPhone: string;
}

const isZRule = (rule: unknown) => resolveWhatsAppRuleTrigger(rule) === Z_TRIGGER;

/**
 * The checks add up: each one that applies must pass, and the first that does not throws a 403.
 */
export function assertMaySendKind(user: RequestUser, kind: string): void {
  if (isReportMessageKind(kind)) assertPermission(user, 'reports.view');
  if (kind === 'daily_sales_report') assertPermission(user, 'reports.daily-sales.export');
}

/**
 * Without `reports.view` the Z rule's number is blanked in a copy. The rule itself stays in the
 * list, and so does its on or off state.
 */
export function automationConfigFor(user: RequestUser): WhatsAppAutomationConfig {
  const config = getAutomationConfig();
  if (hasPermission(user.userId, 'reports.view')) return config;
  const rules = config.rules.map((rule) => (rule.trigger === Z_TRIGGER ? { ...rule, recipientPhone: '' } : rule));
  return { ...config, rules };
}

/** Gives the saved configuration as this user may see it. */
export function saveAutomationConfigAs(user: RequestUser, patch: Fields): WhatsAppAutomationConfig {
  // The rights are checked before anything is written, so a refused patch saves nothing. The
  // answer is then read back through the same masking as a plain read.
  saveAutomationConfig(permittedPatch(user, patch));
  return automationConfigFor(user);
}

/** Whether saving the patch would switch the automatic Z report, or send it to another number. */
export function changesZDelivery(patch: Fields): boolean {
  if (!isList(patch.rules)) return false;
  const stored = ruleOf(getAutomationConfig(), Z_TRIGGER);
  // Compares the trimmed text as it was typed, not parsed, so the stored number in another
  // notation counts as a change here.
  return patch.rules.filter(isZRule).some((rule) => {
    const { enabled, recipientPhone } = typedZDelivery(fieldsOf(rule), stored);
    return enabled !== stored.enabled || recipientPhone !== stored.recipientPhone;
  });
}

/** Anyone may send the Z rule back unchanged; only an owner who can see reports may change it. */
function permittedPatch(user: RequestUser, patch: Fields): Fields {
  if (!isList(patch.rules)) return patch;
  const stored = ruleOf(getAutomationConfig(), Z_TRIGGER);
  // The check runs on each Z rule in the patch, though only the first is used. One that is not
  // allowed therefore refuses the whole patch.
  const [sent] = patch.rules
    .filter(isZRule)
    .map(fieldsOf)
    .map((rule) => ({ ...rule, ...readZDelivery(rule, stored, user) }));

  // For other users the stored rule is put back, so their edits to its remaining fields are
  // dropped without an error.
  const mayChange = user.role === 'owner' && hasPermission(user.userId, 'reports.view');
  const zRule = mayChange && sent ? sent : stored;
  // A saved list has one Z rule, at the front, even when the patch left it out or held it twice.
  return { ...patch, rules: [zRule, ...patch.rules.filter((rule) => !isZRule(rule))] };
}

/** What the rule leaves out stays as it is stored. */
function typedZDelivery({ enabled, recipientPhone }: Fields, stored: ZDelivery): ZDelivery {
  return {
    enabled: typeof enabled === 'boolean' ? enabled : stored.enabled,
    recipientPhone: typeof recipientPhone === 'string' ? recipientPhone.trim() : stored.recipientPhone,
  };
}

function readZDelivery(rule: Fields, stored: ZDelivery, user: RequestUser): ZDelivery {
  const { enabled, recipientPhone: typed } = typedZDelivery(rule, stored);
  // An empty text stays empty and means no number. Only a text that cannot be parsed gives
  // undefined.
  const recipientPhone = typed && parseStorePhone(typed)?.e164;
  if (recipientPhone === undefined) {
    // A user without the rights gets the 403 for a new number before hearing whether it is valid.
    if (typed !== stored.recipientPhone) assertMayChangeZDelivery(user);
    refuse(400, 'Valid recipient phone in E.164 format is required', { reason: 'invalid_phone' });
  }
  // Here the parsed number is compared, so the stored number in another notation is no change.
  if (enabled !== stored.enabled || recipientPhone !== stored.recipientPhone) assertMayChangeZDelivery(user);
  if (enabled && !recipientPhone) {
    refuse(400, 'Recipient phone is required when automatic Z-report delivery is enabled', {
      reason: 'phone_required',
    });
  }
  return { enabled, recipientPhone };
}

/**
 * Needs both the owner's role and the permission; the role is checked first and has its own reason
 * in the refusal.
 */
function assertMayChangeZDelivery(user: RequestUser): void {
  if (user.role !== 'owner') {
    refuse(403, 'Only the store owner can configure automatic Z-report delivery', {
      reason: 'owner_required',
      code: 'PERMISSION_DENIED',
    });
  }
  assertPermission(user, 'reports.view');
}

function assertPermission({ userId }: RequestUser, required: PermissionId): void {
  if (!hasPermission(userId, required))
    refuse(403, 'Insufficient permissions', { required, code: 'PERMISSION_DENIED' });
}
