import { type SqlValue, sql, sqlValue } from '../../db/sql.ts';
import { type Fields, isPositiveInteger, toNumber } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';

const DEFAULT_PER_PAGE = 50;
const MAX_PER_PAGE = 500;
const MAX_QUERY_TEXT_LENGTH = 128;

export interface Paging {
  readonly beforeId?: number;
  readonly perPage: number;
}

export interface LedgerPage<Row> {
  movements: Row[];
  /** Only when a further page exists. */
  nextCursor?: number;
}

/** A condition on the ledger `m` and its values. It applies only when none of them is undefined. */
export type Filter = readonly [condition: string, ...values: (SqlValue | undefined)[]];

/** One page of a ledger, newest first. A cursor that names no row gives the first page. */
export function readLedgerPage<Row extends { id: number }>(
  table: 'inventory_movements' | 'supply_movements',
  select: string,
  filters: readonly Filter[],
  { beforeId, perPage }: Paging,
): LedgerPage<Row> {
  const beforeTime = beforeId && sqlValue<string>(`SELECT created_at FROM ${table} WHERE id = ?`).get(beforeId);
  const cursor: Filter = ['(m.created_at, m.id) < (?, ?)', beforeTime, beforeId];
  const applied = [...filters, cursor].filter((filter) => !filter.includes(undefined));
  const where = applied.map(([condition]) => `(${condition})`).join(' AND ') || '1';
  const values = applied.flatMap(([, ...bound]) => bound.map((value) => value ?? null));

  const rows = sql<Row>(`${select} WHERE ${where} ORDER BY m.created_at DESC, m.id DESC LIMIT ?`).all(
    ...values,
    perPage + 1,
  );
  const movements = rows.slice(0, perPage);
  return rows.length > perPage ? { movements, nextCursor: movements.at(-1)?.id } : { movements };
}

/** An optional filter of a query string, trimmed. `refusalFields` are added to the answer that refuses it. */
export function readQueryText(query: Fields, name: string, refusalFields?: Fields): string | undefined {
  const value = query[name];
  if (value === undefined) return undefined;
  if (typeof value === 'string' && value.trim() && value.length <= MAX_QUERY_TEXT_LENGTH) return value.trim();
  const message = `${name} must be a non-empty string of at most ${MAX_QUERY_TEXT_LENGTH} characters`;
  throw new Refusal(400, message, refusalFields);
}

export function readPaging({ before_id, per_page }: Fields, refusalFields?: Fields): Paging {
  const perPage = readWholePageSize(per_page, DEFAULT_PER_PAGE, MAX_PER_PAGE);
  if (before_id === undefined) return { perPage };
  const beforeId = typeof before_id === 'string' && /^\d+$/.test(before_id) ? Number(before_id) : 0;
  if (isPositiveInteger(beforeId)) return { beforeId, perPage };
  throw new Refusal(400, 'before_id must be a positive integer', refusalFields);
}

/** Never refuses: whatever is not a positive whole number gives the default. */
export function readWholePageSize(value: unknown, fallback: number, max: number): number {
  const size = toNumber(value);
  return Number.isInteger(size) && size > 0 ? Math.min(size, max) : fallback;
}
