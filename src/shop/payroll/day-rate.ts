import { sql } from '../../db/sql.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';
import { groupBy } from '../../rules/lists.ts';
import { sessionBusinessDate } from '../drawer/business-days.ts';

/** No business day is longer than this, even when the clocks change. */
const LOOK_BACK_MS = 2 * DAY_MS;

/** The beginning of a shift that someone opened, or of their attendance on another's. */
export interface WorkStart {
  kind: 'session' | 'attendance';
  id: number;
  user_id: string;
  started_at: string;
}

/**
 * Gives a test for work that began at one of these times: did the same person work earlier on that business day? If so,
 * it earns no day rate. Any earlier work counts, whatever it paid and whichever shift it was on.
 */
export function earlierWorkTest(times: readonly string[]): (work: WorkStart) => boolean {
  const instants = times.map((time) => parseDbTimestamp(time).getTime()).filter(Number.isFinite);
  if (instants.length === 0) return () => false;
  const starts = sql<WorkStart>(`
    SELECT * FROM (
      SELECT 'session' AS kind, id, opened_by AS user_id, opened_at AS started_at FROM cash_sessions
      UNION ALL SELECT 'attendance', id, user_id, checked_in_at FROM payroll_attendance)
    WHERE started_at BETWEEN ? AND ? ORDER BY started_at`).all(
    toDbTimestamp(Math.min(...instants) - LOOK_BACK_MS),
    toDbTimestamp(Math.max(...instants)),
  );
  const byUser = groupBy(starts, (start) => start.user_id);
  const dayOf = (start: WorkStart) => sessionBusinessDate({ opened_at: start.started_at });
  return (work) => {
    // If any earlier work lies on the same day, the latest does.
    const previous = byUser.get(work.user_id)?.findLast((other) => precedes(other, work));
    return previous !== undefined && dayOf(previous) === dayOf(work);
  };
}

function precedes(other: WorkStart, work: WorkStart): boolean {
  if (other.started_at !== work.started_at) return other.started_at < work.started_at;
  return other.kind === work.kind && other.id < work.id;
}
