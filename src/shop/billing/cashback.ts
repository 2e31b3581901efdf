/** What a paid bill earns its customer. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { toNumber } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Major, toMajor, toMinor } from '../../rules/money.ts';
import { isLiveLine } from '../../rules/orders/item-statuses.ts';
import { addLedgerEntry } from '../customers/wallet.ts';
import { getGlobalCashbackPercent, isLoyaltyEnabled } from '../settings/loyalty.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { readablePaymentEntries } from './records.ts';

/** Points for one unit of the currency, whether earned, spent or refunded. */
export const LOYALTY_REDEMPTION_RATE = 1;

/** Added before rounding down: in floating point 2.3 × 100 is just under 230, which would lose a minor unit. */
const FLOOR_SLACK = 1e-9;

/** Credits a bill once, and gives the amount. The part of the bill that was paid from the wallet earns nothing. */
export function creditBillCashback(bill: BillRow, order: OrderRow, at: string): Major {
  const customerId = bill.customer_id || order.customer_id;
  if (!customerId || !isLoyaltyEnabled()) return 0;
  const factor = getTenantMinorUnitFactor();
  const fromWallet = sumOf(readablePaymentEntries(bill), ({ method, amount }) =>
    method === 'wallet' ? toMinor(toNumber(amount) || 0, factor) : 0,
  );
  const earningShare = 1 - Math.min(1, fromWallet / Math.max(1, toMinor(bill.total, factor)));
  const amount = floorToMinorUnit(calculateCashback(bill, order, factor) * earningShare, factor);
  if (!(amount > 0) || hasCredit(bill.id)) return 0;

  const description = `Cashback on bill ${bill.bill_number}`;
  addLedgerEntry({ customer_id: customerId, bill_id: bill.id, type: 'credit', amount, description }, at);
  return amount;
}

/** The order's discount is spread over its lines first, and guest checks share the result by their subtotals. */
function calculateCashback(bill: BillRow, order: OrderRow, factor: number): Major {
  const globalPercent = getGlobalCashbackPercent();
  const discountOn = (amount: Major) =>
    order.discount_amount > 0 && order.subtotal > 0 ? (order.discount_amount * amount) / order.subtotal : 0;
  const lines = sql<{ subtotal: Major; status: string; cb_percent: number | null }>(
    `SELECT line.subtotal, line.status, product.cb_percent
     FROM order_items line JOIN products product ON product.id = line.product_id WHERE line.order_id = ?`,
  ).all(order.id);
  const earned = sumOf(lines.filter(isLiveLine), ({ subtotal, cb_percent }) => {
    const percent = cb_percent ?? globalPercent;
    return percent > 0 ? (Math.max(0, subtotal - discountOn(subtotal)) * percent) / 100 : 0;
  });
  const share = bill.split_group_id && order.subtotal > 0 ? Math.min(1, bill.subtotal / order.subtotal) : 1;
  return floorToMinorUnit(earned * share * LOYALTY_REDEMPTION_RATE, factor);
}

function floorToMinorUnit(amount: Major, factor: number): Major {
  return toMajor(Math.floor(amount * factor + FLOOR_SLACK), factor);
}

function hasCredit(billId: number): boolean {
  return sqlValue<1>("SELECT 1 FROM loyalty_ledger WHERE bill_id = ? AND type = 'credit'").get(billId) !== undefined;
}
