import { getSettingValue } from '../../db/settings/settings-store.ts';
import { trimmedText } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { localeOfCountry } from '../../rules/regional/countries.ts';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { getCurrencySymbol } from '../../rules/regional/currency-symbols.ts';
import { isLocalePreferenceSupported, type LocalePreferenceKey } from '../../rules/regional/locale-preferences.ts';
import {
  type RegionalSnapshot,
  resolveRegionalSnapshot,
  resolveTenantCurrency,
} from '../../rules/regional/regional-snapshot.ts';

/** The store's regional snapshot from the current settings. Refuses with 409 until setup has stored a country. */
export function getRegionalSnapshot(): RegionalSnapshot {
  return resolveRegionalSnapshot({
    country: getSettingValue('country') ?? undefined,
    currency: getSettingValue('currency'),
    timezone: getSettingValue('timezone'),
    currency_display: getSettingValue('currency_display'),
    number_digits: getSettingValue('number_digits'),
    calendar: getSettingValue('calendar'),
  });
}

/** The country code as stored; empty before setup. */
export function getStoredCountry(): string {
  return getSettingValue('country') ?? '';
}

/** The store's currency code. Refuses with 409 until setup has stored a country. */
export function getTenantCurrency(): string {
  return resolveTenantCurrency(getSettingValue('currency'), getStoredCountry());
}

export function getTenantFractionDigits(): number {
  return getCurrencyFractionDigits(getTenantCurrency());
}

export function getTenantMinorUnitFactor(): number {
  return getCurrencyMinorUnitFactor(getTenantCurrency());
}

/** What is stored as `currency_symbol`. */
export function deriveCurrencySymbol(currency: string, country: string): string {
  return getCurrencySymbol(currency, localeOfCountry(country));
}

/** Marks the country as confirmed when the owner confirms it explicitly or changes it. */
export function countryConfirmationPatch(
  submitted: unknown,
  stored: unknown,
  explicit: unknown,
): { country_confirmed_at?: string } {
  const country = trimmedText(submitted).toUpperCase();
  const changed = /^[A-Z]{2}$/.test(country) && country !== trimmedText(stored).toUpperCase();
  return explicit === true || changed ? { country_confirmed_at: new Date().toISOString() } : {};
}

/** Every stored amount is in the store's currency, so only the currency reset may change it. */
export function assertCurrencyUnchanged(requested: string): void {
  const current = getSettingValue('currency') ?? '';
  if (requested !== current) {
    throw new Refusal(409, 'currency_change_requires_reset', {
      current_currency: current,
      requested_currency: requested,
    });
  }
}

export function readLocalePreference(key: LocalePreferenceKey, value: unknown, country: string): string {
  if (typeof value === 'string' && isLocalePreferenceSupported(key, value, country)) return value;
  throw new Refusal(400, `Invalid ${key} for country ${country}`);
}
