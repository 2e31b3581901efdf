import { isNone, toNumber } from '../../rules/fields.ts';
import { badRequest } from './refusals.ts';

const EXPENSE_LIST_DEFAULT_LIMIT = 50;
export const EXPENSE_LIST_MAX_LIMIT = 100;

export interface PageRequest {
  readonly limit?: unknown;
  readonly cursor?: string | null;
}

/** Where a page ended: the sort value and the id of its last row. */
type Position = [sortValue: string, id: string];

export function normalizeExpenseLimit(value: unknown): number {
  if (isNone(value)) return EXPENSE_LIST_DEFAULT_LIMIT;
  const limit = typeof value === 'string' || typeof value === 'number' ? toNumber(value) : Number.NaN;
  if (!Number.isInteger(limit) || limit <= 0) throw badRequest('limit must be a positive integer');
  return Math.min(limit, EXPENSE_LIST_MAX_LIMIT);
}

export function decodeCursor(cursor: string, isSortValue: (text: string) => boolean): Position {
  const [sortValue, id, ...rest] = Buffer.from(cursor, 'base64url').toString().split('|');
  if (!sortValue || !id || rest.length > 0 || !isSortValue(sortValue)) throw badRequest('cursor is invalid');
  return [sortValue, id];
}

/** Takes rows that were read with one extra row, which tells whether another page follows. */
export function pageOf<Row>(rows: Row[], limit: number, positionOf: (row: Row) => Position) {
  const last = rows.length > limit ? rows[limit - 1] : undefined;
  const nextCursor = last ? Buffer.from(positionOf(last).join('|')).toString('base64url') : null;
  return { page: rows.slice(0, limit), nextCursor };
}
