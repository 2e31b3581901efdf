import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { billedAmounts } from '../billing/creation.ts';
import { balanceOf, listOrderBills, updateBill } from '../billing/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

export function findUnpaidBill(order: OrderRow): BillRow | undefined {
  return listOrderBills(order.id).find(({ payment_status }) => payment_status !== 'paid');
}

/** Copies the figures of a re-priced order to its unsplit bill. Its delivery charge, payments and status are kept. */
export function followOrderFigures(bill: BillRow, order: OrderRow): BillRow {
  const amounts = billedAmounts(order);
  return updateBill(bill, {
    ...amounts,
    delivery_charge: bill.delivery_charge,
    balance: balanceOf(amounts.total, bill.paid_amount, getTenantMinorUnitFactor()),
    updated_at: order.updated_at,
  });
}
