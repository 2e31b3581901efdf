import { localeOfCountry } from './countries.ts';
import { getCurrencyFractionDigits, standardFractionDigits } from './currencies.ts';
import { currencySymbolDisplay, GENERIC_CURRENCY_SIGN, getCurrencySymbol } from './currency-symbols.ts';
import { dateFormatter, FALLBACK_LOCALE, memoize, numberFormatter } from './formatters.ts';
import type { LocalePreferences } from './locale-preferences.ts';

/** A missing record or member takes its neutral value. */
type Preferences = Partial<LocalePreferences> | null | undefined;
type Code = string | null | undefined;

/** Tomans exist only on screen and paper: a stored amount is always in rials. */
const RIALS_PER_TOMAN = 10;
const TOMAN_WORD = 'تومان';

function numberingSystemOf(preferences: Preferences): 'latn' | undefined {
  return preferences?.digits === 'latin' ? 'latn' : undefined;
}

function showsTomans(currency: Code, preferences: Preferences): boolean {
  return currency === 'IRR' && (preferences?.currencyDisplay ?? 'rial') !== 'rial';
}

function tomanLetter(preferences: Preferences): string {
  return preferences?.digits === 'latin' ? 'T' : 'ت';
}

function currencyOptions(currency: string, digits: number): Intl.NumberFormatOptions {
  return {
    style: 'currency',
    currency,
    currencyDisplay: currencySymbolDisplay(currency),
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  };
}

/** A plain number with the locale's grouping and at most three decimals. */
function formatNumber(value: number, locale = FALLBACK_LOCALE, numberingSystem?: string): string {
  try {
    return numberFormatter(locale, { numberingSystem }).format(value);
  } catch {
    return String(value);
  }
}

/**
 * An amount with its currency's customary decimals, regardless of the store's preferences and arithmetic.
 * Exported for the screens.
 */
export function formatCurrency(amount: number, currency: Code, locale = FALLBACK_LOCALE): string {
  if (!currency) return amount.toFixed(2);
  try {
    return numberFormatter(locale, currencyOptions(currency, standardFractionDigits(currency))).format(amount);
  } catch {
    return `${currency} ${amount.toFixed(2)}`;
  }
}

/** An amount in major units the way the store wants it shown. Never fails. */
export function formatMoney(
  amount: number,
  currency: Code,
  locale = FALLBACK_LOCALE,
  preferences?: Preferences,
): string {
  const numberingSystem = numberingSystemOf(preferences);
  if (showsTomans(currency, preferences)) {
    const unit = preferences?.currencyDisplay === 'toman' ? ` ${TOMAN_WORD}` : tomanLetter(preferences);
    return formatNumber(amount / RIALS_PER_TOMAN, locale, numberingSystem) + unit;
  }
  if (!currency) return formatNumber(amount, locale, numberingSystem);

  // Rials are stored with two decimals and shown with none.
  const digits = currency === 'IRR' ? 0 : getCurrencyFractionDigits(currency);
  const options = { ...currencyOptions(currency, digits), numberingSystem };
  try {
    const text = numberFormatter(locale, options).format(amount);
    if (!text.includes(GENERIC_CURRENCY_SIGN)) return text;
    return numberFormatter(locale, { ...options, currencyDisplay: 'code' }).format(amount);
  } catch {
    return `${currency} ${formatNumber(amount, locale, numberingSystem)}`;
  }
}

export function formatCurrencyForTenant(
  amount: number,
  country: Code,
  currency: Code,
  preferences?: Preferences,
): string {
  return formatMoney(amount, currency, localeOfCountry(country), preferences);
}

export function formatNumberForTenant(value: number, country: Code, preferences?: Preferences): string {
  return formatNumber(value, localeOfCountry(country), numberingSystemOf(preferences));
}

const dateDefaults = memoize((locale: string) => dateFormatter(locale).resolvedOptions());

const CALENDARS = new Map<string | undefined, string>([
  ['gregorian', 'gregory'],
  ['persian', 'persian'],
]);

/**
 * An instant in the store's time zone. Digits and calendar follow the store's country and preferences even when the
 * words come from another `displayLocale`. Fails only for an invalid instant.
 */
export function formatDateForTenant(
  instant: Date,
  country: Code,
  timeZone: string,
  preferences?: Preferences,
  options: Intl.DateTimeFormatOptions = {},
  displayLocale?: string,
): string {
  const tenantLocale = localeOfCountry(country);
  try {
    const defaults = dateDefaults(tenantLocale);
    return dateFormatter(displayLocale || tenantLocale, {
      timeZone,
      numberingSystem: numberingSystemOf(preferences) ?? defaults.numberingSystem,
      calendar: CALENDARS.get(preferences?.calendar) ?? defaults.calendar,
      ...options,
    }).format(instant);
  } catch {
    return instant.toISOString();
  }
}

/** How an amount input shows and saves money, which differ where rials are typed as tomans. */
export interface CurrencyUnitAdapter {
  /** From stored to displayed amount. */
  scale: number;
  label: string;
  step: string;
  maxDecimals: number;
  toDisplay(stored: number): number;
  toStored(displayed: number): number;
  formatInput(displayed: number): string;
}

function roundTo(value: number, places: number): number {
  return Number(value.toFixed(places));
}

/** Exported for the screens. */
export function getCurrencyUnitAdapter(
  currency: string,
  country?: Code,
  preferences?: Preferences,
): CurrencyUnitAdapter {
  if (showsTomans(currency, preferences)) {
    return {
      scale: 1 / RIALS_PER_TOMAN,
      label: preferences?.currencyDisplay === 'toman_short' ? tomanLetter(preferences) : TOMAN_WORD,
      step: '0.001',
      maxDecimals: 3,
      toDisplay: (stored) => roundTo(stored / RIALS_PER_TOMAN, 4),
      toStored: (displayed) => roundTo(displayed * RIALS_PER_TOMAN, 2),
      formatInput: (displayed) => String(roundTo(displayed, 3)),
    };
  }
  const digits = getCurrencyFractionDigits(currency);
  const round = (amount: number) => roundTo(amount, digits);
  return {
    scale: 1,
    label: currency === 'KGS' ? getCurrencySymbol(currency, localeOfCountry(country)) : currency,
    step: (10 ** -digits).toFixed(digits),
    maxDecimals: digits,
    toDisplay: round,
    toStored: round,
    formatInput: (displayed) => String(round(displayed)),
  };
}

/** A business date in the locale's medium style. What is not of the form "YYYY-MM-DD" comes back as it is. */
export function formatBusinessDate(date: string, locale = FALLBACK_LOCALE, preferences?: Preferences): string {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(date.trim()) ?? [];
  if (year === undefined) return date;
  try {
    return dateFormatter(locale, {
      dateStyle: 'medium',
      timeZone: 'UTC',
      numberingSystem: numberingSystemOf(preferences),
      calendar: CALENDARS.get(preferences?.calendar),
    }).format(Date.UTC(Number(year), Number(month) - 1, Number(day), 12));
  } catch {
    return date;
  }
}
