/** Used for a locale that the runtime has no data for (dv-MV). Otherwise the machine's own locale would be used. */
export const FALLBACK_LOCALE = 'en-US';

/** Far more than one store uses. Time zones come from requests, so the caches need some bound. */
const MAX_CACHED = 1000;

/** Remembers what a costly pure function gave for each list of JSON arguments. A throw is not remembered. */
export function memoize<Args extends unknown[], Result extends object | string | boolean>(
  compute: (...args: Args) => Result,
): (...args: Args) => Result {
  const results = new Map<string, Result>();
  return (...args) => {
    const key = JSON.stringify(args);
    let result = results.get(key);
    if (result === undefined) {
      result = compute(...args);
      if (results.size >= MAX_CACHED) results.clear();
      results.set(key, result);
    }
    return result;
  };
}

/** A shared number formatter. Throws, as `Intl` does, for a malformed locale or option. */
export const numberFormatter = memoize(
  (locale: string, options: Intl.NumberFormatOptions = {}) => new Intl.NumberFormat([locale, FALLBACK_LOCALE], options),
);

/**
 * Where the runtime's own dates mislead, those of a neighbour: it writes the month first in Sri Lanka and the Maldives, and
 * one in the afternoon as "01:00:00" in Argentina.
 */
function datesLocale(locale: string): string {
  return locale.replace(/^(?:en-LK|dv-MV)\b/, 'en-IN').replace(/^es-AR\b/, 'es-419');
}

/** A shared date formatter. Throws, as `Intl` does, for a malformed locale or option and an unknown time zone. */
export const dateFormatter = memoize(
  (locale: string, options: Intl.DateTimeFormatOptions = {}) =>
    new Intl.DateTimeFormat([datesLocale(locale), FALLBACK_LOCALE], options),
);

/** Orders names as people do: case and accents do not count, and "2" comes before "10". */
export const nameCollator = memoize(
  (locale: string) => new Intl.Collator([locale, FALLBACK_LOCALE], { sensitivity: 'base', numeric: true }),
);
