import { FALLBACK_LOCALE, memoize, numberFormatter } from './formatters.ts';

/** What the locale data shows for a currency it has no symbol for. */
export const GENERIC_CURRENCY_SIGN = '¤';

/** The narrow symbol of KGS (U+20C0) has no glyph in most screen and printer fonts. */
export function currencySymbolDisplay(currency: string): 'symbol' | 'narrowSymbol' {
  return currency === 'KGS' ? 'symbol' : 'narrowSymbol';
}

/** The parts of a sample amount; none when the currency or the locale is malformed. */
const sampleParts = memoize((amount: number, currency: string, locale: string): Intl.NumberFormatPart[] => {
  try {
    const currencyDisplay = currencySymbolDisplay(currency);
    return numberFormatter(locale, { style: 'currency', currency, currencyDisplay }).formatToParts(amount);
  } catch {
    return [];
  }
});

/** The currency's symbol in a locale, or its code where there is none. An absent currency comes back as it is. */
export function getCurrencySymbol(currency: string, locale?: string): string;
export function getCurrencySymbol(currency: string | null | undefined, locale?: string): string | null | undefined;
export function getCurrencySymbol(currency: string | null | undefined, locale = FALLBACK_LOCALE) {
  if (!currency) return currency;
  const symbol = sampleParts(0, currency, locale).find((part) => part.type === 'currency')?.value;
  return symbol && symbol !== GENERIC_CURRENCY_SIGN ? symbol : currency;
}

export function regionalCurrencyPosition(locale: string, currency: string): 'prefix' | 'suffix' {
  const types = sampleParts(1, currency, locale).map((part) => part.type);
  return types.indexOf('currency') > types.indexOf('integer') ? 'suffix' : 'prefix';
}
