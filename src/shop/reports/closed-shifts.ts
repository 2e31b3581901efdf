import type { CashClosureRow } from '../../db/rows/cash.ts';
import { parseHandover, type ShiftHandover } from '../drawer/handover-record.ts';

export const SHIFT_LIST_LIMIT = 500;

/** The shift's fields are null for a closure whose shift is gone. */
export interface ShiftClosureRow extends CashClosureRow {
  session_id: number | null;
  cashier_name: string | null;
  shift_opened_at: string | null;
  handover_json: string | null;
  next_handover_json: string | null;
  closed_by_name: string | null;
}

/** Selects the closures of shifts as `cc`. It ends in its WHERE clause, so a further condition begins with AND. */
export const SHIFT_CLOSURE_SELECT = `
  SELECT cc.*, s.id AS session_id, s.opened_by_name AS cashier_name, s.opened_at AS shift_opened_at, s.handover_json,
    (SELECT next.handover_json FROM cash_sessions AS next WHERE next.id <> s.id AND next.opened_at >= cc.period_end
     ORDER BY next.opened_at, next.id LIMIT 1) AS next_handover_json,
    u.name AS closed_by_name
  FROM cash_closures AS cc
  LEFT JOIN cash_sessions AS s ON s.closure_id = cc.id
  LEFT JOIN users AS u ON u.id = cc.closed_by
  WHERE cc.scope = 'session'`;

/** The shelf count that opened the next shift, if it names this shift as the previous one. */
export function nextHandoverFor(row: Pick<ShiftClosureRow, 'session_id' | 'next_handover_json'>): ShiftHandover | null {
  const handover = parseHandover(row.next_handover_json);
  return handover?.previous?.session_id === row.session_id ? handover : null;
}
