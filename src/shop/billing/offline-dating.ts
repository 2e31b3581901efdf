/** A sale made without the network is dated at its own time only while that changes no closed shift and no closed day. */

import type { OrderRow } from '../../db/rows/sales.ts';
import { requireTenantTimezone, tenantBusinessDayStartTime } from '../../db/settings/business-day.ts';
import { sqlValue } from '../../db/sql.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { localDateInTimezone } from '../../rules/business-date.ts';
import { openSessionId } from '../drawer/gate.ts';
import { closedDayExists } from '../drawer/movement-store.ts';

type OfflineOrder = Pick<OrderRow, 'offline_sale_id' | 'offline_sold_at' | 'offline_cash_session_id'>;

export function offlineSaleTimeUsable(soldAt: string, sessionId: number | null): boolean {
  if (sessionId === null ? fallsInClosedShift(soldAt) : !isShiftOpen(sessionId)) return false;
  return !closedDayExists(
    localDateInTimezone(parseDbTimestamp(soldAt), requireTenantTimezone(), tenantBusinessDayStartTime()),
  );
}

/** The time for an order's bill and payments, or null when they are dated now. */
export function offlineRecordTime({ offline_sale_id, offline_sold_at, offline_cash_session_id }: OfflineOrder) {
  if (!offline_sale_id || !offline_sold_at) return null;
  return offlineSaleTimeUsable(offline_sold_at, offline_cash_session_id) ? offline_sold_at : null;
}

/** The shift that a payment is recorded under: an offline sale's own while that is open, else the one open now. */
export function offlinePaymentSessionId(soldInSessionId: number | null): number {
  if (soldInSessionId !== null && isShiftOpen(soldInSessionId)) return soldInSessionId;
  return openSessionId();
}

function isShiftOpen(sessionId: number): boolean {
  return sqlValue<string>('SELECT status FROM cash_sessions WHERE id = ?').get(sessionId) === 'open';
}

function fallsInClosedShift(soldAt: string): boolean {
  const spanning = sqlValue<1>(
    `SELECT 1 FROM cash_sessions
     WHERE closed_at IS NOT NULL AND datetime(?) BETWEEN datetime(opened_at) AND datetime(closed_at) LIMIT 1`,
  );
  return spanning.get(soldAt) !== undefined;
}
