/*
 * Pairs the stored country, which counts only once a confirmation setting is filled, with three
 * readings from the operating system. Each reading runs separately inside a guard, so one that
 * throws or comes back blank turns into null and the others still get through.
 */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { host } from '../../platform/host.ts';
import { trimmedText } from '../../rules/fields.ts';

const MAX_LOCALE_LENGTH = 35;
const MAX_TIMEZONE_LENGTH = 100;

/** The store's location as it may be reported to outside services. An unconfirmed country is left out. */
export function readCountryProvenance() {
  const confirmed = isCountryConfirmed();
  return {
    country: confirmed ? countryCode(getSettingValue('country')) : null,
    countrySource: confirmed ? 'user' : 'default',
    osCountry: systemSignal(() => countryCode(host().systemLocale().region)),
    osLocale: systemSignal(() => host().systemLocale().locale, MAX_LOCALE_LENGTH),
    osTimezone: systemSignal(() => Intl.DateTimeFormat().resolvedOptions().timeZone, MAX_TIMEZONE_LENGTH),
  };
}

function isCountryConfirmed(): boolean {
  return trimmedText(getSettingValue('country_confirmed_at')) !== '';
}

/**
 * Case and outer spaces are forgiven, the length is not: ' us ' gives 'US', while 'USA' gives
 * null.
 */
function countryCode(value: string | null): string | null {
  const code = trimmedText(value).toUpperCase();
  return /^[A-Z]{2}$/.test(code) ? code : null;
}

/**
 * Takes a function instead of a value so that an error thrown by the platform call lands inside
 * the try.
 */
function systemSignal(read: () => string | null, maxLength?: number): string | null {
  try {
    return trimmedText(read()).slice(0, maxLength) || null;
  } catch {
    return null;
  }
}
