/*
 * Builds the stamp report for one period from three queries: totals per staff member, totals for
 * the whole shop and a list of single gifts. All three join events to their sales in the same way
 * and share one filter and one set of bound values, so their figures rest on the same rules. The
 * phone numbers in the list are masked before they leave.
 */
import { one, sql } from '../../../db/sql.ts';
import { stripPhoneDigits } from '../../../rules/customers/phones.ts';
import { getStampSettings } from '../../settings/loyalty.ts';
import { EVENT_IS_ACTIVE, EVENTS_WITH_SALES, giftReservationCutoff, orderHasBill } from './standing.ts';

const MAX_LISTED_GIFTS = 200;
const SHOWN_PHONE_DIGITS = 4;

const ORDER_IS_PAID = orderHasBill("b.payment_status IN ('paid', 'partially_refunded')");
// An order that holds only the gift completes without a bill.
const GIFT_IS_HANDED_OVER = `(o.status = 'completed' OR ${ORDER_IS_PAID})`;
/**
 * The period is tested against the time of the event, not that of the order. An event without an
 * order line passes the active test, so the check on `o.id` is what keeps it out. A gift on an
 * unpaid open order is active too, but counts here only once it is handed over.
 */
const EVENT_IS_COUNTED = `e.created_at >= @start AND e.created_at < @end AND o.id IS NOT NULL AND ${EVENT_IS_ACTIVE}
  AND (e.kind = 'earn' OR (e.kind = 'redeem' AND ${GIFT_IS_HANDED_OVER}))`;
/**
 * Stamps are summed but gifts are counted: a gift that cost 10 stamps adds 1, not 10.
 */
const TOTALS = `TOTAL(e.quantity) FILTER (WHERE e.kind = 'earn') AS stampsEarned,
  COUNT(*) FILTER (WHERE e.kind = 'redeem') AS giftsGiven`;

interface Totals {
  stampsEarned: number;
  giftsGiven: number;
}

interface ListedGift {
  customerId: string;
  customerName: string | null;
  customerPhone: string | null;
  productName: string;
  orderNumber: string;
  at: string;
}

/** Stamps and gifts of sales that were not cancelled or refunded, from `start` up to, but not including, `end`. */
export function getStampPeriodSummary(start: string, end: string) {
  // One cutoff serves all three queries, so a gift cannot lapse between them.
  const window = { start, end, cutoff: giftReservationCutoff() };
  const byStaff = sql<Totals & { userId: string | null; name: string | null }>(
    `SELECT e.actor_user_id AS userId, u.name, ${TOTALS}
     FROM ${EVENTS_WITH_SALES} LEFT JOIN users u ON u.id = e.actor_user_id WHERE ${EVENT_IS_COUNTED}
     GROUP BY e.actor_user_id ORDER BY giftsGiven DESC, stampsEarned DESC`,
  ).all(window);
  // Without grouping this gives one row even for an empty period. Customers need their own count,
  // since one served by two staff members would be counted twice in a sum over staff.
  const totals = sql<Totals & { customersEarned: number }>(
    `SELECT ${TOTALS}, COUNT(DISTINCT e.customer_id) FILTER (WHERE e.kind = 'earn') AS customersEarned
     FROM ${EVENTS_WITH_SALES} WHERE ${EVENT_IS_COUNTED}`,
  ).get(window);
  const gifts = sql<ListedGift>(
    `SELECT e.customer_id AS customerId, c.name AS customerName, c.phone AS customerPhone,
       oi.product_name AS productName, o.order_number AS orderNumber, e.created_at AS at
     FROM ${EVENTS_WITH_SALES} LEFT JOIN customers c ON c.id = e.customer_id
     WHERE e.kind = 'redeem' AND ${EVENT_IS_COUNTED} ORDER BY e.created_at DESC, e.id DESC LIMIT ${MAX_LISTED_GIFTS}`,
  ).all(window);
  return {
    enabled: getStampSettings().enabled,
    byStaff,
    ...one(totals),
    gifts: gifts.map((gift) => ({ ...gift, customerPhone: maskPhone(gift.customerPhone) })),
  };
}

function maskPhone(phone: string | null): string | null {
  // With ten digits ending in 4567 the result is "*** 4567". A number of four digits or fewer is
  // shown as it stands, and an empty one becomes null.
  const digits = stripPhoneDigits(phone);
  return digits.length > SHOWN_PHONE_DIGITS ? `*** ${digits.slice(-SHOWN_PHONE_DIGITS)}` : phone || null;
}
