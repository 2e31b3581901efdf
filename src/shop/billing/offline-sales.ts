/** The rules for a sale that a till made offline and uploads later. It is stored once and fully paid, or not at all. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { one, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now, parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import { isValidBusinessDate } from '../../rules/business-date.ts';
import { type Fields, fieldsOf, isList, isRecord, toNumber } from '../../rules/fields.ts';
import { type Major, type Minor, roundMajor, toMajor, toMinor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { findAccount } from '../identity/accounts.ts';
import { hasPermission } from '../identity/authorization.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { isKitchenTimeGiven } from '../scheduling/schedule.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { createOrSyncBillForOrder } from './creation.ts';
import { offlinePaymentSessionId, offlineSaleTimeUsable } from './offline-dating.ts';
import { NO_SHIFT_FOR_OFFLINE_SALE, recordOfflineSalePayment } from './payments.ts';
import type { Bill } from './records.ts';

/**
 * An upload is handled in two stages. Before the transaction, `findUploadedSale` recognises a
 * resend by the till's own sale id, and `admitOfflineSale` turns the raw block into an
 * `OfflineSale` or throws. Inside the order's transaction, `recordOfflineSale` compares totals,
 * stamps the order, then bills it and takes the payments. A refusal at that point must undo the
 * new order too, which is why it throws instead of returning a status. The age limit here is seven
 * days in milliseconds.
 */
const OFFLINE_SALE_MAX_AGE_MS = 604_800_000;
/** How far a till's clock may run ahead, and how long before the start of its shift a sale may be dated. */
const OFFLINE_SALE_MAX_CLOCK_SKEW_MS = 600_000;
const OFFLINE_SALE_ATTRIBUTION_PERMISSION = 'staff.operational.manage';
const OFFLINE_SALE_PAYMENT_PERMISSION = 'payments.take';
export const OFFLINE_TILL_PRICE_REASON = 'Price at the time of the offline sale';

const CLIENT_SALE_ID = /^[A-Za-z0-9-]{8,64}$/;
/** The zone is required: without one, the time would depend on the register's own time zone. */
const ZONED_TIMESTAMP = /^(\d{4}-\d\d-\d\d)[T ]\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:?\d\d)$/i;

export interface OfflineSale {
  readonly clientSaleId: string;
  readonly payments: readonly Fields[];
  /** A database timestamp, never later than the upload. */
  readonly soldAt: string;
  readonly soldByUserId: string;
  readonly cashSessionId: number | null;
  /**
   * Null when the till sent no total; the price comparison is then skipped.
   */
  readonly expectedTotal: Major | null;
  readonly acceptTillPrices: boolean;
}

/**
 * Carries a `code` beside the message, so that a caller can tell the refusals apart without
 * reading the text. Extra details, such as the two totals of a price change, sit next to the code.
 */
class OfflineSaleError extends Refusal {
  constructor(status: number, code: string, message: string, details: Fields = {}) {
    super(status, message, { code, ...details });
    this.name = 'OfflineSaleError';
  }
}

function findOfflineSaleOrderId(clientSaleId: string): number | null {
  return sqlValue<number>('SELECT id FROM orders WHERE offline_sale_id = ?').get(clientSaleId) ?? null;
}

/** The order id of a sale that was already uploaded. The sale is not validated again, so that a resend succeeds. */
export function findUploadedSale(block: unknown, uploaderId: string): number | null {
  const { client_sale_id } = fieldsOf(block);
  // A missing or non-text id counts as not uploaded; its format is judged later, in
  // `parseOfflineSale`.
  const orderId = typeof client_sale_id === 'string' ? findOfflineSaleOrderId(client_sale_id) : null;
  // A resend skips validation but not this permission, so an order id goes only to someone who may
  // take payments.
  if (orderId !== null) assertTakesPayments(uploaderId);
  return orderId;
}

