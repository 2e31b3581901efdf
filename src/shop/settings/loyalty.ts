/*
 * Holds the settings for cashback, the welcome bonus and the stamp card. A save checks the
 * amounts, the stamp switch and the category ids before its single write, so a refused request
 * changes nothing, and then answers with a fresh read of all the settings. The readers of the
 * welcome bonus and the stamp card do not refuse: where a stored value is unusable, they fall back
 * to zero, a default or an empty list.
 */
import { getSettingValue, isSettingTrueOrOne, settingOr } from '../../db/settings/settings-store.ts';
import { type Fields, isList, parseJson, toText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { saveSettings } from './values.ts';

const WELCOME_BONUS_SETTING_KEY = 'loyalty_welcome_bonus';
const MAX_WELCOME_BONUS = 1_000_000;

/**
 * The reader and the save both take the stored names from here, so they stay in step. After a
 * rename, values saved under the old name would no longer be found.
 */
const STAMP_SETTING_KEYS = {
  enabled: 'loyalty_stamps_enabled',
  rewardEvery: 'loyalty_stamps_reward_every',
  categoryIds: 'loyalty_stamps_category_ids',
} as const;
/**
 * This range is applied when saving and again when reading, so narrowing it makes saved values
 * outside the new range read as the default.
 */
const MIN_REWARD_EVERY = 2;
const MAX_REWARD_EVERY = 50;
const DEFAULT_REWARD_EVERY = 6;
const MAX_STAMP_IDS = 500;
const MAX_STAMP_ID_LENGTH = 100;

export interface StampSettings {
  enabled: boolean;
  /** Stamps needed for one reward. */
  rewardEvery: number;
  /** The categories, with their subcategories, whose items earn stamps; empty means every item. */
  categoryIds: string[];
}

/**
 * The type test keeps out numeric text such as '5', and NaN fails both comparisons. Both ends of
 * the range are allowed.
 */
function isBetween(value: unknown, min: number, max: number): value is number {
  return typeof value === 'number' && value >= min && value <= max;
}

function isWholeBetween(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && isBetween(value, min, max);
}

/** Whether the bonus wallet is on. The stamp card has a switch of its own. */
export function isLoyaltyEnabled(): boolean {
  return isSettingTrueOrOne('loyalty_enabled');
}

/** The cashback on a line whose product has no percent of its own. */
export function getGlobalCashbackPercent(): number {
  return Number.parseFloat(settingOr('global_cashback_percent', '0'));
}

/** The whole amount credited once for each phone number that registers; 0 means none. */
export function getWelcomeBonus(): Major {
  // A setting without a row is null, which Number turns into 0. Text that is not a number, a
  // negative amount and infinity also end as 0, and a fraction is rounded down: '150.9' gives 150.
  const bonus = Number(getSettingValue(WELCOME_BONUS_SETTING_KEY));
  return Number.isFinite(bonus) && bonus > 0 ? Math.floor(bonus) : 0;
}

export function getStampSettings(): StampSettings {
  // A stored '8' is used as it is. '51' is above the range and text without a leading number gives
  // NaN, so both become 6.
  const every = Number.parseInt(settingOr(STAMP_SETTING_KEYS.rewardEvery, ''), 10);
  // Anything but a list gives no ids, and that widens the stamp card to every item. Null entries
  // inside a list are dropped.
  const ids = parseJson(getSettingValue(STAMP_SETTING_KEYS.categoryIds));
  return {
    enabled: isSettingTrueOrOne(STAMP_SETTING_KEYS.enabled),
    rewardEvery: isWholeBetween(every, MIN_REWARD_EVERY, MAX_REWARD_EVERY) ? every : DEFAULT_REWARD_EVERY,
    categoryIds: isList(ids) ? ids.map((id) => toText(id ?? '')).filter(Boolean) : [],
  };
}

export function getLoyaltySettings() {
  const stamps = getStampSettings();
  return {
    loyalty_enabled: isLoyaltyEnabled(),
    global_cashback_percent: getGlobalCashbackPercent(),
    welcome_bonus: getWelcomeBonus(),
    stamps_enabled: stamps.enabled,
    stamps_reward_every: stamps.rewardEvery,
    stamps_category_ids: stamps.categoryIds,
  };
}

/**
 * Ids may be text of 1 to 100 characters or whole numbers. Both become text before duplicates are
 * removed, so [7, '7', 'a'] gives ['7', 'a']. The limit of 500 counts the entries as sent,
 * duplicates included. One bad entry makes the whole result null.
 */
function parseStampIdList(raw: unknown): string[] | null {
  const isId = (id: unknown) =>
    typeof id === 'string' ? isBetween(id.length, 1, MAX_STAMP_ID_LENGTH) : Number.isInteger(id);
  return isList(raw) && raw.length <= MAX_STAMP_IDS && raw.every(isId) ? [...new Set(raw.map(String))] : null;
}

export function saveLoyaltySettings(fields: Fields) {
  const { welcome_bonus, stamps_enabled, stamps_reward_every, stamps_category_ids, global_cashback_percent } = fields;
  if (welcome_bonus !== undefined && !isWholeBetween(welcome_bonus, 0, MAX_WELCOME_BONUS)) {
    refuse(400, `welcome_bonus must be a whole number from 0 to ${MAX_WELCOME_BONUS}`);
  }
  if (stamps_enabled !== undefined && typeof stamps_enabled !== 'boolean') {
    refuse(400, 'stamps_enabled must be a boolean');
  }
  if (stamps_reward_every !== undefined && !isWholeBetween(stamps_reward_every, MIN_REWARD_EVERY, MAX_REWARD_EVERY)) {
    refuse(400, `stamps_reward_every must be a whole number from ${MIN_REWARD_EVERY} to ${MAX_REWARD_EVERY}`);
  }
  // Undefined and null must stay apart here: the first is a field that was not sent, the second a
  // list that failed its check.
  const categoryIds = stamps_category_ids === undefined ? undefined : parseStampIdList(stamps_category_ids);
  if (categoryIds === null) refuse(400, 'stamps_category_ids must be a list of ids');
  if (global_cashback_percent !== undefined && !isBetween(global_cashback_percent, 0, 100)) {
    refuse(400, 'Global cashback percent must be a number between 0 and 100');
  }

  saveSettings({
    loyalty_enabled: fields.loyalty_enabled,
    global_cashback_percent,
    [WELCOME_BONUS_SETTING_KEY]: welcome_bonus,
    [STAMP_SETTING_KEYS.enabled]: stamps_enabled,
    [STAMP_SETTING_KEYS.rewardEvery]: stamps_reward_every,
    [STAMP_SETTING_KEYS.categoryIds]: categoryIds,
  });
  return getLoyaltySettings();
}
