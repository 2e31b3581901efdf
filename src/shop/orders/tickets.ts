/** The ticket that a guest takes from the ordering counter to the payment counter. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { qrDataUrl } from '../../platform/qr-code.ts';
import { Refusal } from '../../rules/refusal.ts';
import { hydrateOrder } from './hydration.ts';
import { parseRowJson } from './records.ts';

/**
 * The QR code carries this text, and `lookUpTicket` strips it with the same constant. It goes into
 * a pattern there unescaped, so a character with a special meaning in patterns would change what
 * is stripped.
 */
export const TICKET_PREFIX = 'HARBRIN-TICKET:';

export async function ticketQr(orderNumber: string): Promise<{ qr_payload: string; qr_data_url: string }> {
  const qr_payload = TICKET_PREFIX + orderNumber;
  return { qr_payload, qr_data_url: await qrDataUrl(qr_payload) };
}

/** Takes the ticket as scanned or typed. With `by` "id", digits are the order's id instead of its number. */
export function lookUpTicket(scanned: string, by = '') {
  // The prefix is optional and its case is ignored: " harbrin-ticket: 42 " and "42" both give
  // "42".
  const ticket = scanned.trim().replace(new RegExp(`^${TICKET_PREFIX}\\s*`, 'i'), '');
  if (!ticket) throw new Refusal(400, 'Ticket number is required');
  const column = by.trim() === 'id' && /^\d+$/.test(ticket) ? 'id' : 'order_number';
  const order = sql<OrderRow>(
    `SELECT * FROM orders
     WHERE ${column} = ? AND status NOT IN ('cancelled', 'completed') AND checkout_stage = 'awaiting_payment'`,
  ).get(ticket);
  if (!order) throw ticketNotFound();

  const bills = sql<BillRow>('SELECT * FROM bills WHERE order_id = ? ORDER BY id').all(order.id).map(parseRowJson);
  // `every` is true for an empty list, so the length is tested first. An order without bills goes
  // on, with `bill` null.
  if (bills.length > 0 && bills.every((bill) => bill.payment_status === 'paid' && bill.balance <= 0)) {
    throw ticketNotFound();
  }
  // Bills come by ascending id, so the earliest one with something still to pay is chosen.
  const due = bills.find((bill) => bill.payment_status !== 'paid' && bill.balance > 0);
  return { order: hydrateOrder(order), bill: due ?? bills[0] ?? null, bills };
}

function ticketNotFound(): Refusal {
  return new Refusal(404, 'Ticket not found or already paid');
}
