import { sqlValue } from '../../db/sql.ts';
import { registerPrinterFromBody } from '../../print/escpos/profiles.ts';
import type { PaymentTicket } from '../../print/layouts/payment-ticket.ts';
import type { Fields } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { isExcludedFromBillReceipt } from '../../rules/orders/item-statuses.ts';
import { refuse } from '../../rules/refusal.ts';
import type { BilledOrder } from '../../shop/billing/bill-lines.ts';
import { TICKET_PREFIX } from '../../shop/orders/tickets.ts';
import { printPaymentTicketDetailed } from '../jobs/detailed.ts';
import {
  findPrinter,
  getBrowserPrinter,
  getPrinterConfig,
  PREVIEW_PRINTER,
  type PrintTarget,
  refuseWithoutPrinter,
} from '../targets.ts';
import { refuseFailedPrint } from './failed-print.ts';
import { requireOrderWithItems } from './order-facts.ts';

/** Prints the ticket, or gives the till what it needs to show it or to print it on a printer of its own. */
export async function printTicketOfOrder(body: Fields, signal?: AbortSignal) {
  const orderId = body.orderId || body.order_id || refuse(400, 'orderId is required');
  const targetPrinter = chooseTicketPrinter(body);
  const ticket = ticketOf(requireOrderWithItems(orderId));
  const preview = Boolean(body.preview);
  const result = await printPaymentTicketDetailed(ticket, {
    targetPrinter,
    signal,
    preview,
    useUnicode: Boolean(body.useUnicode),
  });
  if (!result.ok) refuseFailedPrint(result, 'Payment ticket print failed. Check printer connection.');

  const { lines, columns, warnings = [] } = result;
  const bytes = [...(result.bytes ?? [])];
  if (preview) return { preview, bytes, warnings };
  if (lines) return { registerPrinter: true, lines, columns };
  if (result.connection_type === 'webusb') return { webusb: true, bytes, printerName: targetPrinter.name, warnings };
  return { warnings };
}

/**
 * If the requested printer no longer exists, no other printer of the shop is used in its place. Unlike for a receipt, a
 * stored printer at a browser comes before one that only the till knows, because the latter gets lines of text and no bytes.
 */
function chooseTicketPrinter(body: Fields): PrintTarget {
  const printerId = body.printerId || body.printer_id;
  const stored = printerId ? findPrinter(printerId) : (getPrinterConfig() ?? getBrowserPrinter());
  return stored ?? registerPrinterFromBody(body) ?? (body.preview === true ? PREVIEW_PRINTER : refuseWithoutPrinter());
}

function ticketOf(order: BilledOrder): PaymentTicket {
  const billed = sqlValue<Major | null>(
    `SELECT SUM(balance) FROM bills WHERE order_id = ? AND payment_status != 'refunded'`,
  ).get(order.id);
  return {
    order: { ...order, table_name: order.table?.name },
    items: order.items.filter(({ status }) => !isExcludedFromBillReceipt(status)),
    balance: billed ?? order.total,
    ticketText: TICKET_PREFIX + order.order_number,
  };
}
