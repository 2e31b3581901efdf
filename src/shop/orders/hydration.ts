/** The API form of an order, with its lines, table, customer and bills. A batch of any size takes the same statements. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { CustomerRow } from '../../db/rows/customers.ts';
import type { DiningTableRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, one, sql } from '../../db/sql.ts';
import { isOneOf } from '../../rules/fields.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import { type Major, toMajor } from '../../rules/money.ts';
import { getWalletBalances } from '../customers/wallet.ts';
import { isLoyaltyEnabled } from '../settings/loyalty.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { attachEffectiveAddons, type OrderWithItems, type ParsedRow, parseItemJson, rowParser } from './records.ts';

type ReceiptStatus = 'sent' | 'partial' | 'pending' | 'failed' | null;

type HydratedBill = ParsedRow<BillRow> & {
  /**
   * The sum of all refunds of the bill, converted from the stored cents; 0 without any.
   */
  refunded_amount: Major;
  print_count: number;
  /** The three points fields are present only on a bill with a customer. */
  points_earned?: number;
  points_redeemed?: number;
  /**
   * Null when loyalty is switched off or no balance was found for the customer.
   */
  points_balance?: number | null;
};

export type HydratedOrder = OrderWithItems & {
  /**
   * Null both when the order names no table and when the table's row is gone.
   */
  table: (DiningTableRow & { name: string }) | null;
  /** Undefined when the order names a customer whose row is gone. */
  customer: CustomerRow | null | undefined;
  /** The first bill that is not paid, else the first. */
  bill: HydratedBill | null;
  bills: HydratedBill[];
  whatsapp_receipt_status: ReceiptStatus;
};

export function hydrateOrder(order: OrderRow): HydratedOrder {
  return one(batchHydrateOrders([order])[0]);
}

/**
 * Gives one result for each order, in the order received. Rows are read for the whole batch first
 * and then matched by id, so the final mapping runs no query of its own for an order.
 */
export function batchHydrateOrders(orders: readonly OrderRow[]): HydratedOrder[] {
  const parse = rowParser();
  const ids = orders.map(({ id }) => id);
  const lineRows = rowsFor<OrderItemRow>(
    ids,
    `SELECT * FROM order_items WHERE order_id IN ${JSON_LIST} ORDER BY order_id, id`,
  );
  // Add-ons are attached to the lines of all orders in one call, before the lines are split by
  // order.
  const lines = groupBy(attachEffectiveAddons(lineRows.map(parseItemJson)), ({ order_id }) => order_id);
  const tables = rowsById<DiningTableRow & { name: string }>(
    orders.map(({ table_id }) => table_id),
    `SELECT *, number AS name FROM tables WHERE id IN ${JSON_LIST}`,
  );
  const customers = rowsById<CustomerRow>(
    orders.map(({ customer_id }) => customer_id),
    `SELECT * FROM customers WHERE id IN ${JSON_LIST}`,
  );
  const billRows = rowsFor<BillRow>(ids, `SELECT * FROM bills WHERE order_id IN ${JSON_LIST} ORDER BY order_id, id`);
  // The bills were read by ascending id, and that sequence decides which one counts as the first
  // when "bill" is chosen.
  const billsByOrder = groupBy(hydrateBills(billRows.map(parse)), ({ order_id }) => order_id);
  const receipts = newestReceipts(billRows.filter(isPaid));

  return orders.map((order) => {
    const bills = billsByOrder.get(order.id) ?? [];
    // Unpaid bills are left out here as in the receipt query, or their missing receipts would turn
    // a fully sent order into "partial".
    const receiptStatuses = bills.filter(isPaid).map(({ id }) => receipts.get(id)?.status);
    return {
      ...parse(order),
      items: lines.get(order.id) ?? [],
      table: tables.get(order.table_id ?? '') ?? null,
      customer: order.customer_id ? customers.get(order.customer_id) : null,
      bill: bills.find((bill) => !isPaid(bill)) ?? bills[0] ?? null,
      bills,
      whatsapp_receipt_status: summarizeWhatsAppReceiptStatuses(receiptStatuses),
    };
  });
}

/**
 * Any other status, a partial payment included, counts as not paid.
 */
function isPaid(bill: Pick<BillRow, 'payment_status'>): boolean {
  return bill.payment_status === 'paid';
}

