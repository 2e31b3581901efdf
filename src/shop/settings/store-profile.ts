/*
 * Reads and saves the store's business profile and its tax part, both kept as settings rows. A
 * save first passes the request through readers that refuse by throwing, then hands one set of
 * entries to `saveSettings`, emits `storeProfileSaved` with its section and answers with the
 * settings read afresh. A field that was not sent is carried as undefined, which leaves its row
 * alone, while an empty text is a value and can clear it; the three locale preferences are the
 * exception and are rewritten by each business save. The tax ID rules come in as an argument, and
 * the phone and Instagram readers also serve other callers.
 */
import {
  getSettingValue,
  isSettingNotFalse,
  isSettingTrue,
  isSettingTrueOrOne,
  settingOr,
  settingText,
} from '../../db/settings/settings-store.ts';
import { MAX_LOGO_RASTER_JSON_LENGTH, parseReceiptLogoData } from '../../print/raster/logo.ts';
import { normalizeBusinessDayStartTime } from '../../rules/business-date.ts';
import { normalizeOptionalPhone } from '../../rules/customers/phones.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getCountryByCode } from '../../rules/regional/countries.ts';
import type { TaxIdFormat } from '../../rules/regional/country-table.ts';
import { canonicalCurrencyCode } from '../../rules/regional/currencies.ts';
import {
  LOCALE_PREFERENCE_KEYS,
  type LocalePreferenceKey,
  resolveStoredLocalePreference,
} from '../../rules/regional/locale-preferences.ts';
import { isValidTimeZone } from '../../rules/regional/time-zones.ts';
import { emit } from '../events.ts';
import { BILL_CONTENT_KEYS } from './keys.ts';
import {
  assertCurrencyUnchanged,
  countryConfirmationPatch,
  deriveCurrencySymbol,
  getStoredCountry,
  readLocalePreference,
} from './regional.ts';
import { asSent, boolFlag, saveSettings } from './values.ts';

/** What the profile needs from the tax area, which is in a higher layer. */
export interface TaxIdRules {
  resolveTaxIdFormat(country: string): TaxIdFormat | null;
  validateTaxRegistrationNumber(country: string, value: string): { valid: boolean; format: TaxIdFormat | null };
}

/**
 * One message for all three fields, so the caller is not told which of them failed. `writeSetting`
 * uses it too, for a country or a timezone.
 */
export const INVALID_LOCATION = 'Invalid timezone, currency, or country';

/**
 * Counted in characters of the data URI, so the base64 overhead uses up part of it.
 */
const MAX_LOGO_LENGTH = 250_000;
const MAX_INSTAGRAM_HANDLE_LENGTH = 100;

/**
 * `asSent` copies these without looking at them. The ones that need a check, such as the country,
 * the timezone, the tax number and the logos, get it in `saveBusinessSettings` beforehand, so a
 * key added here is stored unchecked unless a check is added there.
 */
const BUSINESS_KEYS_STORED_AS_SENT = [
  'business_name',
  'timezone',
  'country',
  'language',
  'tax_registration_number',
  'state_code',
  'business_address',
  'billing_type',
  'tables_required',
  'tax_registered',
  ...BILL_CONTENT_KEYS,
  'bill_delivery_show_customer_phone_always',
  'receipt_logo',
  'receipt_logo_raster',
];

const TAX_KEYS = ['tax_registered', 'tax_registration_number', 'state_code', 'tax_scheme', 'country'];

