/** Divides a dine-in bill into guest checks that each hold whole units of the order's lines. */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { BillItemRow, BillRow } from '../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { isSettingTrue } from '../../db/settings/settings-store.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, isList, isPositiveInteger, toNumber, toText } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { isLiveLine } from '../../rules/orders/item-statuses.ts';
import { refuse } from '../../rules/refusal.ts';
import { allocateBill } from '../../rules/splitting/checks.ts';
import { emit } from '../events.ts';
import { findOrder, listOrderItems } from '../orders/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { linesOnBill, listBillItems } from './bill-lines.ts';
import { discountOf, insertBill } from './creation.ts';
import { type Bill, listOrderBills, loadBill, requireBill, updateBill } from './records.ts';

const SPLIT_CHECKS_MIN = 2;
const SPLIT_CHECKS_MAX = 20;
const MAX_LABEL_LENGTH = 40;

interface GuestCheck {
  readonly label: string;
  /** By line id. */
  readonly units: ReadonlyMap<number, number>;
}

/** The bill itself becomes the first check. A check on which nothing is paid may be divided again. */
export function splitBill(billId: string, requested: unknown): Bill[] {
  if (!isSettingTrue('split_checks_enabled')) refuse(403, 'Split checks are not enabled');
  if (!isList(requested) || requested.length < SPLIT_CHECKS_MIN || requested.length > SPLIT_CHECKS_MAX) {
    refuse(400, `Create between ${SPLIT_CHECKS_MIN} and ${SPLIT_CHECKS_MAX} guest checks`);
  }
  return withTxn(() => {
    const source = requireBill(billId);
    const order = requireDivisible(source);
    const factor = getTenantMinorUnitFactor();
    const orderLines = listOrderItems(order.id);
    const lines = source.split_group_id ? linesOfCheck(source, order, orderLines) : orderLines.filter(isLiveLine);
    const checks = requested.map((check, index) => readCheck(check, index, lines));
    assertAllAllocated(lines, checks);

    const shares = allocateBill(source, {
      checkCount: checks.length,
      lines,
      orderLines,
      holdings: (lineId) => checks.map(({ units }) => units.get(lineId) ?? 0),
      factor,
    });
    const split_group_id = source.split_group_id || randomUUID();
    const bills = checks.map(({ label, units }, index) => {
      const total = shares[index]?.total ?? 0;
      const columns = { ...shares[index], total, balance: total, split_group_id, split_label: label };
      const { id } =
        index === 0
          ? updateBill(source, { ...columns, updated_at: now() })
          : insertBill({ order_id: order.id, customer_id: source.customer_id, ...discountOf(source), ...columns });
      storeUnits(id, units);
      return loadBill(id);
    });
    emit('featureUsed', { feature: 'split_checks', action: 'created', check_count: bills.length });
    emit('orderChanged', { orderId: order.id });
    return bills;
  });
}

function requireDivisible(bill: BillRow): OrderRow {
  const order = findOrder(bill.order_id);
  if (order?.type !== 'dine_in') refuse(400, 'Only dine-in checks can be split');
  if (bill.payment_status !== 'unpaid' || bill.paid_amount || bill.payment_details) {
    refuse(409, 'A check can only be split before any payment is recorded');
  }
  if (!bill.split_group_id && listOrderBills(order.id).length > 1) refuse(409, 'This check has already been split');
  return order;
}

function linesOfCheck(check: BillRow, order: OrderRow, orderLines: OrderItemRow[]): OrderItemRow[] {
  const rows = listBillItems([check.id]);
  const isSound = ({ order_item_id, quantity }: BillItemRow) =>
    isPositiveInteger(quantity) && orderLines.some(({ id }) => id === order_item_id);
  const lines = rows.length > 0 && rows.every(isSound) ? linesOnBill(order, orderLines, check).filter(isLiveLine) : [];
  return lines.length > 0 ? lines : refuse(409, 'This check has no divisible item allocation');
}

function readCheck(check: unknown, index: number, lines: readonly OrderItemRow[]): GuestCheck {
  const { label: given, items } = fieldsOf(check);
  const label =
    toText(given ?? '')
      .trim()
      .slice(0, MAX_LABEL_LENGTH) || `Guest ${index + 1}`;
  if (!isList(items) || items.length === 0) refuse(400, `${label} must contain at least one item`);

  const units = new Map<number, number>();
  for (const item of items.map(fieldsOf)) {
    const lineId = toNumber(item.order_item_id);
    const quantity = toNumber(item.quantity);
    if (!lines.some(({ id }) => id === lineId) || !Number.isSafeInteger(quantity) || quantity < 1) {
      refuse(400, `Invalid item allocation in ${label}`);
    }
    if (units.has(lineId)) refuse(400, `${label} contains the same item more than once`);
    units.set(lineId, quantity);
  }
  return { label, units };
}

function assertAllAllocated(lines: readonly OrderItemRow[], checks: readonly GuestCheck[]): void {
  for (const { id, quantity, product_name } of lines) {
    const allocated = sumOf(checks, ({ units }) => units.get(id) ?? 0);
    if (allocated !== quantity) refuse(400, `Allocate all ${quantity} × ${product_name}`);
  }
}

function storeUnits(billId: number, units: GuestCheck['units']): void {
  sql('DELETE FROM bill_items WHERE bill_id = ?').run(billId);
  for (const [order_item_id, quantity] of units) {
    insertRow<BillItemRow>('bill_items', { bill_id: billId, order_item_id, quantity });
  }
}
