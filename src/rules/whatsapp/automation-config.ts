/** The owner's automation record. Whatever is stored or sent, each faulty piece falls back to its own default. */
import {
  clippedText,
  type Fields,
  fieldsOf,
  isList,
  isOneOf,
  parseJson,
  toNumber,
  toText,
  trimmedText,
} from '../fields.ts';
import { DEFAULT_WHATSAPP_TEMPLATES, type WhatsAppTemplate } from './default-templates.ts';
import { DEFAULT_QUIET_END, DEFAULT_QUIET_START, normalizeTimeHhMm } from './quiet-hours.ts';

const VALID_TRIGGER_TYPES = [
  'after_payment',
  'feedback_delay',
  'winback',
  'points_threshold',
  'nth_visit',
  'z_report_day_close',
  'stamp_progress',
  'stamp_gift_ready',
  'stamp_gift_used',
  'birthday',
] as const;

const MAX_CUSTOM_TEMPLATES = 25;
const RULE_PREFIX = 'rule:';

export type Trigger = (typeof VALID_TRIGGER_TYPES)[number];
export type WhatsAppSafety = ReturnType<typeof normalizeSafety>;
type WhatsAppRule = ReturnType<typeof normalizeRules>[number];
type RuleFor<T extends Trigger> = Extract<WhatsAppRule, { trigger: T }>;

export interface WhatsAppAutomationConfig {
  templates: WhatsAppTemplate[];
  /** Exactly one for each trigger. */
  rules: readonly WhatsAppRule[];
  safety: WhatsAppSafety;
}

export function normalizeWhatsAppAutomationConfig(raw: unknown): WhatsAppAutomationConfig {
  const record = fieldsOf(typeof raw === 'string' ? parseJson(raw) : raw);
  const templates = normalizeTemplates(itemsOf(record.templates));
  const rules = normalizeRules(itemsOf(record.rules), templates);
  return { templates, rules, safety: normalizeSafety(fieldsOf(record.safety)) };
}

/** Templates are replaced as a list, rules one by one, and the safety settings field by field. */
export function patchAutomationConfig(current: WhatsAppAutomationConfig, patch: Fields): WhatsAppAutomationConfig {
  return normalizeWhatsAppAutomationConfig({
    templates: 'templates' in patch ? patch.templates : current.templates,
    // The first rule of a trigger is the one that counts.
    rules: [...itemsOf(patch.rules), ...current.rules],
    safety: { ...current.safety, ...fieldsOf(patch.safety) },
  });
}

export function ruleOf<T extends Trigger>({ rules }: WhatsAppAutomationConfig, trigger: T): RuleFor<T> {
  const rule = rules.find((candidate): candidate is RuleFor<T> => candidate.trigger === trigger);
  if (!rule) throw new Error(`The automation has no rule "${trigger}"`);
  return rule;
}

/** A normalised rule always names a template that exists, so only an id from elsewhere can give nothing. */
export function templateBody({ templates }: WhatsAppAutomationConfig, id: unknown): string | undefined {
  return templates.find((template) => template.id === id)?.body;
}

export function resolveWhatsAppRuleTrigger(raw: unknown): Trigger | null {
  const { trigger, id } = fieldsOf(raw);
  const name = trimmedText(trigger ?? id);
  return isOneOf(VALID_TRIGGER_TYPES, name) ? name : null;
}

/** What a rule's messages carry in place of a user's id. */
export function creatorTag(rule: string): string {
  return RULE_PREFIX + rule;
}

export function extractTriggerRule(createdByUserId: string | null): Trigger | 'broadcast' | null {
  if (!createdByUserId?.startsWith(RULE_PREFIX)) return null;
  const name = createdByUserId.slice(RULE_PREFIX.length);
  if (name === 'broadcast' || name.startsWith('broadcast:')) return 'broadcast';
  return isOneOf(VALID_TRIGGER_TYPES, name) ? name : null;
}