export function getBusinessSettings(taxIds: TaxIdRules) {
  // Read once, so that the country returned, the three preferences and the tax ID format in one
  // answer all belong together.
  const country = getStoredCountry();
  return {
    business_name: settingOr('business_name', ''),
    timezone: settingOr('timezone', ''),
    business_day_start_time: settingOr('business_day_start_time', '00:00'),
    currency: settingOr('currency', ''),
    country,
    language: settingOr('language', 'en'),
    tax_registration_number: settingOr('tax_registration_number', ''),
    state_code: settingOr('state_code', ''),
    business_address: settingOr('business_address', ''),
    business_phone: settingOr('business_phone', ''),
    instagram_handle: settingOr('instagram_handle', ''),
    billing_type: settingOr('billing_type', 'postpaid'),
    tables_required: isSettingNotFalse('tables_required'),
    tax_registered: isSettingTrueOrOne('tax_registered'),
    bill_show_name: isSettingNotFalse('bill_show_name'),
    bill_show_address: isSettingNotFalse('bill_show_address'),
    bill_show_phone: isSettingNotFalse('bill_show_phone'),
    bill_show_tax_id: isSettingTrue('bill_show_tax_id'),
    bill_show_tax_breakdown: isSettingNotFalse('bill_show_tax_breakdown'),
    bill_show_customer_name: isSettingNotFalse('bill_show_customer_name'),
    bill_show_customer_phone: isSettingNotFalse('bill_show_customer_phone'),
    bill_delivery_show_customer_phone_always: isSettingNotFalse('bill_delivery_show_customer_phone_always'),
    bill_show_table_number: isSettingNotFalse('bill_show_table_number'),
    bill_show_logo: isSettingTrue('bill_show_logo'),
    receipt_logo: settingOr('receipt_logo', ''),
    receipt_logo_raster: settingOr('receipt_logo_raster', ''),
    bill_footer_message: settingOr('bill_footer_message', ''),
    bill_template: settingOr('bill_template', 'classic'),
    currency_display: storedPreference('currency_display', country),
    number_digits: storedPreference('number_digits', country),
    calendar: storedPreference('calendar', country),
    tax_id_format: taxIds.resolveTaxIdFormat(country),
  };
}

/** Checks the whole request, then saves its fields and the settings derived from them. */
export function saveBusinessSettings(fields: Fields, taxIds: TaxIdRules) {
  checkLogos(fields);
  const { currency, country: sentCountry } = readLocation(fields);
  const dayStart = readDayStart(fields.business_day_start_time);
  // The code is already canonical here, so a different spelling of the present currency does not
  // count as a change.
  if (currency !== undefined) assertCurrencyUnchanged(currency);
  // The country as it will be after this save. The preferences, the tax ID, the phone and the
  // symbol are judged by it, so a request that changes both country and phone has its phone read
  // for the new country.
  const country = sentCountry ?? getStoredCountry();
  const preferences = preferencesFor(country, fields);
  checkTaxId(fields.tax_registration_number, country, taxIds);
  // A blank phone reads as '', which clears the stored number, so the reader runs only for a phone
  // that was sent.
  const phone = fields.business_phone === undefined ? undefined : readBusinessPhone(fields.business_phone, country);

  // The entries are built before anything is written, so `getStoredCountry()` still gives the old
  // country and a change from FR to DE is recognised and stamped. Keep the checked entries below
  // the spreads, because a later entry wins over an earlier one with the same key.
  saveSettings({
    ...asSent(fields, BUSINESS_KEYS_STORED_AS_SENT),
    ...preferences,
    ...countryConfirmationPatch(sentCountry, getStoredCountry(), fields.country_selected),
    currency,
    currency_symbol: currency || sentCountry ? currencySymbolIn(country) : undefined,
    business_day_start_time: dayStart,
    business_phone: phone,
    instagram_handle: fields.instagram_handle === undefined ? undefined : readInstagramHandle(fields.instagram_handle),
    bill_show_logo: boolFlag(fields.bill_show_logo),
  });
  // Sent after `saveSettings` has returned, so a save that throws announces nothing.
  emit('storeProfileSaved', { section: 'business' });
  return getBusinessSettings(taxIds);
}

export function getTaxSettings(taxIds: TaxIdRules) {
  const country = getStoredCountry();
  return {
    tax_registered: isSettingTrue('tax_registered'),
    tax_registration_number: settingOr('tax_registration_number', ''),
    state_code: settingOr('state_code', ''),
    tax_scheme: settingOr('tax_scheme', 'regular'),
    country,
    tax_id_format: taxIds.resolveTaxIdFormat(country),
  };
}

export function saveTaxSettings(fields: Fields, taxIds: TaxIdRules) {
  const { country } = fields;
  // Only an absent country skips this check; null is refused like any unknown code.
  if (country !== undefined && !isSupportedCountryCode(country)) refuse(400, 'Invalid country');
  // A country sent along with the number decides the format, so the two can be changed in one
  // request.
  checkTaxId(fields.tax_registration_number, country ?? getStoredCountry(), taxIds);

  // Without a country the `&&` yields undefined and the stored symbol stays. With one, the symbol
  // is derived again, because it depends on the country's locale as well as on the currency.
  saveSettings({ ...asSent(fields, TAX_KEYS), currency_symbol: country && currencySymbolIn(country) });
  emit('storeProfileSaved', { section: 'tax' });
  return getTaxSettings(taxIds);
}

