import { normalizeWord } from '../customers/signup-messages.ts';

const OPT_OUT_MAX_EXTRA_WORDS = 2;

/** English, Russian, Kyrgyz, Kazakh and Uzbek. */
const OPT_OUT_PHRASES = [
  ...['opt out', 'stop', 'unsubscribe', 'optout'],
  ...['стоп', 'отписаться', 'отписка', 'отписать'],
  ...['токто', 'токтот'],
  ...['тоқта', 'токта', 'тоқтату'],
  ...['toʻxtat', 'toxtat', 'тўхтат'],
].map((phrase) => phrase.split(' '));

/** A stop word must open the message and be nearly all of it: "please stop by" opts nobody out. */
export function isAutoOptOutText(body: unknown): boolean {
  if (typeof body !== 'string') return false;
  const words = normalizeWord(body).split(' ');
  return OPT_OUT_PHRASES.some(
    (phrase) => words.length <= phrase.length + OPT_OUT_MAX_EXTRA_WORDS && phrase.every((word, i) => words[i] === word),
  );
}
