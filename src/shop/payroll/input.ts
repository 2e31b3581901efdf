import { isSafeInteger } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';

/** The most that any rate, bonus or threshold may be. */
export const MAX_HOURLY_RATE_CENTS = 100_000_000;

/** A JSON number that is an integer within the bounds; anything else is refused with the message. */
export function requireWholeNumber(value: unknown, min: number, max: number, message: string): number {
  return isSafeInteger(value) && value >= min && value <= max ? value : refuse(400, message);
}

export function readId(text: string, message = 'Invalid id'): number {
  const id = Number(text);
  return Number.isInteger(id) ? id : refuse(400, message);
}
