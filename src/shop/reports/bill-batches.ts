import type { BillRow } from '../../db/rows/billing.ts';
import { getOrdersWithItemsForBills, type ReportedOrder } from '../billing/bill-lines.ts';

const BILL_HYDRATION_BATCH_SIZE = 250;

/** Reads each bill with its order as that bill carries it, holding only one batch of orders at a time. */
export function mapBillsWithOrders<T>(
  bills: readonly BillRow[],
  read: (bill: BillRow, order: ReportedOrder | undefined) => T,
): T[] {
  const results: T[] = [];
  for (let first = 0; first < bills.length; first += BILL_HYDRATION_BATCH_SIZE) {
    const batch = bills.slice(first, first + BILL_HYDRATION_BATCH_SIZE);
    const orders = getOrdersWithItemsForBills(batch);
    results.push(...batch.map((bill) => read(bill, orders.get(bill.id))));
  }
  return results;
}
