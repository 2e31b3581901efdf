/** Waives or restores an optional charge, or opts in or out of one. The order holds the choice; its bill follows. */
import { withReportedTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { serializeAppliedCharges } from '../../rules/charges/breakdown.ts';
import type { ChargeDefinition } from '../../rules/charges/definitions.ts';
import { chargeIdsAfterToggle, resolveOrderCharges } from '../../rules/charges/engine.ts';
import { type Fields, isOneOf, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { findOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { getChargeDefinitions } from '../settings/charges.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { type Bill, findBill, isRefundedBill, loadBill } from './records.ts';
import { syncUnpaidBillsForOrder } from './resync.ts';
import { assertNoPaymentOnSchedule } from './schedule-lock.ts';

interface Toggle {
  readonly chargeId: string;
  readonly waived?: boolean;
  readonly applied?: boolean;
}

export function toggleCharge(billId: string, body: Fields, actorUserId: string): Bill {
  const chargeId = toText(body.charge_id ?? '')
    .trim()
    .toLowerCase();
  if (!chargeId) reject(400, 'charge_id is required', 'charge_required');
  const bill = findBill(billId) ?? reject(404, 'Bill not found', 'bill_not_found');
  const order = findOrder(bill.order_id) ?? reject(404, 'Order not found', 'order_not_found');
  assertChargesOpen(bill, order);
  const definitions = getChargeDefinitions();
  const toggle = readToggle(body, requireDefinition(definitions, chargeId, order));
  const changes = chargesAfter(toggle, definitions, bill.charges_breakdown ?? order.charges_breakdown, order);

  return withReportedTxn(() => {
    repriceOrder(order, { changes, discount: () => order.discount_amount ?? 0 });
    const details = { charge_id: chargeId, waived: toggle.waived, applied: toggle.applied };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'order_charge_updated', details });
    syncUnpaidBillsForOrder(order.id);
    emit('orderChanged', { orderId: order.id });
    return loadBill(bill.id);
  });
}

function reject(status: number, message: string, displayCode: string): never {
  return refuse(status, message, {}, { displayCode });
}

function assertChargesOpen(bill: BillRow, order: OrderRow): void {
  assertNoPaymentOnSchedule(order, 'bill_paid');
  if (bill.split_group_id) reject(409, 'Charges on a split check cannot be changed', 'split_check');
  if (bill.payment_status === 'paid' || bill.paid_amount > 0) {
    reject(409, 'Charges cannot be changed on a paid bill', 'bill_paid');
  }
  if (isRefundedBill(bill)) reject(409, 'Charges cannot be changed on a refunded bill', 'bill_refunded');
  if (order.status === 'cancelled') reject(409, 'Charges cannot be changed on a cancelled order', 'order_cancelled');
}

function requireDefinition(definitions: readonly ChargeDefinition[], chargeId: string, order: OrderRow) {
  const definition = definitions.find(({ id }) => id === chargeId);
  if (!definition?.is_active) reject(404, 'Charge not found', 'charge_unavailable');
  if (!isOneOf(definition.order_types, order.type)) {
    reject(409, 'Charge does not apply to this order type', 'order_type_unsupported');
  }
  return definition;
}

function readToggle(body: Fields, { id, is_optional, is_default_active }: ChargeDefinition): Toggle {
  if (body.waived === undefined && body.applied === undefined) {
    reject(400, 'waived or applied is required', 'change_required');
  }
  const [waived, applied] = ['waived', 'applied'].map((field) => {
    const flag = body[field];
    if (flag === undefined || typeof flag === 'boolean') return flag;
    return reject(400, `${field} must be a boolean`, 'invalid_change_type');
  });
  if (waived && !is_optional) reject(400, 'This charge cannot be waived', 'charge_not_waivable');
  if (applied === false && is_default_active)
    reject(400, 'This charge is applied automatically', 'charge_always_applied');
  return { chargeId: id, waived, applied };
}

/** The order's charge columns with the choice made. The breakdown records it, so re-pricing keeps it from then on. */
function chargesAfter(
  toggle: Toggle,
  definitions: readonly ChargeDefinition[],
  existingBreakdown: string | null,
  order: OrderRow,
): Partial<OrderRow> {
  const { charges, columns, ownsServiceChargeColumn, ownsPackagingChargeColumn } = resolveOrderCharges({
    definitions,
    orderType: order.type,
    subtotal: order.subtotal ?? 0,
    discountAmount: order.discount_amount ?? 0,
    currency: getTenantCurrency(),
    existingBreakdown,
    ...chargeIdsAfterToggle({ existingBreakdown, definitions, toggle }),
  });
  return {
    charges_breakdown: serializeAppliedCharges(charges),
    ...(ownsServiceChargeColumn && { service_charge: columns.service_charge }),
    ...(ownsPackagingChargeColumn && { packaging_charge: columns.packaging_charge }),
  };
}