/** The number in E.164 form; empty for a blank one. */
export function readBusinessPhone(value: unknown, country: string): string {
  const phone = normalizeOptionalPhone(value, country);
  return phone.valid ? (phone.e164 ?? '') : refuse(400, phone.error);
}

/** The code must match the country table exactly. With any other code the store could not take orders. */
function isSupportedCountryCode(value: unknown): value is string {
  return typeof value === 'string' && getCountryByCode(value)?.code === value;
}

function readLocation({ timezone, currency, country }: Fields): { currency?: string; country?: string } {
  // Undefined means that no currency was sent and null that the one sent is unknown. Keeping them
  // apart lets the next line refuse the second and pass the first.
  const code = currency === undefined ? undefined : canonicalCurrencyCode(currency);
  if (code === null || (timezone !== undefined && !isValidTimeZone(timezone))) refuse(400, INVALID_LOCATION);
  if (country !== undefined && !isSupportedCountryCode(country)) refuse(400, INVALID_LOCATION);
  return { currency: code, country };
}

function readDayStart(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const time = trimmedText(value);
  // A time is accepted only if normalizing leaves it untouched, so a text that would be rewritten
  // is refused rather than quietly corrected.
  if (normalizeBusinessDayStartTime(time) === time) return time;
  refuse(400, 'Invalid business_day_start_time format (must be HH:mm between 00:00 and 11:59)');
}

export function readInstagramHandle(value: unknown): string {
  // Trimmed before it is cut, so that surrounding spaces do not use up the limit. A handle of 130
  // characters is stored as its first 100, without a refusal.
  return settingText(value).trim().slice(0, MAX_INSTAGRAM_HANDLE_LENGTH);
}

function checkLogos(fields: Fields): void {
  const read = (key: string, maxLength: number) => {
    // An absent logo is checked as '', which passes every test below, and so does a '' that was
    // sent to remove the logo. Null is not a string and is refused.
    const value = fields[key] === undefined ? '' : fields[key];
    if (typeof value !== 'string') refuse(400, `${key} must be a string`);
    if (value.length > maxLength) refuse(400, `${key} exceeds maximum size (250 KB)`);
    return value;
  };
  const logo = read('receipt_logo', MAX_LOGO_LENGTH);
  if (logo && !logo.startsWith('data:image/')) refuse(400, 'receipt_logo must be a valid data URI');
  // The length is checked inside `read`, so an oversized raster is refused before it is parsed.
  const raster = read('receipt_logo_raster', MAX_LOGO_RASTER_JSON_LENGTH);
  if (raster && !parseReceiptLogoData(raster)) refuse(400, 'receipt_logo_raster must contain valid raster data');
}

function checkTaxId(value: unknown, country: string, taxIds: TaxIdRules): void {
  // An empty number is let through in any country, so that it can be cleared.
  if (!value) return;
  const { valid, format } = taxIds.validateTaxRegistrationNumber(country, settingText(value));
  // A number is refused only when there is a format to hold it against. Where the format is null,
  // it is accepted even if `valid` is false.
  if (!valid && format) {
    refuse(400, `Tax ID does not match the expected ${country} format: ${format.description}`, {
      tax_id_format: format,
    });
  }
}

function storedPreference(key: LocalePreferenceKey, country: string): string {
  // The country is passed in rather than read here, because during a save it may be the new one
  // while the stored preference still dates from the old.
  return resolveStoredLocalePreference(key, getSettingValue(key), country);
}

/** All three preferences are written at every save, so that one that the country does not offer is reset. */
function preferencesFor(country: string, fields: Fields): Fields {
  return Object.fromEntries(
    LOCALE_PREFERENCE_KEYS.map((key) => [
      key,
      fields[key] === undefined ? storedPreference(key, country) : readLocalePreference(key, fields[key], country),
    ]),
  );
}

function currencySymbolIn(country: string): string {
  // Reading the stored currency is enough even while saving, since a sent currency that differs
  // from it has already been refused.
  return deriveCurrencySymbol(settingOr('currency', ''), country);
}
