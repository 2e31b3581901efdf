import { dateFormatter, FALLBACK_LOCALE, memoize } from './formatters.ts';

const MAX_TIME_ZONE_LENGTH = 100;

const isKnownZone = memoize((timeZone: string) => {
  try {
    dateFormatter(FALLBACK_LOCALE, { timeZone });
    return true;
  } catch {
    return false;
  }
});

/** Whether a value is an IANA zone name, or an alias of one, that this runtime knows. */
export function isValidTimeZone(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_TIME_ZONE_LENGTH && isKnownZone(value);
}

/** Exported for the screens. */
export function listTimeZones(): string[] {
  try {
    return Intl.supportedValuesOf('timeZone').toSorted();
  } catch {
    return [];
  }
}
