import { isDatabaseAccessClosed, isDatabaseOpen } from '../db/connection.ts';
import { ensureTempIndex } from '../db/temp-index.ts';
import { log } from '../platform/log.ts';
import { LINE_OWNERS, REFUND_TIMES } from '../shop/drawer/cash-indexes.ts';
import { KITCHEN_DAYS } from '../shop/kitchen/live-orders.ts';
import { VOIDED_LINES } from '../shop/kitchen/voided-lines.ts';
import { NUMBER_PREFIXES } from '../shop/orders/search.ts';
import { UNBILLED_ORDERS } from '../shop/orders/unpaid.ts';
import { TABLE_TURNS } from '../shop/reports/table-use.ts';

const SALES_INDEXES = [
  LINE_OWNERS,
  REFUND_TIMES,
  UNBILLED_ORDERS,
  NUMBER_PREFIXES,
  KITCHEN_DAYS,
  VOIDED_LINES,
  TABLE_TURNS,
];

/**
 * Filling these reads the shop's whole history. It is done before tills are let in, at the start and after a restore,
 * so that the first look at a shift or a board does not hold them up. Those that are filled already cost nothing.
 */
export function fillTempIndexes(): void {
  if (!isDatabaseOpen() || isDatabaseAccessClosed()) return;
  for (const index of SALES_INDEXES) {
    try {
      ensureTempIndex(index);
    } catch (error) {
      // A damaged table must not keep the shop closed. The index is tried again when it is needed.
      log.warn(`[DB] Could not fill ${index.table}:`, error);
    }
  }
}
