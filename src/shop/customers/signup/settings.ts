import { getSettingValue, isSettingTrue, settingOr } from '../../../db/settings/settings-store.ts';
import { log } from '../../../platform/log.ts';
import { isGeneratedPrintLanguage } from '../../../print/labels/catalogue.ts';
import { normalizeWord } from '../../../rules/customers/signup-messages.ts';
import { type Fields, fieldsOf, trimmedText } from '../../../rules/fields.ts';
import type { Major } from '../../../rules/money.ts';
import { Refusal } from '../../../rules/refusal.ts';
import {
  getGlobalCashbackPercent,
  getStampSettings,
  getWelcomeBonus,
  isLoyaltyEnabled,
} from '../../settings/loyalty.ts';
import { saveSettings } from '../../settings/values.ts';

const SIGNUP_SETTING_KEYS = {
  enabled: 'loyalty_signup_enabled',
  keyword: 'loyalty_signup_keyword',
  messages: 'loyalty_signup_messages',
  guestLanguage: 'loyalty_guest_language',
} as const;

const SIGNUP_MESSAGE_KEYS = ['askName', 'nameInvalid', 'welcome', 'returning'] as const;
const MAX_KEYWORD_LENGTH = 30;
const MAX_MESSAGE_LENGTH = 600;

type SignupMessages = Record<(typeof SIGNUP_MESSAGE_KEYS)[number], string>;

interface SignupSettings {
  enabled: boolean;
  keyword: string;
  messages: SignupMessages;
  messagesSaved: boolean;
  /** Kept for the screens; the bot's texts do not depend on it. */
  guestLanguage: string;
}

/** What a guest who signs up is promised. */
interface SignupTerms {
  stamps: boolean;
  loyalty: boolean;
  bonus: Major;
  percent: number;
}

class SignupSettingsError extends Refusal {
  constructor(message: string) {
    super(400, message);
    this.name = 'SignupSettingsError';
  }
}

export function getSignupTerms(): SignupTerms {
  const loyalty = isLoyaltyEnabled();
  const percent = quotableCashbackPercent();
  const stamps = getStampSettings().enabled;
  return { stamps, loyalty, bonus: loyalty ? getWelcomeBonus() : 0, percent: loyalty ? percent : 0 };
}

function quotableCashbackPercent(): number {
  const percent = getGlobalCashbackPercent();
  if (Number.isFinite(percent) && percent >= 0) return percent;
  const stored = getSettingValue('global_cashback_percent');
  log.warn('[LoyaltySignup] Cashback percent is not a number; the bot will not quote it:', stored);
  return 0;
}

export function getSignupSettings(): SignupSettings {
  const stored = storedMessages();
  const messages = fallbackMessages(getSignupTerms());
  for (const key of SIGNUP_MESSAGE_KEYS) {
    const text = stored[key];
    if (typeof text === 'string' && text.trim()) messages[key] = text;
  }
  const language = trimmedText(getSettingValue(SIGNUP_SETTING_KEYS.guestLanguage));
  return {
    enabled: isSettingTrue(SIGNUP_SETTING_KEYS.enabled),
    keyword: trimmedText(getSettingValue(SIGNUP_SETTING_KEYS.keyword)),
    messages,
    messagesSaved: SIGNUP_MESSAGE_KEYS.some((key) => typeof stored[key] === 'string'),
    guestLanguage: isGeneratedPrintLanguage(language) ? language : '',
  };
}

function storedMessages(): Fields {
  const json = settingOr(SIGNUP_SETTING_KEYS.messages, '{}');
  try {
    return fieldsOf(JSON.parse(json));
  } catch (error) {
    log.warn('[LoyaltySignup] Stored bot texts are unreadable; using defaults:', error);
    return {};
  }
}

/** The texts for an owner who never wrote any. They promise only what the programme gives now. */
function fallbackMessages({ stamps, loyalty, bonus, percent }: SignupTerms): SignupMessages {
  const sentences = (...parts: (string | false)[]) => parts.filter(Boolean).join(' ');
  return {
    askName: 'Hello! Send your name and birthday, for example: Aida 15.03.1992. The date is optional.',
    nameInvalid: 'Please write your name in letters, for example: Aida 15.03.1992.',
    welcome: sentences(
      'Done, {name}! Your card: {code}.',
      stamps && 'Every {every}th drink is on us.',
      bonus > 0 && 'Sign-up bonus: {bonus}.',
      percent > 0 && '{percent}% back in bonuses on every purchase.',
      'At the till just tell us your phone number.',
    ),
    returning: sentences(
      'Welcome back, {name}! Your card number is {code}.',
      stamps && 'Stamps: {progress} of {needed}. Free drinks waiting for you: {gifts}.',
      loyalty && 'Your bonus balance: {balance}.',
    ),
  };
}

/** Checks all that was sent before it stores any of it. */
export function saveSignupSettings(raw: Fields): SignupSettings {
  const current = getSignupSettings();
  const keyword = raw.keyword === undefined ? undefined : readKeyword(raw.keyword);
  const messages = raw.messages === undefined ? undefined : readMessages(raw.messages, current.messages);
  const { guestLanguage, enabled } = raw;
  if (guestLanguage !== undefined && guestLanguage !== '' && !isGeneratedPrintLanguage(guestLanguage)) {
    throw new SignupSettingsError('guestLanguage must be one of the app languages');
  }
  if (enabled !== undefined && typeof enabled !== 'boolean') {
    throw new SignupSettingsError('enabled must be true or false');
  }
  if (enabled && !(keyword ?? current.keyword))
    throw new SignupSettingsError('Set a keyword before turning the bot on');

  saveSettings({
    [SIGNUP_SETTING_KEYS.keyword]: keyword,
    [SIGNUP_SETTING_KEYS.messages]: messages,
    [SIGNUP_SETTING_KEYS.guestLanguage]: guestLanguage,
    [SIGNUP_SETTING_KEYS.enabled]: enabled,
  });
  return getSignupSettings();
}

function readKeyword(value: unknown): string {
  if (typeof value !== 'string') throw new SignupSettingsError('keyword must be text');
  const keyword = value.trim();
  if (!normalizeWord(keyword) || keyword.length > MAX_KEYWORD_LENGTH) {
    throw new SignupSettingsError(`keyword must be 1-${MAX_KEYWORD_LENGTH} characters`);
  }
  return keyword;
}

/** Gives all four texts, so the first save also stores the defaults of those that were not sent. */
function readMessages(value: unknown, current: SignupMessages): SignupMessages {
  if (typeof value !== 'object' || value === null) throw new SignupSettingsError('messages must be an object');
  const messages = { ...current };
  for (const key of SIGNUP_MESSAGE_KEYS) {
    const text = fieldsOf(value)[key];
    if (text === undefined) continue;
    if (typeof text !== 'string' || !text.trim() || text.length > MAX_MESSAGE_LENGTH) {
      throw new SignupSettingsError(`${key} must be 1-${MAX_MESSAGE_LENGTH} characters`);
    }
    messages[key] = text;
  }
  return messages;
}
