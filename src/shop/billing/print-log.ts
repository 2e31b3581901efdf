/** Records that a bill was printed. Nothing here reaches a printer. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow, PrintLogRow } from '../../db/rows/billing.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { refuse } from '../../rules/refusal.ts';
import { parseRowJson } from '../orders/records.ts';
import { type Bill, requireBill, updateBill } from './records.ts';

/**
 * Stamps a bill with its print time and, for a receipt or reprint, adds a log row. Both writes
 * share one transaction and one time, so a failed insert also takes back the stamp. The stamp
 * comes first and refuses an unknown bill, which therefore gets no log row. markPrinted takes the
 * same path without the log.
 */
export function printReceipt(billId: number, userId: string, printType: unknown) {
  if (printType !== 'receipt' && printType !== 'reprint') refuse(400, 'print_type must be receipt or reprint');
  return withTxn(() => {
    const at = now();
    const { id } = stampPrinted(billId, at);
    const entry = { bill_id: id, user_id: userId, print_type: printType, printed_at: at };
    return { success: true, printLogId: insertRow<PrintLogRow>('print_logs', entry) };
  });
}

/** Marks the bill as printed without counting a print. */
export function markPrinted(billId: string): Bill {
  return parseRowJson(stampPrinted(billId, now()));
}

export function listPrints(billId: string) {
  // The left join keeps prints whose user no longer exists, with a null name. Prints with equal
  // times are ordered by id, newest first.
  return sql<PrintLogRow & { user_name: string | null }>(
    `SELECT print_logs.*, users.name AS user_name FROM print_logs LEFT JOIN users ON users.id = print_logs.user_id
     WHERE bill_id = ? ORDER BY print_logs.printed_at DESC, print_logs.id DESC`,
  ).all(billId);
}

function stampPrinted(billId: number | string, at: string): BillRow {
  return updateBill(requireBill(billId), { printed_at: at, updated_at: at });
}
