import { numberFormatter } from './formatters.ts';
import type { RegionalSnapshot } from './regional-snapshot.ts';

export type LocalizedAmountFormat = Pick<
  RegionalSnapshot,
  'currencySymbol' | 'decimalSeparator' | 'groupSeparator' | 'locale'
>;

/**
 * Whether the group separators sit exactly where the locale puts them. This is what keeps "12.5" typed in a German
 * store from being read as 125.
 */
function hasValidLocaleGrouping(integerDigits: string, format: LocalizedAmountFormat): boolean {
  const { groupSeparator, locale } = format;
  if (!groupSeparator || !integerDigits.includes(groupSeparator)) return true;
  const digits = integerDigits.replaceAll(groupSeparator, '');
  if (!/^\d+$/.test(digits)) return false;
  try {
    const grouped = numberFormatter(locale, { numberingSystem: 'latn', useGrouping: 'always' }).format(BigInt(digits));
    return grouped === integerDigits;
  } catch {
    return false;
  }
}

/** The text without its currency symbol, which may appear once, at the start or the end; null in any other case. */
function withoutSymbol(text: string, symbol: string): string | null {
  if (!symbol || !text.includes(symbol)) return text;
  const pieces = text.split(symbol);
  return pieces.length === 2 && pieces.includes('') ? pieces.join('').trim() : null;
}

/** An amount in the store's notation as plain decimal text, with its digits as written; null when it is not one. */
export function canonicalizeLocalizedAmount(
  raw: string | null | undefined,
  format: LocalizedAmountFormat,
): string | null {
  const text = withoutSymbol((raw ?? '').trim(), format.currencySymbol);
  if (!text) return null;

  const sign = /^[+-]/.exec(text)?.[0] ?? '';
  const [integer = '', ...fractions] = text.slice(sign.length).split(format.decimalSeparator);
  if (fractions.length > 1 || !hasValidLocaleGrouping(integer, format)) return null;

  const plain = [integer.replaceAll(format.groupSeparator, ''), ...fractions].join('.');
  return plain !== '' && /^\d*(\.\d*)?$/.test(plain) ? sign + plain : null;
}

/** A CSV cell that `canonicalizeLocalizedAmount` reads back to the same value: ungrouped and unrounded. */
export function formatAmountForCsv(value: number, format: Pick<RegionalSnapshot, 'decimalSeparator'>): string {
  return String(value).replace('.', format.decimalSeparator);
}
