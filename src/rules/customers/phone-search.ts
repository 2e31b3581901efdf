import { getCountryCallingCode, isSupportedCountry } from 'libphonenumber-js/max';
import { parsePhoneE164, stripPhoneDigits } from './phones.ts';

/** Up to this many bare digits are the end or the start of a number, never a piece from its middle. */
const PHONE_SUFFIX_SEARCH_MAX_DIGITS = 7;
const MIN_DIGITS_AFTER_TRUNK_ZERO = 6;

export interface PhoneSearchFragment {
  match: string;
  matchParams: string[];
  /** 0 to 3, lower for a better match; 3 is a row that only the caller's other conditions found. */
  rank: string;
  rankParams: string[];
}

/** The digit strings under which a typed number may be stored. Exported for tests. */
export function phoneSearchDigitVariants(input: string, defaultCountry: string): string[] {
  const digits = stripPhoneDigits(input);
  if (!digits) return [];
  const variants = new Set([digits]);
  if (!input.trim().startsWith('+')) {
    const national = withoutLeadingZeros(digits);
    if (national.length >= MIN_DIGITS_AFTER_TRUNK_ZERO) variants.add(national);
    // Russia and Kazakhstan dial their +7 numbers with a leading 8.
    if (/^8\d{10}$/.test(digits)) variants.add(`7${digits.slice(1)}`);
  }
  const phone = parsePhoneE164(input, defaultCountry);
  if (phone) variants.add(stripPhoneDigits(phone.e164));
  return [...variants];
}

/** The phone half of a search. `column` is SQL from the code; the input reaches only the parameters. */
export function phoneSearchSql(column: string, input: string, defaultCountry: string): PhoneSearchFragment | null {
  const text = input.trim();
  const anyOf = (patterns: string[]) => `(${patterns.map(() => `${column} LIKE ?`).join(' OR ')})`;
  const fragment = (matchParams: string[], ranks: string[][]) => ({
    match: anyOf(matchParams),
    matchParams,
    rank: `CASE ${ranks.map((patterns, rank) => `WHEN ${anyOf(patterns)} THEN ${rank}`).join(' ')} ELSE 3 END`,
    rankParams: ranks.flat(),
  });

  if (/^\d+$/.test(text) && text.length <= PHONE_SUFFIX_SEARCH_MAX_DIGITS) {
    const prefix = nationalPrefixDigits(text, defaultCountry);
    const ranks = prefix ? [[`%${text}`], [`${prefix}%`]] : [[`%${text}`]];
    return fragment(ranks.flat(), ranks);
  }
  const variants = phoneSearchDigitVariants(text, defaultCountry);
  if (variants.length === 0) return null;
  const inside = variants.map((variant) => `%${variant}%`);
  return fragment(inside, [variants, variants.map((variant) => `%${variant}`), inside]);
}

/** How a stored number begins when these digits are the start of a local one. */
function nationalPrefixDigits(digits: string, defaultCountry: string): string | null {
  const region = defaultCountry.toUpperCase();
  const national = withoutLeadingZeros(digits);
  if (digits.length < 3 || national.length < 2 || !isSupportedCountry(region)) return null;
  return getCountryCallingCode(region) + national;
}

function withoutLeadingZeros(digits: string): string {
  return digits.replace(/^0+/, '');
}
