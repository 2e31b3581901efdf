import { dialCodeFor } from '../customers/phones.ts';
import { type CountryRow, SUPPORTED } from './country-table.ts';
import { FALLBACK_LOCALE } from './formatters.ts';

export interface CountryProfile extends Omit<CountryRow, 'tz'> {
  readonly code: string;
  /** In English. */
  readonly name: string;
  readonly timezone: string;
  readonly dialCode: string;
}

/**
 * Neutral labels for a screen that has no country to show. It is not a country, and nothing falls back to it.
 * Exported for the screens.
 */
export const DEFAULT_COUNTRY_PROFILE = {
  dialCode: '+1',
  locale: 'en-US',
  taxIdLabel: 'Tax ID',
  taxName: 'Tax',
} as const;

/** Countries that head the list, ahead of the alphabet. */
const LISTED_FIRST = ['IN', 'AR'];

const regionNames = new Intl.DisplayNames(['en'], { type: 'region', fallback: 'none' });

/** The English name of any region, or the code as given when there is none. Exported for the screens. */
export function countryName(code: string): string {
  try {
    return regionNames.of(code.toUpperCase()) ?? code;
  } catch {
    return code;
  }
}

function build(code: string, { currency, tz, ...rest }: CountryRow): CountryProfile {
  return { code, name: countryName(code), currency, timezone: tz, dialCode: dialCodeFor(code), ...rest };
}

function rank({ code }: CountryProfile): number {
  return LISTED_FIRST.includes(code) ? LISTED_FIRST.indexOf(code) : LISTED_FIRST.length;
}

/** Exported for the screens. */
export const COUNTRIES: readonly CountryProfile[] = Object.entries(SUPPORTED)
  .map(([code, row]) => build(code, row))
  .sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));

const PROFILES = new Map(COUNTRIES.map((profile) => [profile.code, profile]));

/** Finds a country by its code in either case. The code is not trimmed. */
export function getCountryByCode(code: string | null | undefined): CountryProfile | undefined {
  return code ? PROFILES.get(code.toUpperCase()) : undefined;
}

/** The locale to format in for a country, whether or not the table knows it. */
export function localeOfCountry(code: string | null | undefined): string {
  return getCountryByCode(code)?.locale ?? FALLBACK_LOCALE;
}
