/**
 * Prints or previews a bill in its current state: a reprint shows today's refunds and bonus balance. A till whose printer is
 * attached to its browser gets the bytes.
 */
import type { BillRow } from '../../db/rows/billing.ts';
import { settingOr } from '../../db/settings/settings-store.ts';
import { isServerBillPrintingEnabled } from '../../db/settings/switches.ts';
import { sql } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { registerPrinterFromBody } from '../../print/escpos/profiles.ts';
import type { ReceiptRecords } from '../../print/layouts/receipt.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import type { BilledOrder } from '../../shop/billing/bill-lines.ts';
import { findFirstBill, requireBill } from '../../shop/billing/records.ts';
import type { RequestUser } from '../../shop/identity/request-user.ts';
import { requireOrder } from '../../shop/orders/records.ts';
import { getTenantMinorUnitFactor } from '../../shop/settings/regional.ts';
import { printReceiptDetailed } from '../jobs/detailed.ts';
import { previewReceipt } from '../jobs/receipt-preview.ts';
import { resolveTenantReceiptLanguages } from '../languages.ts';
import { readTextOptions } from '../paper.ts';
import {
  getBrowserPrinter,
  getPrinterConfig,
  PREVIEW_PRINTER,
  type PrintTarget,
  refuseWithoutPrinter,
} from '../targets.ts';
import { refuseFailedPrint } from './failed-print.ts';
import { findRequestedOrder, refuseUnknownOrder, requireOrderWithItems } from './order-facts.ts';
import { receiptBusiness } from './receipt-business.ts';

interface BillRequestOrigin {
  readonly user: RequestUser;
  /** Sent from a waiter's phone, and not from a till, at which waiters work too. */
  readonly isFromServerApp: boolean;
}

export async function printBill(body: Fields, { user, isFromServerApp }: BillRequestOrigin, signal?: AbortSignal) {
  if (user.role === 'server' && !isServerBillPrintingEnabled()) {
    refuse(403, 'Bill printing is disabled for the server role. An owner or manager can enable it in Settings.');
  }
  const text = readTextOptions(body);
  const isReprint = Boolean(body.isReprint);
  const preview = body.preview === true;
  log.info('[Print Bill] Request received', { useUnicode: text.useUnicode, isReprint, preview });
  if (!body.billId && !body.orderId) refuse(400, 'billId or orderId is required');
  if (body.billId && body.orderId) refuse(400, 'Provide either billId or orderId, not both');
  const targetPrinter = chooseReceiptPrinter(body, isFromServerApp);

  const records = body.billId ? billRecords(requireBill(body.billId)) : orderRecords(body.orderId);
  const template = settingOr('bill_template', 'classic');
  const { primary, additional } = resolveTenantReceiptLanguages();
  const receipt = { ...records, ...text, template, isReprint, language: primary, additionalLanguage: additional };
  log.info('[Print Bill] Preparing receipt', { template });
  if (preview) return { preview, ...previewReceipt(receipt, targetPrinter) };

  const result = await printReceiptDetailed(receipt, { targetPrinter, signal });
  const { ok, code, correlationId: correlation_id, stage, failureClass: failure_class, warnings = [] } = result;
  const outcome = { ok, code, correlation_id, stage, failure_class, warnings: warnings.length };
  log.info('[Print Bill] Print completed', outcome);
  if (!ok) refuseFailedPrint(result, 'Print failed. Check printer connection and settings.', { warnings });
  if (result.connection_type !== 'webusb') return { warnings };
  return { webusb: true, bytes: [...(result.bytes ?? [])], printerName: targetPrinter.name, warnings };
}

/**
 * A till that drives its own printer knows the paper in it better than the record of a browser's printer does. Only the
 * record tells whether a drawer is plugged into it. A waiter's phone cannot reach the printer at the till's browser.
 */
function chooseReceiptPrinter(body: Fields, isFromServerApp: boolean): PrintTarget {
  const stored = isFromServerApp ? undefined : getBrowserPrinter();
  const hint = registerPrinterFromBody(body);
  const own = hint ? { ...hint, cash_drawer_pulse_enabled: stored?.cash_drawer_pulse_enabled } : stored;
  const printer = getPrinterConfig() ?? own;
  return printer ?? (body.preview === true ? PREVIEW_PRINTER : refuseWithoutPrinter());
}

/** A check of a split shows only its own share of the lines. */
function billRecords(bill: BillRow): ReceiptRecords {
  const { items, table } = requireOrderWithItems(bill.order_id, bill.id);
  const order = { ...requireOrder(bill.order_id), items, table };
  const refund_lines = sql(
    'SELECT order_item_id, CAST(amount_cents AS REAL) / ? AS amount FROM refunds WHERE bill_id = ? ORDER BY id',
  ).all(getTenantMinorUnitFactor(), bill.id);
  return { order, bill: { ...bill, refund_lines }, business: receiptBusiness(bill, order.type) };
}

function orderRecords(orderId: unknown): ReceiptRecords {
  const { id } = findRequestedOrder(orderId) ?? refuseUnknownOrder();
  const stored = findFirstBill(id);
  if (stored) return billRecords(stored);
  const order = requireOrderWithItems(id);
  const bill = runningBill(order);
  return { order, bill, business: receiptBusiness(bill, order.type) };
}

/** What an order would be billed at, for a guest who asks before there is a bill. */
function runningBill(order: BilledOrder) {
  return {
    id: 0,
    bill_number: order.order_number,
    order_id: order.id,
    customer_id: order.customer_id,
    subtotal: order.subtotal,
    tax_amount: order.tax_amount,
    tax_breakdown: order.tax_breakdown,
    tax_snapshot: order.tax_snapshot,
    discount_amount: order.discount_amount || 0,
    discount_type: order.discount_type,
    discount_value: order.discount_value,
    discount_reason: order.discount_reason,
    service_charge: order.service_charge || 0,
    delivery_charge: order.delivery_charge || 0,
    packaging_charge: order.packaging_charge || 0,
    charges_breakdown: order.charges_breakdown,
    round_off: order.round_off || 0,
    total: order.total,
    paid_amount: 0,
    balance: order.total,
    payment_status: 'unpaid',
    payment_details: null,
  };
}
