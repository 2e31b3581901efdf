/*
 * Checks and normalises single request fields. The require functions return the cleaned value in a
 * narrower type or throw a 400 with a message about the field. textOrNull and currencyOrNull
 * refuse nothing, so they can also prepare unchecked input for hashing, and the checks build on
 * them to agree on what counts as empty.
 */
import { isValidBusinessDate } from '../../rules/business-date.ts';
import { isPositiveInteger, trimmedIfText } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { isSyntacticallyValidCurrencyCode } from '../../rules/regional/currencies.ts';
import { badRequest } from './refusals.ts';

/**
 * Exported because a reversal reason that gains a prefix is cut back to this length.
 */
export const REASON_LIMIT = 500;

/**
 * The limit applies after trimming: 'abc  ' passes a limit of 3.
 */
export function requireTrimmedText(value: unknown, field: string, limit: number): string {
  if (typeof value !== 'string') throw badRequest(`${field} must be a string`);
  const text = value.trim();
  if (!text) throw badRequest(`${field} is required`);
  if (text.length > limit) throw badRequest(`${field} must be at most ${limit} characters`);
  return text;
}

/**
 * Missing or blank text becomes null. A number is not blank, so it reaches requireTrimmedText and
 * is refused.
 */
export function optionalTrimmedText(value: unknown, field: string, limit: number): string | null {
  return textOrNull(value) === null ? null : requireTrimmedText(value, field, limit);
}

export function requireReason(value: unknown): string {
  return requireTrimmedText(value, 'reason', REASON_LIMIT);
}

export function requirePositiveMinorUnits(value: unknown, field: string): Minor {
  if (isPositiveInteger(value)) return value;
  throw badRequest(`${field} must be a positive integer number of minor units`);
}

export function requireBoolean(value: unknown, field: string): boolean {
  if (typeof value === 'boolean') return value;
  throw badRequest(`${field} must be true or false`);
}

export function requireBusinessDate(value: unknown, field: string): string {
  if (isValidBusinessDate(value)) return value;
  throw badRequest(`${field} must be a valid YYYY-MM-DD date`);
}

/**
 * Normalises before checking, so ' eur ' is returned as 'EUR'.
 */
export function requireCurrencyCode(value: unknown): string {
  const code = currencyOrNull(value);
  if (isSyntacticallyValidCurrencyCode(code)) return code;
  throw badRequest('currency_code must be a three-letter currency code');
}

// A request is hashed before it is validated, so these normalise what is text and leave anything else as it came.

export function textOrNull(value: unknown): unknown {
  const text = trimmedIfText(value) ?? null;
  return text === '' ? null : text;
}

export function currencyOrNull(value: unknown): unknown {
  // Null is not caught here but comes back unchanged from the next line.
  if (value === undefined || value === '') return null;
  return typeof value === 'string' ? value.trim().toUpperCase() : value;
}
