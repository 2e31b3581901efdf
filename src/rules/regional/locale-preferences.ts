import { getCountryByCode } from './countries.ts';

/** How a store wants money, digits and dates shown. Only Iran offers more than the neutral values. */
export interface LocalePreferences {
  /** "rial", "toman" or "toman_short"; consulted for IRR only. */
  currencyDisplay: string;
  /** "locale" or "latin". */
  digits: string;
  /** "locale", "persian" or "gregorian". */
  calendar: string;
}

export const LOCALE_PREFERENCE_KEYS = ['currency_display', 'number_digits', 'calendar'] as const;
export type LocalePreferenceKey = (typeof LOCALE_PREFERENCE_KEYS)[number];

const PREFERENCES: Record<LocalePreferenceKey, { field: keyof LocalePreferences; neutral: string }> = {
  currency_display: { field: 'currencyDisplay', neutral: 'rial' },
  number_digits: { field: 'digits', neutral: 'locale' },
  calendar: { field: 'calendar', neutral: 'locale' },
};

export function isLocalePreferenceKey(key: string): key is LocalePreferenceKey {
  return Object.hasOwn(PREFERENCES, key);
}

export function isLocalePreferenceSupported(
  key: LocalePreferenceKey,
  value: string,
  country: string | null | undefined,
): boolean {
  const { field, neutral } = PREFERENCES[key];
  return value === neutral || (getCountryByCode(country)?.localeOptions?.[field].includes(value) ?? false);
}

/** The preference in force: a value that suited an earlier country reads as neutral once the country has changed. */
export function resolveStoredLocalePreference(
  key: LocalePreferenceKey,
  stored: string | null | undefined,
  country: string | null | undefined,
): string {
  return stored && isLocalePreferenceSupported(key, stored, country) ? stored : PREFERENCES[key].neutral;
}
