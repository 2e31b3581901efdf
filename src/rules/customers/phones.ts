import {
  getCountryCallingCode,
  isSupportedCountry,
  type PhoneNumber,
  parsePhoneNumberFromString,
} from 'libphonenumber-js/max';
import { isOneOf, toText } from '../fields.ts';

/** Shorter ones are everyday landline numbers in countries that dial no zero first, such as Greece and Brazil. */
const MIN_DIGITS_WITHOUT_PLUS = 11;

export interface ParsedPhone {
  /** "+", the calling code and the national number, such as +996700123456. */
  e164: string;
  /** "+" and the calling code, such as +996. */
  countryCode: string;
}

export type OptionalPhoneResult =
  | { valid: true; e164: string | null; countryCode: string | null }
  | { valid: false; e164: null; countryCode: null; error: string };

/**
 * Reads the whole input as one valid phone number, or gives null. A national number needs the store's country;
 * an international one is read without it, so a store that is not set up yet can still take one. Never throws.
 */
export function parsePhoneE164(input: unknown, defaultCountry?: string | null): ParsedPhone | null {
  try {
    const text = String(input ?? '').trim();
    const region = (defaultCountry ?? '').toUpperCase();
    if (!text || (!text.startsWith('+') && !region)) return null;
    const asWritten = parsePhoneNumberFromString(text, {
      defaultCountry: isSupportedCountry(region) ? region : undefined,
      extract: false,
    });
    if (!asWritten?.isValid()) return null;
    const phone = mobileWithoutPlus(text, asWritten) ?? asWritten;
    return { e164: phone.number, countryCode: `+${phone.countryCallingCode}` };
  } catch {
    return null;
  }
}

/**
 * Spreadsheets drop the "+" of a number. In countries with very long landline numbers, such as Germany, the rest is also
 * a valid national number. It is taken for one unless only the number with its "+" is a mobile number.
 */
function mobileWithoutPlus(text: string, national: PhoneNumber): PhoneNumber | undefined {
  const digits = stripPhoneDigits(text);
  if (digits.length < MIN_DIGITS_WITHOUT_PLUS || digits !== national.nationalNumber || isMobile(national)) return;
  const international = parsePhoneNumberFromString(`+${digits}`);
  return international && isMobile(international) ? international : undefined;
}

function isMobile(phone: PhoneNumber): boolean {
  return isOneOf(['MOBILE', 'FIXED_LINE_OR_MOBILE'], phone.getType());
}

/** A phone field that may be left blank: blank is valid and has no number. */
export function normalizeOptionalPhone(input: unknown, defaultCountry?: string | null): OptionalPhoneResult {
  if (input === undefined || input === null || (typeof input === 'string' && input.trim() === '')) {
    return { valid: true, e164: null, countryCode: null };
  }
  const phone = parsePhoneE164(input, defaultCountry);
  if (phone) return { valid: true, ...phone };
  return {
    valid: false,
    e164: null,
    countryCode: null,
    error: 'Invalid phone number format. Please provide a valid phone number with optional country code.',
  };
}

/** "+" and the country's calling code; "+1" for a country that the phone library does not know. */
export function dialCodeFor(country?: string | null): string {
  const region = (country ?? '').toUpperCase();
  return isSupportedCountry(region) ? `+${getCountryCallingCode(region)}` : '+1';
}

/** The ASCII digits of the input; the digits of other scripts are dropped with everything else. */
export function stripPhoneDigits(input: unknown): string {
  return toText(input ?? '').replace(/\D/g, '');
}