/** The checks of a request's `offline_sale` that run before the transaction. Null for an ordinary order. */
export function admitOfflineSale(request: Fields, uploaderId: string): OfflineSale | null {
  const sale = parseOfflineSale(request.offline_sale, uploaderId);
  if (!sale) return null;
  assertCounterSale(request);
  assertTakesPayments(uploaderId);
  // The seller needs the permission as well as the uploader, since a manager may send a sale that
  // someone else made.
  assertTakesPayments(sale.soldByUserId);
  assertOfflineShiftAvailable(sale);
  if (sale.acceptTillPrices && !hasPermission(uploaderId, 'orders.item.price_override')) {
    const message = 'Only staff allowed to change prices can accept the till prices';
    throw new OfflineSaleError(403, 'offline_price_accept_forbidden', message);
  }
  return sale;
}

/** The time that the sale's order, lines and stock movements carry. */
export function offlineDatingTime(sale: OfflineSale): string {
  // The real time is kept only while `offlineSaleTimeUsable` allows it. Otherwise the records are
  // dated now, and `offline_sold_at` still holds the time of sale.
  return offlineSaleTimeUsable(sale.soldAt, sale.cashSessionId) ? sale.soldAt : now();
}

/**
 * The unit price that gives what the till charged for one unit with its add-ons. Null when `unitPrice` already gives
 * that amount, or when no valid price does.
 */
export function tillUnitPriceOverride(
  tillTotal: unknown,
  unitPrice: Major,
  addons: Major,
  digits: number,
): Major | null {
  const charged = toNumber(tillTotal ?? undefined);
  if (!Number.isFinite(charged)) return null;
  const factor = 10 ** digits;
  // With two digits the factor is 100. A till total of 12.50 with add-ons of 2.00 gives a base of
  // 10.50: a unit price of 11.00 is overridden by 10.50, while one of 10.50 gives null. A till
  // total of 1.50 would give -0.50, which is no valid price, so the result is null.
  const base = roundMajor(charged - addons, factor);
  return base < 0 || toMinor(unitPrice, factor) === toMinor(base, factor) ? null : base;
}

/** Completes a new order as an offline sale: dated, served, billed and paid. Call it in the order's transaction. */
export function recordOfflineSale(order: Pick<OrderRow, 'id' | 'total'>, sale: OfflineSale, uploaderId: string): Bill {
  // Compared before anything is written here, so a changed price is reported as such and not as an
  // incomplete payment.
  assertOfflineTotalMatches(sale, order.total);
  // Must come before billing: `offlineRecordTime` dates the bill and payments from the offline
  // columns written here.
  stampOfflineSale(order.id, sale);
  // The goods were handed over at the sale. Served lines also do not count as undelivered for the
  // kitchen gate, which looks for pending, preparing and ready ones.
  sql("UPDATE order_items SET status = 'served' WHERE order_id = ?").run(order.id);
  recordOrderAudit({
    orderId: order.id,
    actorUserId: uploaderId,
    action: 'offline_sale_synced',
    details: {
      client_sale_id: sale.clientSaleId,
      sold_at: sale.soldAt,
      sold_by: sale.soldByUserId,
      cash_session_id: sale.cashSessionId,
    },
  });
  const { bill } = recordOfflineSalePayment(createOrSyncBillForOrder(order.id).id, sale.payments, uploaderId);
  if (bill.payment_status === 'paid') return bill;
  // Throwing inside the order's transaction keeps a partly paid sale from being stored.
  throw new OfflineSaleError(409, 'offline_payment_incomplete', 'The payments do not cover this offline sale');
}

/** Offline sales paid into a shift that they were not sold in. */
export function lateOfflineSales(sessionId: number, factor: number): { count: number; total_cents: Minor } {
  // For shift 7, a sale made in shift 5 counts and one made in shift 7 does not. A sale without a
  // shift makes the first comparison null, so `COALESCE` falls back to asking whether it was sold
  // before shift 7 opened. Only payment lines recorded under shift 7 add to the total, each
  // rounded to minor units on its own, and a bill with several such lines counts once. Payment
  // details that are not a valid JSON array are read as empty. `CROSS JOIN` fixes the join order
  // in SQLite.
  const late = sql<{ count: number; total_cents: Minor }>(
    `SELECT COUNT(DISTINCT b.id) AS count, TOTAL(ROUND(json_extract(line.value, '$.amount') * @factor)) AS total_cents
     FROM cash_sessions s
     CROSS JOIN orders o INDEXED BY idx_orders_offline_sale_id
     CROSS JOIN bills b ON b.order_id = o.id
     CROSS JOIN json_each(
       IIF(json_valid(b.payment_details), IIF(json_type(b.payment_details) = 'array', b.payment_details, '[]'), '[]')
     ) line
     WHERE s.id = @sessionId AND o.offline_sale_id IS NOT NULL
       AND COALESCE(o.offline_cash_session_id != s.id, datetime(o.offline_sold_at) < datetime(s.opened_at))
       AND IIF(line.type = 'object', CAST(json_extract(line.value, '$.cash_session_id') AS INTEGER) = s.id, 0)`,
  );
  // An aggregate without `GROUP BY` gives one row even when nothing matches, and `TOTAL` then
  // gives 0 where `SUM` would give null.
  return one(late.get({ sessionId, factor }));
}