/** Runs a query that takes one list, unless the list would be empty. */
function rowsFor<Row>(keys: readonly (string | number | null)[], text: string): Row[] {
  // Duplicates, nulls, zeros and empty strings are dropped, so callers can pass optional foreign
  // keys as they are: [7, null, 7] asks for 7 alone.
  const distinct = [...new Set(keys)].filter(Boolean);
  return distinct.length > 0 ? sql<Row>(text).all(JSON.stringify(distinct)) : [];
}

/**
 * An id without a row is absent from the map, and each caller picks its own default. Aggregates
 * must alias their grouping column as "id" to fit.
 */
function rowsById<Row extends { id: string | number }>(keys: readonly (Row['id'] | null)[], text: string) {
  return indexBy(rowsFor<Row>(keys, text), ({ id }): Row['id'] => id);
}

function hydrateBills(bills: readonly ParsedRow<BillRow>[]): HydratedBill[] {
  if (bills.length === 0) return [];
  const ids = bills.map(({ id }) => id);
  const refunds = rowsById<{ id: number; cents: number }>(
    ids,
    `SELECT bill_id AS id, SUM(amount_cents) AS cents FROM refunds WHERE bill_id IN ${JSON_LIST} GROUP BY bill_id`,
  );
  // Without a refund to convert, reading orders does not depend on the regional settings.
  const factor = refunds.size > 0 ? getTenantMinorUnitFactor() : 1;
  const prints = rowsById<{ id: number; count: number }>(
    ids,
    `SELECT bill_id AS id, COUNT(*) AS count FROM print_logs WHERE bill_id IN ${JSON_LIST} GROUP BY bill_id`,
  );
  // TOTAL gives 0 where SUM would give null, so a bill with credits only has debits of 0. Bills
  // without a customer pass null, which is dropped from the list.
  const points = rowsById<{ id: number; credits: number; debits: number }>(
    bills.map(({ id, customer_id }) => (customer_id ? id : null)),
    `SELECT bill_id AS id, TOTAL(amount) FILTER (WHERE type = 'credit') AS credits,
            TOTAL(amount) FILTER (WHERE type = 'debit') AS debits
     FROM loyalty_ledger WHERE bill_id IN ${JSON_LIST} GROUP BY bill_id`,
  );
  const customerIds = bills.flatMap(({ customer_id }) => customer_id || []);
  // Points earned and redeemed still come from the ledger when loyalty is off; only the balance is
  // withheld.
  const wallets = customerIds.length > 0 && isLoyaltyEnabled() ? getWalletBalances(customerIds) : undefined;

  return bills.map((bill) => {
    const counted = {
      ...bill,
      refunded_amount: toMajor(refunds.get(bill.id)?.cents ?? 0, factor),
      print_count: prints.get(bill.id)?.count ?? 0,
    };
    // The points fields are left off entirely, not set to zero.
    if (!bill.customer_id) return counted;
    return {
      ...counted,
      points_earned: points.get(bill.id)?.credits ?? 0,
      points_redeemed: points.get(bill.id)?.debits ?? 0,
      points_balance: wallets?.get(bill.customer_id) ?? null,
    };
  });
}

/** By bill id. Messages are read oldest first, so the newest is the one that is kept. */
function newestReceipts(bills: readonly BillRow[]) {
  // The sort names message.id in full because a bare "id" would mean the alias of bill_id, and the
  // newest message would no longer be sure to come last.
  return rowsById<{ id: number; status: string }>(
    bills.map(({ id }) => id),
    `SELECT bill_id AS id, status FROM whatsapp_messages AS message
     WHERE bill_id IN ${JSON_LIST} AND +direction = 'outbound' AND +kind = 'bill_receipt' ORDER BY bill_id, message.id`,
  );
}

/** Takes one entry for each paid bill, undefined where no receipt was ever queued. */
function summarizeWhatsAppReceiptStatuses(statuses: readonly (string | undefined)[]): ReceiptStatus {
  const isSent = (status: unknown) => isOneOf(['sent', 'delivered', 'read'], status);
  // One sent receipt among several paid bills is enough for "partial": "read" with undefined, or
  // "sent" with "failed". An order without paid bills fails this test and ends as null.
  if (statuses.some(isSent)) return statuses.every(isSent) ? 'sent' : 'partial';
  // A receipt still on its way outranks a failed one.
  if (statuses.includes('queued') || statuses.includes('typing')) return 'pending';
  return statuses.includes('failed') ? 'failed' : null;
}
