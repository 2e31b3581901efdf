export type TextDirection = 'ltr' | 'rtl';

export interface DirectionSpec {
  readonly base: TextDirection;
  readonly document: TextDirection;
  readonly block: TextDirection;
  readonly value: TextDirection;
}

const RTL_SCRIPT = /[\u0591-\u07FF\u08A0-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFF]/;
/**
 * The value is what follows the first blank after the last right-to-left letter or mark. Looking back from the blank
 * reads a long word once; looking forward from each of its letters would take seconds.
 */
const RTL_LABEL_AND_VALUE = new RegExp(`^(.* (?<=(?:${RTL_SCRIPT.source}|\u200F)\\S* ) *)(.*)$`, 's');
const LABEL_AND_VALUE = /^( *)(\p{L}[^:]*: )(.*)$/u;
const SIGN_AFTER_LETTER = /[A-Z]\p{Sc}(?!\p{Nd})/gu;
/** The first number of an Arabic date, "26\u200F/12\u200F/2026", or time, "7:05 م". */
const START_OF_RTL_TIME = /(?<![\p{Nd}:])\p{Nd}+(?=\u200F\/|(?::\p{Nd}{2})+\s\p{sc=Arab})/gu;

const MAX_ISLAND_LENGTH = 64;
const WEB_ADDRESS = /^(?:https?:\/\/|www\.)/i;
const EMAIL_ADDRESS = /^[\w.+-]+@[\w-]+(?:\.[\w-]+)+$/;
const PHONE_NUMBER = /^[+(\d][\d\s().\-/]{3,}\d$/;
const AMOUNT = /^[\s$€£¥₹\uFDFC¤]*[+-]?\d[\d,\s.'’]*(?:%|[A-Z]{2,3})?[\s%]*$/;
const IDENTIFIER = /^[A-Za-z\d][\w\s./#:+-]*$/;

export function resolveDirectionSpec(base: TextDirection): DirectionSpec {
  return Object.freeze({ base, document: base, block: base, value: base });
}

export function containsRtlScript(text: string): boolean {
  return RTL_SCRIPT.test(text);
}

/** Whether a value is certainly left-to-right text, which must not be reordered inside a right-to-left document. */
function isLtrIsland(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const text = value.trim();
  if (!text || text.length > MAX_ISLAND_LENGTH || containsRtlScript(text)) return false;
  if ([WEB_ADDRESS, EMAIL_ADDRESS, PHONE_NUMBER, AMOUNT].some((form) => form.test(text))) return true;
  return IDENTIFIER.test(text) && /\d/.test(text) && text.split(/\s+/).length <= 3;
}

export function resolveValueDirection(text: string, base: TextDirection): TextDirection {
  return isLtrIsland(text) ? 'ltr' : base;
}

/** Marks a text to be drawn left to right, whatever surrounds it. The marks are for a painter, not for a printer. */
function isolateLtr(text: string): string {
  return `\u2066${text}\u2069`;
}

/** Texts to be drawn side by side with the first on the left, also when they are right-to-left themselves. */
export function joinLeftToRight(texts: readonly string[]): string {
  return texts.length > 1 ? isolateLtr(texts.join(' \u200E')) : texts.join('');
}

/**
 * A left-to-right value after a right-to-left label keeps its order and wraps as one word: "20261226-0001" would otherwise
 * read "0001-20261226", and a phone number would end in its plus.
 */
function withLtrValueIsolated(line: string): string {
  const [, label, value = ''] = RTL_LABEL_AND_VALUE.exec(line) ?? [];
  return isLtrIsland(value) ? label + isolateLtr(value.replaceAll(' ', '\u00A0')) : line;
}

/**
 * Keeps a left-to-right label left of a right-to-left value. Otherwise the day of an Arabic date would be drawn next to
 * "Date: ", apart from the rest of the date.
 */
function withLtrLabelFirst(line: string): string {
  const [, indent, label = '', value = ''] = LABEL_AND_VALUE.exec(line) ?? [];
  return containsRtlScript(value) && !containsRtlScript(label) ? indent + isolateLtr(`${label}\u200F${value}`) : line;
}

/** A text with the marks that keep its parts in order when it is drawn. Without one, "E£" after Arabic would read "£E". */
export function withDirectionMarks(text: string): string {
  // Without a mark before its day, a date that stands on its own line or after an English label would read "262026/12/".
  const line = text.replace(START_OF_RTL_TIME, '\u200F$&');
  if (!containsRtlScript(line)) return line;
  return withLtrLabelFirst(withLtrValueIsolated(line)).replace(SIGN_AFTER_LETTER, '$&\u200E');
}

/** Exported for the screens. */
export function resolveScopeDirection(scope: string, base: TextDirection, value = ''): TextDirection {
  return scope === 'value' ? resolveValueDirection(value, base) : base;
}