function parseOfflineSale(block: unknown, uploaderId: string): OfflineSale | null {
  if (block === undefined || block === null) return null;
  if (!isRecord(block)) throw invalid('offline_sale must be an object');
  const { client_sale_id: clientSaleId, sold_by: sellerId } = block;
  if (typeof clientSaleId !== 'string' || !CLIENT_SALE_ID.test(clientSaleId)) {
    throw invalid('offline_sale.client_sale_id is invalid');
  }
  const soldAt = readSaleTime(block.sold_at);
  const seller = typeof sellerId === 'string' ? findAccount(sellerId) : undefined;
  // Covers an unknown seller and a deactivated one alike, as both differ from 1.
  if (seller?.is_active !== 1) {
    throw new OfflineSaleError(409, 'offline_seller_unknown', 'The cashier who made this sale is not an active user');
  }
  const cashSessionId = readShift(block.cash_session_id, soldAt);
  // Cashiers may send their own sales; sending a colleague's takes the attribution permission.
  if (seller.id !== uploaderId && !hasPermission(uploaderId, OFFLINE_SALE_ATTRIBUTION_PERMISSION)) {
    const message = 'Only the cashier who made this sale or a manager can send it';
    throw new OfflineSaleError(403, 'offline_seller_mismatch', message);
  }
  // The sale time is capped at the present. A till clock five minutes ahead passes the skew check,
  // but the sale is stored with the time of the upload.
  return {
    clientSaleId,
    expectedTotal: readExpectedTotal(block.expected_total),
    payments: readPayments(block.payments),
    soldAt: toDbTimestamp(Math.min(soldAt, Date.now())),
    soldByUserId: seller.id,
    cashSessionId,
    acceptTillPrices: block.accept_till_prices === true,
  };
}

function readSaleTime(value: unknown): number {
  const parts = typeof value === 'string' ? ZONED_TIMESTAMP.exec(value) : null;
  // The calendar date is checked separately, because `Date.parse` may roll a day such as 30
  // February over into March instead of failing.
  const time = parts && isValidBusinessDate(parts[1]) ? Date.parse(parts[0]) : Number.NaN;
  if (Number.isNaN(time)) throw invalid('offline_sale.sold_at must be a timestamp');
  if (time > Date.now() + OFFLINE_SALE_MAX_CLOCK_SKEW_MS) {
    throw new OfflineSaleError(400, 'offline_sale_time_invalid', 'The sale time is in the future');
  }
  if (time < Date.now() - OFFLINE_SALE_MAX_AGE_MS) {
    throw new OfflineSaleError(400, 'offline_sale_too_old', 'The sale is too old to accept');
  }
  return time;
}

/** A sale made after its shift closed is accepted: the till never learned of the close. */
function readShift(value: unknown, soldAt: number): number | null {
  if (value === undefined || value === null) return null;
  const id = toNumber(value);
  if (!Number.isSafeInteger(id) || id < 1) throw invalid('offline_sale.cash_session_id is invalid');
  const openedAt = sqlValue<string>('SELECT opened_at FROM cash_sessions WHERE id = ?').get(id);
  if (openedAt === undefined) {
    throw new OfflineSaleError(409, 'offline_shift_unknown', 'The shift of this sale does not exist');
  }
  // For a shift opened at 09:00, a sale at 08:52 is accepted and one at 08:49 is refused. The
  // allowance covers a till clock that runs behind.
  if (soldAt < parseDbTimestamp(openedAt).getTime() - OFFLINE_SALE_MAX_CLOCK_SKEW_MS) {
    throw new OfflineSaleError(400, 'offline_sale_time_invalid', 'The sale time is outside its shift');
  }
  return id;
}

