import { isRecord } from '../../rules/fields.ts';

/** The objects of a stored list; a single object counts as a list of one. */
export function objectsOf(value: unknown): Record<string, unknown>[] {
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  return entries.filter(isRecord);
}

/** A stored text or number as text; anything else is empty. */
export function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
