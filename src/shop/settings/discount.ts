/*
 * Reads and saves the shop's discount rules, which are kept as text settings. A save checks the
 * limits, the mode and the quick percentages before it writes anything, so a refused request
 * changes nothing, and it answers by reading the settings back. Reading is lenient and drops quick
 * percentages it cannot use, while saving refuses the whole list for a single bad one.
 */
import { isSettingTrueOrOne, settingOr, settingText } from '../../db/settings/settings-store.ts';
import { type Fields, isList, isOneOf, toNumber } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { asSent, saveSettings } from './values.ts';

const DISCOUNT_MODES = ['percentage', 'flat', 'both', 'none'];
const MAX_DISCOUNT_QUICK_PERCENTAGES = 6;
/**
 * Lowest and highest value of each limit, both allowed. The keys also decide which fields are
 * checked and passed on, so a limit added here gets both.
 */
const LIMIT_RANGES = { discount_max_percentage: [1, 100], discount_max_amount: [0, 999_999] } as const;

/** A stored limit that is not a number is read as NaN, which is null in the JSON answer. */
export interface DiscountSettings {
  discount_max_percentage: number;
  /** 0 means no limit. */
  discount_max_amount: Major;
  discount_mode: string;
  /** Whether a discount needs a manager's PIN. */
  discount_requires_approval: boolean;
  /** The till's one-tap buttons. */
  discount_quick_percentages: number[];
}

function isQuickPercentage(value: number): boolean {
  return Number.isInteger(value) && value >= 1 && value <= 100;
}

/**
 * A stored '10,abc,0,20' gives [10, 20]: 'abc' becomes NaN and 0 is below the range.
 */
function readDiscountQuickPercentages(stored: string): number[] {
  return stored.split(',').map(Number).filter(isQuickPercentage);
}

/**
 * Null means the input is not valid. Blank parts of a text are dropped before the count, so
 * '20,5,,20' counts as three and becomes [5, 20]. The sort needs its comparator, as the default
 * order would put 100 before 5.
 */
function parseDiscountQuickPercentages(input: unknown): number[] | null {
  const parts = typeof input === 'string' ? input.split(',').filter((part) => part.trim() !== '') : input;
  if (!isList(parts) || parts.length > MAX_DISCOUNT_QUICK_PERCENTAGES) return null;
  const percentages = parts.map(toNumber);
  return percentages.every(isQuickPercentage) ? [...new Set(percentages)].sort((a, b) => a - b) : null;
}

export function getDiscountSettings(): DiscountSettings {
  return {
    discount_max_percentage: Number.parseFloat(settingOr('discount_max_percentage', '25')),
    discount_max_amount: Number.parseFloat(settingOr('discount_max_amount', '0')),
    discount_mode: settingOr('discount_mode', 'percentage'),
    discount_requires_approval: isSettingTrueOrOne('discount_requires_approval'),
    discount_quick_percentages: readDiscountQuickPercentages(settingOr('discount_quick_percentages', '')),
  };
}

export function saveDiscountSettings(fields: Fields): DiscountSettings {
  const { discount_mode, discount_requires_approval: approval, discount_quick_percentages: quick } = fields;
  for (const [key, [min, max]] of Object.entries(LIMIT_RANGES)) {
    if (fields[key] === undefined) continue;
    // Blank text is turned into NaN so that it cannot pass as 0, which discount_max_amount allows.
    const limit = toNumber(settingText(fields[key]).trim() || Number.NaN);
    // NaN fails both comparisons, so the negated range refuses it; testing for below min or above
    // max would let it through.
    if (!(limit >= min && limit <= max)) refuse(400, `${key} must be a number between ${min} and ${max}`);
  }
  if (discount_mode !== undefined && !isOneOf(DISCOUNT_MODES, discount_mode)) {
    refuse(400, 'discount_mode must be "percentage", "flat", "both", or "none"');
  }
  // Undefined stands for a field that was not sent and is let through; null stands for one that
  // was sent and failed.
  const percentages = quick === undefined ? undefined : parseDiscountQuickPercentages(quick);
  if (percentages === null) {
    refuse(
      400,
      `discount_quick_percentages must be up to ${MAX_DISCOUNT_QUICK_PERCENTAGES} whole numbers between 1 and 100`,
    );
  }

  saveSettings({
    ...asSent(fields, Object.keys(LIMIT_RANGES)),
    discount_mode,
    discount_requires_approval: approval === undefined ? undefined : approval === true || approval === 'true',
    discount_quick_percentages: percentages?.join(','),
  });
  return getDiscountSettings();
}
