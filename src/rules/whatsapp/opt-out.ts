const OPT_OUT_MAX_EXTRA_WORDS = 2;

/** English, Russian, Kyrgyz, Kazakh and Uzbek. */
const OPT_OUT_PHRASES = [
  ...['opt out', 'stop', 'unsubscribe', 'optout'],
  ...['стоп', 'отписаться', 'отписка', 'отписать'],
  ...['токто', 'токтот'],
  ...['тоқта', 'токта', 'тоқтату'],
  ...['toʻxtat', 'toxtat', 'тўхтат'],
].map((phrase) => phrase.split(' '));

/** Whatever a phone types for the Uzbek letter U+02BB. */
const APOSTROPHES = /[\u2018\u2019\u02BC\u0060\u00B4\u0027]/g;

/** A stop word must open the message and be nearly all of it: "please stop by" opts nobody out. */
export function isAutoOptOutText(body: unknown): boolean {
  if (typeof body !== 'string') return false;
  const words =
    body
      .toLowerCase()
      .replace(APOSTROPHES, '\u02BB')
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return OPT_OUT_PHRASES.some(
    (phrase) => words.length <= phrase.length + OPT_OUT_MAX_EXTRA_WORDS && phrase.every((word, i) => words[i] === word),
  );
}