function readExpectedTotal(value: unknown): Major | null {
  if (value === undefined || value === null) return null;
  const total = toNumber(value);
  if (!Number.isFinite(total) || total < 0) throw invalid('offline_sale.expected_total is invalid');
  return total;
}

function readPayments(value: unknown): Fields[] {
  // Anything but a list becomes an empty one and is refused below. Each line is rebuilt from the
  // known fields, so whatever else the till sent is dropped, and one bad line refuses the whole
  // sale.
  const payments = (isList(value) ? value : []).map(fieldsOf).map((line) => {
    const { method, payment_method_id: methodId, transaction_id } = line;
    const amount = toNumber(line.amount);
    if (typeof method !== 'string' || !method || !Number.isFinite(amount) || amount <= 0) {
      throw invalid('offline_sale.payments has an invalid line');
    }
    return {
      method,
      amount,
      ...(methodId !== undefined && { payment_method_id: toNumber(methodId) }),
      ...(typeof transaction_id === 'string' && { transaction_id }),
    };
  });
  if (payments.length === 0) throw invalid('An offline sale carries what was paid');
  return payments;
}

function assertCounterSale({ table_id, customer_id, scheduled_for, dispatch_policy, type, items }: Fields): void {
  // A stamp reward needs a customer's stamps, and offline sales have no customer.
  const hasGift = isList(items) && items.some((item) => fieldsOf(item).stamp_reward === true);
  const isDeferred = isKitchenTimeGiven(scheduled_for) || dispatch_policy === 'on_payment';
  if (table_id || customer_id || isDeferred || hasGift || (type !== 'takeaway' && type !== 'dine_in')) {
    const message = 'Offline sales are quick counter sales without tables, customers or scheduling';
    throw new OfflineSaleError(400, 'offline_sale_unsupported', message);
  }
}

function assertTakesPayments(userId: string): void {
  if (hasPermission(userId, OFFLINE_SALE_PAYMENT_PERMISSION)) return;
  throw new OfflineSaleError(
    403,
    'offline_payment_forbidden',
    'Only staff who take payments can record an offline sale',
  );
}

/** A sale made during a shift must be recorded in a shift: its own, or the one that is open now. */
function assertOfflineShiftAvailable({ cashSessionId }: OfflineSale): void {
  // `offlinePaymentSessionId` tries the sale's own shift and then the open one, so this value
  // means that neither can take the payment. A sale that names no shift passes.
  if (cashSessionId !== null && offlinePaymentSessionId(cashSessionId) === NO_CASH_SESSION_ID) {
    throw new OfflineSaleError(409, 'cash_session_required', NO_SHIFT_FOR_OFFLINE_SALE);
  }
}

function assertOfflineTotalMatches({ expectedTotal }: OfflineSale, orderTotal: Major): void {
  if (expectedTotal === null) return;
  const factor = getTenantMinorUnitFactor();
  // Whole minor units are compared, so floating-point noise cannot look like a price change. With
  // a factor of 100, 19.99 against 20.49 compares 1999 with 2049 and is refused with both totals.
  const collected = toMinor(expectedTotal, factor);
  const priced = toMinor(orderTotal, factor);
  if (collected === priced) return;
  throw new OfflineSaleError(409, 'offline_price_changed', 'Prices changed since this offline sale', {
    collected_total: toMajor(collected, factor),
    server_total: toMajor(priced, factor),
  });
}

function stampOfflineSale(orderId: number, sale: OfflineSale): void {
  // `at` may be the present, so the columns below keep the sale's own time and shift apart from
  // the date the order carries.
  const at = offlineDatingTime(sale);
  updateRow<OrderRow>('orders', orderId, {
    offline_sale_id: sale.clientSaleId,
    offline_sold_at: sale.soldAt,
    offline_cash_session_id: sale.cashSessionId,
    offline_synced_at: now(),
    created_at: at,
    updated_at: at,
  });
}

/**
 * Returns the error instead of throwing it: with `throw` at the call, TypeScript knows that the
 * code after it sees only checked values.
 */
function invalid(message: string): OfflineSaleError {
  return new OfflineSaleError(400, 'offline_sale_invalid', message);
}
