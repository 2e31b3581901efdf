/** The till positions of a shop with several counters. They are configuration for the screens: nothing here reads them. */
import { randomUUID } from 'node:crypto';
import type { CounterRow } from '../../db/rows/sales.ts';
import { insertRow, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isOneOf, isSafeInteger, toNumber, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';

/**
 * One list feeds both the check in readRole and the type it narrows to. The refusal text there
 * spells the roles out by hand, so a new role has to be added in both places.
 */
const COUNTER_ROLES = ['ordering', 'payment', 'combined'] as const;
const MAX_NAME_LENGTH = 100;

export function listCounters(includeInactive: boolean): CounterRow[] {
  // The flag is bound as 0 or 1. With 0 the condition comes down to is_active = 1; with 1 it holds
  // for any row, whatever its own flag says.
  return sql<CounterRow>('SELECT * FROM counters WHERE is_active = 1 OR ? ORDER BY sort_order, name').all(
    Number(includeInactive),
  );
}

export function requireCounter(id: string): CounterRow {
  return sql<CounterRow>('SELECT * FROM counters WHERE id = ?').get(id) ?? refuse(404, 'Counter not found');
}

export function createCounter(body: Fields): CounterRow {
  const id = `cnt_${randomUUID()}`;
  const time = now();
  // The readers run while the row is being built, so a refused name or role leaves nothing
  // inserted. An unreadable flag falls back to 1 and an unreadable order to 0, and because the
  // fallback is ?? rather than ||, an explicit 0 for is_active survives.
  insertRow<CounterRow>('counters', {
    id,
    name: readName(body.name, 'Counter name is required (1-100 characters)'),
    role: readRole(body.role),
    is_active: normalizeIsActive(body.is_active) ?? 1,
    sort_order: normalizeSortOrder(body.sort_order) ?? 0,
    created_at: time,
    updated_at: time,
  });
  return requireCounter(id);
}

/** What the body leaves out, and a flag or an order that cannot be read, stays as it is. */
export function updateCounter(id: string, body: Fields): CounterRow {
  requireCounter(id);
  // A name or role that is present but invalid is refused, unlike the flag and the order, which
  // are then quietly left alone.
  updateRow<CounterRow>('counters', id, {
    name: body.name === undefined ? undefined : readName(body.name, 'Counter name must be 1-100 characters'),
    role: body.role === undefined ? undefined : readRole(body.role),
    is_active: normalizeIsActive(body.is_active),
    sort_order: normalizeSortOrder(body.sort_order),
    updated_at: now(),
  });
  return requireCounter(id);
}

export function deleteCounter(id: string): void {
  // Without this an unknown id would pass as a success, since a DELETE that matches no row is not
  // an error.
  requireCounter(id);
  sql('DELETE FROM counters WHERE id = ?').run(id);
}

function readName(value: unknown, refusal: string): string {
  // The length is measured after trimming: 100 characters with a space on either side are
  // accepted, and text made of spaces alone is refused as empty.
  const name = trimmedText(value);
  return name && name.length <= MAX_NAME_LENGTH ? name : refuse(400, refusal);
}

function readRole(value: unknown): CounterRow['role'] {
  const role = trimmedText(value).toLowerCase();
  return isOneOf(COUNTER_ROLES, role) ? role : refuse(400, 'Counter role must be ordering, payment, or combined');
}

function normalizeIsActive(value: unknown): number | undefined {
  if (isOneOf([true, 1, '1', 'true'], value)) return 1;
  return isOneOf([false, 0, '0', 'false'], value) ? 0 : undefined;
}

function normalizeSortOrder(value: unknown): number | undefined {
  // Blank text skips the conversion, so that it cannot turn into a number and move the counter. It
  // then fails the integer test and gives undefined, as "1.5" does, while "7" gives 7.
  const order = trimmedText(value) ? toNumber(value) : value;
  return isSafeInteger(order) ? order : undefined;
}
