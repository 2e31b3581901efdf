import { utcDayBounds } from '../business-date.ts';
import { DAY_MS } from '../durations.ts';
import type { Fields } from '../fields.ts';

const MAX_COMMAND_RANGE_DAYS = 370;
const DEFAULT_RANGE_DAYS = 30;

/** Two ISO 8601 times. A report covers the whole of their UTC dates and those between. */
export interface ReportRange {
  from: string;
  to: string;
}

/** The range that a command asks for. An end that is missing or unreadable keeps its default: the last 30 days. */
export function dateRange(payload: Fields, nowMs: number): ReportRange {
  const monthAgo = new Date(nowMs);
  monthAgo.setDate(monthAgo.getDate() - DEFAULT_RANGE_DAYS);
  const from = readTime(payload.from) ?? monthAgo;
  const to = readTime(payload.to) ?? new Date(nowMs);
  if (Math.abs(to.getTime() - from.getTime()) > MAX_COMMAND_RANGE_DAYS * DAY_MS) {
    throw new Error(`Report range cannot exceed ${MAX_COMMAND_RANGE_DAYS} days`);
  }
  return { from: from.toISOString(), to: to.toISOString() };
}

/** The range as [`start`, `end`) in database timestamps. A range that runs backwards is empty. */
export function boundsOfRange({ from, to }: ReportRange): { start: string; end: string } {
  const [start] = utcDayBounds(from.slice(0, 10));
  const [, end] = utcDayBounds(to.slice(0, 10));
  return { start, end: from > to ? start : end };
}

function readTime(value: unknown): Date | undefined {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}([T ].+)?$/.test(value)) return undefined;
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? undefined : time;
}
