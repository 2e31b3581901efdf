import { log } from '../../platform/log.ts';
import { fieldsOf, isList } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';

/** The shelf count with which a shift was taken over, as `handover_json` stores it. */
export interface ShiftHandover {
  /** Null when no shift had closed before. */
  previous: {
    session_id: number;
    cashier_name: string;
    closed_at: string | null;
    drawer_left_cents: Minor | null;
  } | null;
  counted_by: string;
  rows: { product_id: string; name: string; expected: number; counted: number }[];
  drawer_counted?: true;
}

/** Null for a shift without a shelf count, including one whose record only says that the drawer was counted. */
export function parseHandover(raw: string | null | undefined): ShiftHandover | null {
  if (!raw) return null;
  try {
    const stored: unknown = JSON.parse(raw);
    return isHandover(stored) ? stored : null;
  } catch (error) {
    log.error('[ShiftHandover] Unreadable handover_json:', error);
    return null;
  }
}

function isHandover(value: unknown): value is ShiftHandover {
  return isList(fieldsOf(value).rows);
}
