import type { BillRow } from '../../db/rows/billing.ts';
import { batchesOf } from '../../rules/lists.ts';
import { getOrdersWithItemsForBills, type ReportedOrder } from '../billing/bill-lines.ts';

const BILL_HYDRATION_BATCH_SIZE = 250;

/** Reads each bill with its order as that bill carries it, holding only one batch of them at a time. */
export function* mapBillsWithOrders<T>(
  bills: Iterable<BillRow>,
  read: (bill: BillRow, order: ReportedOrder | undefined) => T,
): Generator<T> {
  for (const batch of batchesOf(bills, BILL_HYDRATION_BATCH_SIZE)) {
    const orders = getOrdersWithItemsForBills(batch);
    for (const bill of batch) yield read(bill, orders.get(bill.id));
  }
}
