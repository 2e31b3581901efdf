/** Places an order exactly once: for the kitchen at once, for later, to be paid first, or as a sale made offline. */
import { withTxn } from '../../db/connection.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { type Fields, fieldsOf, toText } from '../../rules/fields.ts';
import { CompletionFailure } from '../../rules/refusal.ts';
import { createOrSyncBillForOrder } from '../billing/creation.ts';
import { admitOfflineSale, findUploadedSale, type OfflineSale, recordOfflineSale } from '../billing/offline-sales.ts';
import { emit } from '../events.ts';
import { occupyTable } from '../floor/occupancy.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { getStoredOrderReplay, type KeyedRequest, keyedRequest, storeOrderReplay } from '../orders/idempotency.ts';
import { loadOrderWithItems, type OrderWithItems } from '../orders/records.ts';
import { ticketQr } from '../orders/tickets.ts';
import { syncCustomerTagCounts } from './customer-tags.ts';
import { insertOrder, type NewOrder } from './new-order.ts';
import { offlineSaleTerms, uploadedSaleAnswer } from './offline-upload.ts';
import { checkAgainstStore, type OrderRequest, readOrderForm } from './order-request.ts';

interface Placement {
  /** False when the order had been placed before. */
  isNew: boolean;
  answer: object;
}

/** There is no `await` between the look-up of an earlier request and the commit, so duplicates cannot both pass. */
export async function placeOrder(body: Fields, senderId: string, idempotencyKey: string | null): Promise<Placement> {
  const form = readOrderForm(body);
  const uploadedOrderId = findUploadedSale(body.offline_sale, senderId);
  if (uploadedOrderId !== null) return { isNew: false, answer: uploadedSaleAnswer(uploadedOrderId) };
  const offlineSale = admitOfflineSale(body, senderId);
  const keyed = keyedRequest(senderId, idempotencyKey, body);
  const stored = getStoredOrderReplay(keyed);
  if (stored) return { isNew: false, answer: await replayOf(stored) };

  const request = checkAgainstStore(form, offlineSale !== null);
  const { placed, answer } = withTxn(() => commitOrder(request, offlineSale, senderId, keyed));
  countCustomerTags(placed);
  const isPaidFirst = request.columns.dispatch_policy === 'on_payment';
  return { isNew: true, answer: isPaidFirst ? await withTicket(answer.order, keyed) : answer };
}

function commitOrder(request: OrderRequest, sale: OfflineSale | null, senderId: string, keyed: KeyedRequest | null) {
  const { type, table_id, dispatch_policy, checkout_stage } = request.columns;
  const terms = sale ? offlineSaleTerms(sale, senderId) : { actorUserId: senderId, sellerUserId: senderId, at: now() };
  const placed = insertOrder(request, terms);
  const orderId = placed.id;
  emit('orderPlaced', { orderId, sellerUserId: terms.sellerUserId });
  emit('orderChanged', { orderId, change: changeOf(request) });

  const bill = sale ? recordOfflineSale(placed, sale, senderId) : undefined;
  if (type === 'dine_in' && table_id) occupyTable(table_id);
  if (request.schedule) {
    const details = { scheduled_for: request.schedule.scheduledForUtc, timezone: request.schedule.timezone };
    recordOrderAudit({ orderId, actorUserId: senderId, action: 'order_scheduled', details });
  }
  if (dispatch_policy === 'on_payment') {
    createOrSyncBillForOrder(orderId);
    const details = { dispatch_policy, checkout_stage };
    recordOrderAudit({ orderId, actorUserId: senderId, action: 'order_sent_to_payment', details });
  }

  const answer = { order: loadOrderWithItems(orderId), bill };
  storeOrderReplay(keyed, answer);
  return { placed, answer };
}

function changeOf({ columns, schedule }: OrderRequest): string {
  if (columns.dispatch_policy === 'on_payment') return 'order.sent_to_payment';
  return schedule ? 'order.scheduled' : 'order.created';
}

function countCustomerTags({ customer_id, lines }: NewOrder): void {
  try {
    if (customer_id) syncCustomerTagCounts(customer_id, lines);
  } catch (error) {
    log.error('[Orders] Tag sync failed:', error);
  }
}

async function withTicket(order: OrderWithItems, keyed: KeyedRequest | null): Promise<object> {
  const ticket = await ticketQr(order.order_number).catch((error) => Promise.reject(new CompletionFailure(error)));
  const answer = { order, ...ticket };
  try {
    storeOrderReplay(keyed, answer);
  } catch {
    // The answer stored with the order is kept, and a retry generates the ticket again.
  }
  return answer;
}

/** A retry may arrive before the first request has stored its ticket. */
async function replayOf({ order, qr_payload, qr_data_url }: Fields): Promise<object> {
  const { dispatch_policy, order_number } = fieldsOf(order);
  if (dispatch_policy !== 'on_payment') return { order };
  return { order, ...(qr_payload && qr_data_url ? { qr_payload, qr_data_url } : await ticketQr(toText(order_number))) };
}
