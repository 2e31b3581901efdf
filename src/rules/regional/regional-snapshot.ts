import { Refusal } from '../refusal.ts';
import { type CountryProfile, getCountryByCode } from './countries.ts';
import { canonicalCurrencyCode, getCurrencyFractionDigits } from './currencies.ts';
import { getCurrencySymbol, regionalCurrencyPosition } from './currency-symbols.ts';
import { memoize, numberFormatter } from './formatters.ts';
import { type LocalePreferences, resolveStoredLocalePreference } from './locale-preferences.ts';
import { isValidTimeZone } from './time-zones.ts';

/** Everything regional about a store. It is derived from the settings whenever it is needed, and never stored. */
export interface RegionalSnapshot {
  country: string;
  locale: string;
  currency: string;
  currencySymbol: string;
  currencyPosition: 'prefix' | 'suffix';
  currencyFractionDigits: number;
  decimalSeparator: string;
  /** Empty in a locale that does not group. */
  groupSeparator: string;
  /** Always a valid zone. */
  timezone: string;
  preferences: LocalePreferences;
}

/** The stored settings a snapshot is made from. Without the last three the preferences come out neutral. */
export interface RegionalSettings {
  country?: string | null;
  currency?: string | null;
  timezone?: string | null;
  currency_display?: string | null;
  number_digits?: string | null;
  calendar?: string | null;
}

/** There is no default country: money cannot be counted until setup has stored one. */
export class RegionalNotConfiguredError extends Refusal {
  override readonly name = 'RegionalNotConfiguredError';

  constructor(value: unknown, field = 'country') {
    super(409, `Regional settings are not configured (${field}: ${JSON.stringify(value)})`);
  }
}

function requireCountry(code: string | null | undefined): CountryProfile {
  const profile = getCountryByCode(code);
  if (!profile) throw new RegionalNotConfiguredError(code);
  return profile;
}

/** The stored currency when it looks like a code, else the country's. Whoever stores a currency checks it is real. */
export function resolveTenantCurrency(currency: unknown, country: string | null | undefined): string {
  const profile = requireCountry(country);
  return canonicalCurrencyCode(currency) ?? profile.currency;
}

const regionalNumberSeparators = memoize((locale: string) => {
  const parts = numberFormatter(locale).formatToParts(12345.6);
  return {
    decimalSeparator: parts.find((part) => part.type === 'decimal')?.value ?? '.',
    groupSeparator: parts.find((part) => part.type === 'group')?.value ?? '',
  };
});

export function resolveRegionalSnapshot(settings: RegionalSettings): RegionalSnapshot {
  const { code, locale, timezone } = requireCountry(settings.country);
  const currency = resolveTenantCurrency(settings.currency, code);
  return {
    country: code,
    locale,
    currency,
    currencySymbol: getCurrencySymbol(currency, locale),
    currencyPosition: regionalCurrencyPosition(locale, currency),
    currencyFractionDigits: getCurrencyFractionDigits(currency),
    ...regionalNumberSeparators(locale),
    timezone: isValidTimeZone(settings.timezone) ? settings.timezone : timezone,
    preferences: {
      currencyDisplay: resolveStoredLocalePreference('currency_display', settings.currency_display, code),
      digits: resolveStoredLocalePreference('number_digits', settings.number_digits, code),
      calendar: resolveStoredLocalePreference('calendar', settings.calendar, code),
    },
  };
}
