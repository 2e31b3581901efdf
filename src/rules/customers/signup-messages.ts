/** Reads what guests type to the sign-up bot: the keyword, a name and a birthday. */
import { isPossibleBirthday } from './birthdays.ts';

/** A letter in its own right, as in Uzbek names. Every typed apostrophe becomes this one. */
const TURNED_COMMA = '\u02BB';
const APOSTROPHES = /['\u2018\u2019\u02BC`\u00B4]/g;

const MIN_NAME_LENGTH = 2;
const MAX_NAME_LENGTH = 60;

type ScriptTable = Readonly<Record<string, string>>;

// biome-ignore format: one letter a line would hide the alphabet
const BY_SOUND: ScriptTable = {
  а: 'a', б: 'b', в: 'v', г: 'g', ғ: 'g', д: 'd', е: 'e', ё: 'e', ж: 'zh', з: 'z', и: 'i', й: 'i', і: 'i', к: 'k',
  қ: 'k', л: 'l', м: 'm', н: 'n', ң: 'n', о: 'o', ө: 'o', п: 'p', р: 'r', с: 's', т: 't', у: 'u', ү: 'u', ұ: 'u',
  ф: 'f', х: 'h', һ: 'h', ц: 'ts', ч: 'ch', ш: 'sh', щ: 'sh', ъ: '', ы: 'y', ь: '', э: 'e', ю: 'yu', я: 'ya',
};

// biome-ignore format: one letter a line would hide the alphabet
const BY_SHAPE: ScriptTable = {
  а: 'a', в: 'b', е: 'e', ё: 'e', к: 'k', қ: 'k', м: 'm', н: 'h', о: 'o', р: 'p', с: 'c', т: 't', у: 'y', х: 'x', і: 'i',
};

const LEAD_IN = /^(?:меня зовут|менин атым|менің атым|mening ismim|ismim|my name is|i am|i\u02BBm|я)(?:[ .-]+|$)/iu;
const DATE = /(?<!\d)(\d{1,2})[./-](\d{1,2})[./-](\d{4}|\d{2})(?!\d)/;

/** Apostrophes are replaced first, because NFKC splits the acute accent into a space and a combining mark. */
function compatibleForm(text: string): string {
  return text.replace(APOSTROPHES, TURNED_COMMA).normalize('NFKC');
}

/** Lower-case letters and digits. Each run of other characters between them becomes one space. */
export function normalizeWord(text: string): string {
  return compatibleForm(text)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/** The keyword stands alone or opens the message, in Cyrillic or Latin letters. */
export function matchesKeyword(body: string, keyword: string): boolean {
  const word = normalizeWord(keyword);
  const message = normalizeWord(body);
  if (!word) return false;
  return [BY_SOUND, BY_SHAPE].some((table) => {
    const inLatin = (text: string) => Array.from(text, (letter) => table[letter] ?? letter).join('');
    return `${inLatin(message)} `.startsWith(`${inLatin(word)} `);
  });
}

function parseSignupName(body: string): string | null {
  const name = compatibleForm(body)
    .replace(/[^\p{L}\p{M}.-]+/gu, ' ')
    .trim()
    .replace(LEAD_IN, '')
    .replace(/^[\u02BB .-]+|(?<![\u02BB .-])[\u02BB .-]+$/g, '');
  if (name.length < MIN_NAME_LENGTH || name.length > MAX_NAME_LENGTH || !/\p{L}/u.test(name)) return null;
  return name.replace(/[\p{L}\p{M}]+/gu, (word) =>
    word === word.toLowerCase() ? word.replace(/^./u, (first) => first.toUpperCase()) : word,
  );
}

/** The first date in the text, day first. A two-digit year means the latest such year that is not in the future. */
function parseSignupBirthday(body: string, today: number): string | null {
  const [, day, month, year] = DATE.exec(body) ?? [];
  if (!day || !month || !year) return null;
  const thisYear = new Date(today).getUTCFullYear();
  const fullYear = year.length === 2 ? thisYear - ((thisYear - Number(year)) % 100) : year;
  const date = `${fullYear}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isPossibleBirthday(date, today) ? date : null;
}

/** Null when no name can be read. An impossible date is dropped, and the name still counts. */
export function parseSignupReply(body: string, today: number): { name: string; birthday: string | null } | null {
  const name = parseSignupName(body.replace(DATE, ' '));
  return name ? { name, birthday: parseSignupBirthday(body, today) } : null;
}
