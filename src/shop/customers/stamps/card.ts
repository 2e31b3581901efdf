/** One customer's stamp card, as the till shows and corrects it. */
import { sql } from '../../../db/sql.ts';
import { type Fields, isSafeInteger } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import { requireCustomer } from '../records.ts';
import { addStampAdjustment, getStampBalance, type StampBalance } from './balances.ts';
import { getQualifyingCategoryIds, resolveOrderCustomerId } from './earning.ts';
import { listGiftableOrderItems, listUndoableOrderGifts } from './gifts.ts';
import { EVENT_IS_ACTIVE, EVENTS_WITH_SALES, giftReservationCutoff } from './standing.ts';

const HISTORY_LIMIT = 50;
const MAX_ADJUSTMENT = 1000;
const MAX_NOTE_LENGTH = 200;

/** With an order, also its gift choices and its customer, so that the till can tell whose order it is. */
export function describeStampCard(customerId: string, orderId?: number) {
  const customer = requireCustomer(customerId);
  return {
    ...getStampBalance(customerId),
    customerName: customer.name,
    customerPhone: customer.phone,
    customerCountryCode: customer.country_code,
    qualifyingCategoryIds: getQualifyingCategoryIds(),
    history: getStampHistory(customerId),
    ...(orderId !== undefined && {
      giftableItems: listGiftableOrderItems(orderId),
      giftedItems: listUndoableOrderGifts(orderId),
      orderCustomerId: resolveOrderCustomerId(orderId),
    }),
  };
}

function getStampHistory(customerId: string) {
  return sql<object>(
    `SELECT e.id, e.kind, e.quantity, e.order_id, e.order_item_id, e.note, e.created_at, oi.product_name,
       (SELECT order_number FROM orders WHERE id = e.order_id) AS order_number, ${EVENT_IS_ACTIVE} IS 1 AS active
     FROM ${EVENTS_WITH_SALES} WHERE e.customer_id = @customerId
     ORDER BY e.created_at DESC, e.id DESC LIMIT ${HISTORY_LIMIT}`,
  ).all({ customerId, cutoff: giftReservationCutoff() });
}

export function adjustStamps(customerId: string, { quantity, note }: Fields, actorUserId: string | null): StampBalance {
  requireCustomer(customerId);
  if (!isSafeInteger(quantity) || quantity === 0 || Math.abs(quantity) > MAX_ADJUSTMENT) {
    refuse(400, 'quantity must be a non-zero whole number');
  }
  if (-quantity > getStampBalance(customerId).balance) refuse(400, 'Customer does not have that many stamps');
  const text = typeof note === 'string' ? note.trim().slice(0, MAX_NOTE_LENGTH) : null;
  addStampAdjustment({ customerId, quantity, note: text, actorUserId });
  return getStampBalance(customerId);
}
