/** Carries a change of an order into its open bill, or into the checks of its split. */
import type { BillRow } from '../../db/rows/billing.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { Refusal } from '../../rules/refusal.ts';
import { allocateBill, type BillAmounts } from '../../rules/splitting/checks.ts';
import { lapsedGiftsCovered } from '../customers/stamps/gifts.ts';
import { listOrderItems, requireOrder } from '../orders/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { readHoldings } from './bill-lines.ts';
import { billedAmounts } from './creation.ts';
import { checkKitchenDeliveryStatus } from './kitchen-gate.ts';
import { balanceOf, isExactlyCovered, isOpenBill, listOrderBills, updateBill } from './records.ts';
import { completeExactBalanceSettlement } from './settlement.ts';

/** Call it in the transaction of the change, after the order's new totals are written. It emits no `orderChanged`. */
export function syncUnpaidBillsForOrder(orderId: number): void {
  // One bill with a split group is enough to treat all of the order's bills as checks of that
  // split.
  const bills = listOrderBills(orderId);
  if (bills.some((bill) => bill.split_group_id)) {
    syncChecks(orderId, bills);
    return;
  }
  // Bills that are no longer open keep their amounts. An open one takes the amounts of the whole
  // order, not a share.
  for (const bill of bills.filter(isOpenBill)) syncWholeBill(bill, billedAmounts(requireOrder(orderId)));
}

function syncWholeBill(bill: BillRow, amounts: BillAmounts): void {
  const factor = getTenantMinorUnitFactor();
  // The new amounts overwrite the old ones, but a missing charges breakdown leaves the bill's own
  // in place. The balance is worked out again from what was already paid.
  const synced = updateBill(bill, {
    ...amounts,
    charges_breakdown: amounts.charges_breakdown ?? bill.charges_breakdown,
    balance: balanceOf(amounts.total, bill.paid_amount, factor),
    updated_at: now(),
  });
  // A lowered total can meet the money already collected. The bill is then settled here, since no
  // further payment would come to trigger it.
  if (isExactlyCovered(synced, factor)) completeExactBalanceSettlement(bill.id);
}

function syncChecks(orderId: number, checks: BillRow[]): void {
  // One settled check blocks the change for all of them, because a new allocation could alter its
  // share. This throws before any check is written, and rolls back the caller's transaction along
  // with the order's change.
  if (checks.some(isSettled)) throw new Refusal(409, 'Cannot modify an order after a split check is paid');
  const lines = listOrderItems(orderId);
  const held = readHoldings(checks.map(({ id }) => id));
  const shares = allocateBill(billedAmounts(requireOrder(orderId)), {
    checkCount: checks.length,
    lines,
    orderLines: lines,
    // A line that no check holds yet, such as one just added, gets a zero for each check, so the
    // array always has one entry per check.
    holdings: (lineId) => held.get(lineId) ?? checks.map(() => 0),
    factor: getTenantMinorUnitFactor(),
  });
  // Shares are matched to checks by position, so the order of checks must stay the same from
  // readHoldings to here.
  checks.forEach((check, index) => {
    const share = shares[index];
    if (share) syncCheck(check, share);
  });
}

/** A check that was closed at a total of zero is not settled: it opens again when its share comes back. */
function isSettled({ paid_amount, payment_status, total }: BillRow): boolean {
  // Unpaid with nothing collected is open, and so is "paid" at a total of 0. "Paid" at a total of
  // 12, or any other status such as "refunded", is settled.
  return paid_amount > 0 || (payment_status === 'paid' ? total > 0 : payment_status !== 'unpaid');
}

function syncCheck(check: BillRow, share: BillAmounts): void {
  const at = now();
  // The whole share is due, since syncChecks has already turned away checks with money collected.
  updateBill(check, { ...share, balance: Math.max(0, share.total), updated_at: at });
  // The row passed in still holds the status from before this change, which is what decides
  // between reopening and closing.
  const wasClosed = check.payment_status === 'paid';
  if (share.total > 0 && wasClosed) updateBill(check, { payment_status: 'unpaid', paid_at: null });
  // A check whose share fell to zero needs no payment, so it is closed here unless the kitchen
  // gate or a lapsed gift holds it open.
  if (share.total <= 0 && !wasClosed && mayCloseUnpaid(check))
    updateBill(check, { payment_status: 'paid', paid_at: at });
}

function mayCloseUnpaid({ id, order_id }: BillRow): boolean {
  if (!checkKitchenDeliveryStatus(order_id, id).allowed) return false;
  // Zero may be due only because of a gift, so the check stays unpaid when the gift is no longer
  // covered. The order's change itself still goes through, with just a warning logged.
  if (lapsedGiftsCovered(order_id)) return true;
  log.warn(`[Bills] Zero-total bill ${id} (order ${order_id}) left open: STAMPS_GIFT_NO_LONGER_COVERED`);
  return false;
}