function normalizeTemplates(items: unknown[]): WhatsAppTemplate[] {
  const kept = new Map<string, WhatsAppTemplate>();
  for (const item of items.map(fieldsOf)) {
    if (kept.size === MAX_CUSTOM_TEMPLATES) break;
    const template = {
      id: clippedText(item.id, 64),
      name: clippedText(item.name, 80),
      body: clippedText(item.body, 4000),
    };
    if (template.id && template.name && template.body && !kept.has(template.id)) kept.set(template.id, template);
  }
  const defaults = DEFAULT_WHATSAPP_TEMPLATES.filter(({ id }) => !kept.has(id));
  return [...kept.values(), ...defaults.map((template) => ({ ...template }))];
}

function normalizeRules(items: unknown[], templates: WhatsAppTemplate[]) {
  const custom = (trigger: Trigger) => fieldsOf(items.find((item) => resolveWhatsAppRuleTrigger(item) === trigger));
  const knownTemplate = (value: unknown, fallback: string) =>
    templates.find(({ id }) => id === toText(value ?? '').trim())?.id ?? fallback;
  const rule = <T extends Trigger>(trigger: T, template: string) => ({
    id: trigger,
    trigger,
    enabled: custom(trigger).enabled === true,
    templateId: knownTemplate(custom(trigger).templateId, template),
  });

  return [
    rule('after_payment', 'receipt'),
    { ...rule('feedback_delay', 'feedback'), delayHours: clampInt(custom('feedback_delay').delayHours, 2, 1, 168) },
    { ...rule('winback', 'winback'), inactiveDays: clampInt(custom('winback').inactiveDays, 14, 1, 365) },
    {
      ...rule('points_threshold', 'loyalty_milestone'),
      pointsThreshold: clampInt(custom('points_threshold').pointsThreshold, 100, 1, 1_000_000),
    },
    { ...rule('nth_visit', 'visit_milestone'), nthVisit: clampInt(custom('nth_visit').nthVisit, 5, 1, 1000) },
    {
      ...rule('z_report_day_close', 'receipt'),
      recipientPhone: trimmedText(custom('z_report_day_close').recipientPhone).slice(0, 32),
    },
    {
      ...rule('stamp_progress', 'stamp_progress'),
      stampsLeftAtMost: clampInt(custom('stamp_progress').stampsLeftAtMost, 2, 1, 49),
    },
    rule('stamp_gift_ready', 'stamp_gift_ready'),
    rule('stamp_gift_used', 'stamp_gift_used'),
    {
      ...rule('birthday', 'birthday'),
      birthdayGift: custom('birthday').birthdayGift === true,
      giftTemplateId: knownTemplate(custom('birthday').giftTemplateId, 'birthday_gift'),
    },
  ] as const;
}

function normalizeSafety(safety: Fields) {
  return {
    autoOptOutEnabled: safety.autoOptOutEnabled !== false,
    quietHoursEnabled: safety.quietHoursEnabled !== false,
    quietHoursStart: normalizeTimeHhMm(safety.quietHoursStart, DEFAULT_QUIET_START),
    quietHoursEnd: normalizeTimeHhMm(safety.quietHoursEnd, DEFAULT_QUIET_END),
    maxPerCustomerPerWeek: clampInt(safety.maxPerCustomerPerWeek, 5, 1, 50),
    feedbackLink: withHttps(clippedText(safety.feedbackLink, 500)),
  };
}

/** Every message that contains a plain-http link would be refused. */
function withHttps(link: string): string {
  return link && !link.includes('://') ? `https://${link}` : link.replace(/^http:\/\//i, 'https://');
}

function clampInt(value: unknown, fallback: number, min: number, max: number): number {
  const number = isList(value) ? Number.NaN : toNumber(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : fallback;
}

function itemsOf(value: unknown): unknown[] {
  return isList(value) ? value : [];
}
