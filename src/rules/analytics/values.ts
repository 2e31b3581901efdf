/** The rules that a single value must pass to be sent. Each rule gives undefined for a value that must not be sent. */
import { type Fields, isFiniteNumber, trimmedText } from '../fields.ts';
import { OPAQUE_REFERENCE_KEYS } from './allow-list.ts';
import { scrubPathname } from './paths.ts';

const MAX_PLAIN_TEXT_LENGTH = 80;
const MAX_CONTEXT_TEXT_LENGTH = 200;
const MAX_EMAIL_LENGTH = 320;

/** The named properties, each filtered by the rule for its key. */
export function allowedProperties(source: Fields, keys: readonly string[]): Fields {
  return definedOnly(Object.fromEntries(keys.map((key) => [key, ruleFor(key)(source[key])])));
}

export function definedOnly(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

export function textMatching(pattern: RegExp, value: unknown): string | undefined {
  return typeof value === 'string' && pattern.test(value) ? value : undefined;
}

export function opaqueReference(value: unknown): string | undefined {
  return textMatching(/^[0-9a-f]{16}$/, value);
}

export function emailField(value: unknown): string | undefined {
  const text = trimmedText(value);
  return text.length <= MAX_EMAIL_LENGTH && text.includes('@') && !/\s/.test(text) ? text : undefined;
}

function ruleFor(key: string): (value: unknown) => unknown {
  if (key === 'email') return emailField;
  if (key === 'screen') return scrubPathname;
  if (OPAQUE_REFERENCE_KEYS.includes(key)) return opaqueReference;
  return key === 'distinct_id' || key === 'token' || key.startsWith('$') ? clientValue : plainValue;
}

/** A text with an at sign or six digits in a row may be an address, a phone or a card. */
function plainValue(value: unknown): unknown {
  if (typeof value === 'boolean' || isFiniteNumber(value)) return value;
  const text = trimmedText(value);
  return text && text.length <= MAX_PLAIN_TEXT_LENGTH && !/@|\d{6}/.test(text) ? text : undefined;
}

/** What the analytics client sets itself, ids included. */
function clientValue(value: unknown): unknown {
  if (typeof value === 'boolean' || typeof value === 'number') return value;
  return typeof value === 'string' && value && value.length <= MAX_CONTEXT_TEXT_LENGTH ? value : undefined;
}
