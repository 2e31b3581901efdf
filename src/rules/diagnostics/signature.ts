/*
 * Reduces an error to a class name and a message template built from listed words, schema names
 * and placeholders. The message is cut into tokens, and each is kept, replaced or dropped
 * according to its shape and the word before it. The surviving pieces form the template, from
 * which the signature, the readable summary and the informative flag are derived.
 */
import { fieldsOf, ownValue, toText, trimmedText } from '../fields.ts';
import {
  CLASS_PHRASE,
  SAFE_WORDS,
  SCHEMA_QUALIFIED_NAME_INTRODUCERS,
  SCHEMA_SLOT_INTRODUCERS,
} from './signature-words.ts';

/** An error reduced to what reads the same on every till. It is the only form in which message text is stored. */
export interface DiagnosticSignature {
  error_class: string;
  signature: string;
  summary: string;
  is_informative: boolean;
}

const MAX_SOURCE_MESSAGE_CHARS = 400;
/**
 * Limits the template alone: with a 40-character class name and the separator, a signature can
 * reach 282 characters.
 */
const MAX_TEMPLATE_CHARS = 240;
const INFORMATIVE_TEMPLATE_WORDS = 3;

/** A quotation, closed or running to the end, or a run without blanks and quotes. */
const TOKEN = /"[^"]*"?|'[^']*'?|`[^`]*`?|[^\s"'`]+/g;
const QUOTED = /^(["'`]).*\1$/;
const PREFIX_CORE_SUFFIX = /^([([{]*)(.*?)([)\]},.:;!?]*)$/;
/**
 * Needs a dot in the host and allows no underscore there, so `localhost` does not match but the
 * decimal `12.50` does.
 */
const URL_LIKE = /^(?:[a-z][a-z\d+.-]*:\/\/)?[a-z\d-]+(?:\.[a-z\d-]+)+(?::\d{1,5})?(?:\/\S*)?$/i;
const HOST_AND_PORT = /^[a-z\d-]+(?:\.[a-z\d-]+)*:\d{1,5}$/i;
const ABSOLUTE_PATH = /^(?:\/|[a-z]:[/\\]|\\\\)/i;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
/**
 * Takes up to 15 digits before the point; a longer run falls through to the hexadecimal test and
 * becomes `<id>`.
 */
const NUMBER = /^[+-]?(?:\d{1,15}(?:\.\d+)?|\.\d+)$/;
const HEXADECIMAL_RUN = /^[\da-f]{6,}$/i;
const IDENTIFIER = /^[a-z_]\w*(?:\.[a-z_]\w*)*$/i;
const PLACEHOLDER = /<(?:string|number|id|path|url)>/g;

export function deriveDiagnosticSignature(
  source: { errorClass?: string; message?: unknown } = {},
): DiagnosticSignature {
  const errorClass = normalizeClassName(source.errorClass);
  const template = deriveDiagnosticTemplate(source.message);
  return {
    error_class: errorClass,
    signature: template ? `${errorClass}: ${template}` : errorClass,
    summary: template ? `${classPhrase(errorClass)}: ${template}.` : classClauseSummary(errorClass),
    is_informative: countTemplateWords(template) >= INFORMATIVE_TEMPLATE_WORDS,
  };
}

/** Exported for tests. */
export function deriveDiagnosticTemplate(message: unknown): string {
  // Blanks are collapsed before the cut, so they do not use up the 400 characters.
  const text = toText(message ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_SOURCE_MESSAGE_CHARS);
  const kept: string[] = [];
  let previousWord = '';
  for (const token of text.match(TOKEN) ?? []) {
    const replacement = classifyToken(token, previousWord);
    if (replacement) kept.push(replacement);
    // A dropped token clears the context: in `table Пётр customers`, the last word no longer
    // follows `table` and is dropped too.
    previousWord = replacement ? wordOf(token) : '';
  }
  return kept
    .join(' ')
    .replace(/\s+/g, ' ')
    .replace(/ ([.,;:!?])/g, '$1')
    .trim()
    .slice(0, MAX_TEMPLATE_CHARS);
}

/** Exported for tests; the register does not call it. */
export function errorClassOf(error: unknown): string {
  return error instanceof Error ? error.constructor.name : normalizeClassName(fieldsOf(error).name);
}

export function classClauseSummary(errorClass: string): string {
  return `${classPhrase(normalizeClassName(errorClass))}.`;
}

/** What replaces the token in the template; empty when it is dropped. */
function classifyToken(token: string, previousWord: string): string {
  if (QUOTED.test(token)) return '<string>';
  const [, prefix = '', core = '', suffix = ''] = PREFIX_CORE_SUFFIX.exec(token) ?? [];
  if (!core) return '';
  if (URL_LIKE.test(core) || HOST_AND_PORT.test(core)) return `${prefix}<url>${suffix}`;
  if (ABSOLUTE_PATH.test(token)) return '<path>';
  if (UUID.test(token)) return '<id>';
  // Must precede the hexadecimal test, which would also match `1234567`.
  if (NUMBER.test(core)) return `${prefix}<number>${suffix}`;
  if (HEXADECIMAL_RUN.test(core)) return `${prefix}<id>${suffix}`;
  // The comparison ignores punctuation, but the whole token is returned, so `table:` keeps its
  // colon.
  return SAFE_WORDS.has(wordOf(core)) || isSchemaReference(core, previousWord) ? token : '';
}

function isSchemaReference(core: string, previousWord: string): boolean {
  // `failed` introduces dotted names only, as in `UNIQUE constraint failed: orders.order_number`.
  const introducers = core.includes('.') ? SCHEMA_QUALIFIED_NAME_INTRODUCERS : SCHEMA_SLOT_INTRODUCERS;
  return IDENTIFIER.test(core) && introducers.includes(previousWord);
}

function wordOf(token: string): string {
  return token.replace(/[^\p{L}\p{N}_]/gu, '').toLowerCase();
}

function countTemplateWords(template: string): number {
  // Placeholders are blanked out first, because their own letters would otherwise count as words.
  return template
    .replace(PLACEHOLDER, ' ')
    .split(' ')
    .filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length;
}

function normalizeClassName(value: unknown): string {
  const name = trimmedText(value);
  return /^[a-z]\w{0,39}$/i.test(name) ? name : 'Error';
}

function classPhrase(className: string): string {
  return ownValue(CLASS_PHRASE, className.toLowerCase()) ?? CLASS_PHRASE.error;
}
