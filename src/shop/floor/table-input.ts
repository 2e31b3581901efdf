/** Readers of what a request says about a table. */
import { type Fields, isFiniteNumber, toNumber, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';

const CANVAS_PERCENT = 100;

export function readTableNumber(value: unknown): string {
  // The number becomes text before the emptiness test below, so table 0 is accepted as "0" and not
  // mistaken for a blank.
  const number = isFiniteNumber(value) ? String(value) : trimmedText(value);
  return number || refuse(400, 'Table number is required', { code: 'TABLE_NAME_REQUIRED' });
}

export function readCapacity(value: unknown): number {
  const capacity = numberIn(value);
  // NaN from numberIn fails the integer test, so blank or unreadable input ends in the refusal, as
  // 0 and 2.5 do.
  if (Number.isInteger(capacity) && capacity > 0) return capacity;
  return refuse(400, 'Capacity must be a positive whole number', { code: 'TABLE_CAPACITY_INVALID' });
}

/** A floor or a section. Blank is none. */
export function readLabel(value: unknown): string | null {
  if (value == null || typeof value === 'string') return trimmedText(value) || null;
  return refuse(400, 'Floor and section must be text values', { code: 'TABLE_LOCATION_INVALID' });
}

/** Percent of the floor plan's width or height; null is "not placed". */
export function readCoordinate(value: unknown): number | null {
  if (value == null) return null;
  const coordinate = numberIn(value);
  // Both ends are allowed. NaN fails either comparison and is refused.
  if (coordinate >= 0 && coordinate <= CANVAS_PERCENT) return coordinate;
  return refuse(400, 'Coordinates must be numbers between 0 and 100, or null');
}

/**
 * A coordinate that is left out reads as null here, so spreading the result into an update clears
 * it. For a partial change, call readCoordinate for the fields that were sent, as updateTable
 * does.
 */
export function readPosition({ position_x, position_y }: Fields) {
  return { position_x: readCoordinate(position_x), position_y: readCoordinate(position_y) };
}

function numberIn(value: unknown): number {
  // Blank text becomes NaN and never reaches the conversion, so it cannot pass as 0.
  return typeof value === 'number' || trimmedText(value) ? toNumber(value) : Number.NaN;
}
