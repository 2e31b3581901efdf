/** The values of the placeholders for a bill, a customer or both. Money and dates are text; counts stay numbers. */
import type { BillRow } from '../../../db/rows/billing.ts';
import { getSettingValue, isSettingTrue, settingOr } from '../../../db/settings/settings-store.ts';
import { one, sql, sqlValue } from '../../../db/sql.ts';
import { parseDbTimestamp } from '../../../db/timestamps.ts';
import { printLabel } from '../../../print/labels/catalogue.ts';
import { localizeWhatsAppPaymentMethod } from '../../../print/labels/message-methods.ts';
import { tenantLanguage } from '../../../printers/languages.ts';
import { formatCardCode } from '../../../rules/customers/card-numbers.ts';
import { trimmedText } from '../../../rules/fields.ts';
import { type Major, toMinor } from '../../../rules/money.ts';
import { isTerminalItemStatus } from '../../../rules/orders/item-statuses.ts';
import { dateFormatter, numberFormatter } from '../../../rules/regional/formatters.ts';
import type { RegionalSnapshot } from '../../../rules/regional/regional-snapshot.ts';
import {
  type PlaceholderKey,
  type PlaceholderValues,
  renderWhatsAppTemplate,
} from '../../../rules/whatsapp/placeholders.ts';
import { findBill, readablePaymentEntries } from '../../../shop/billing/records.ts';
import { ensureCustomerCode } from '../../../shop/customers/card-numbers.ts';
import { findCustomer } from '../../../shop/customers/records.ts';
import { getStampBalance } from '../../../shop/customers/stamps/balances.ts';
import { getWalletBalance, ledgerTotal } from '../../../shop/customers/wallet.ts';
import { findOrder, listOrderItems } from '../../../shop/orders/records.ts';
import { getRegionalSnapshot, getTenantMinorUnitFactor } from '../../../shop/settings/regional.ts';
import { getAutomationConfig } from '../settings.ts';
import { service } from '../state.ts';
import { phoneOf } from './recipients.ts';

export type WhatsAppTemplateContext = ReturnType<typeof buildWhatsAppTemplateContext>;

interface Subject {
  readonly billId?: number | null;
  readonly customerId?: string | null;
  /** The cashback of the payment that has just been made. Without it, the bill's credits are summed. */
  readonly pointsEarned?: number;
}

/** A customer who has no card number yet is given one. */
export function buildWhatsAppTemplateContext({ billId, customerId, pointsEarned }: Subject) {
  const regional = getRegionalSnapshot();
  const money = (amount: Major) => formatCurrencyForTemplate(amount, regional);
  const bill = findBill(billId);
  const holderId = customerId || (bill && customerOfBill(bill));
  return {
    customer_name: 'Guest',
    customer_phone: '',
    visit_count: 0,
    last_visit_date: '',
    total_spent: money(0),
    bill_no: '',
    order_date: '',
    order_items: '',
    total: money(0),
    payment_method: '',
    points_earned: roundLoyaltyAmount(pointsEarned ?? (bill ? ledgerTotal(bill.id, 'credit') : 0)),
    points_balance: 0,
    points_value: money(0),
    stamps_earned: 0,
    stamps_progress: 0,
    stamps_needed: 0,
    stamps_left: 0,
    gifts_ready: 0,
    card_number: '',
    store_name: settingOr('business_name', 'Store'),
    store_phone: getSettingValue('business_phone') || getSettingValue('phone') || service.connectedPhone || '',
    feedback_link: getAutomationConfig().safety.feedbackLink,
    instagram: settingOr('instagram_handle', ''),
    ...(bill && billValues(bill, regional)),
    ...(holderId ? { ...customerValues(holderId, regional), ...stampValues(holderId) } : undefined),
  } satisfies Record<PlaceholderKey, string | number>;
}

/** Leaves out the lines about points earned, stamps earned or the last visit when there are none. */
export function renderStoreTemplate(body: string | undefined, context: PlaceholderValues): string {
  const { locale } = getRegionalSnapshot();
  return renderWhatsAppTemplate(body, context, {
    locale,
    omitLinesWhenZero: ['points_earned', 'stamps_earned', 'last_visit_date'],
  });
}

export function customerOfBill(bill: BillRow): string | undefined {
  return bill.customer_id || findOrder(bill.order_id)?.customer_id || undefined;
}

/** By one customer, or by all for null. */
export function stampsEarnedOnOrder(orderId: number, customerId: string | null): number {
  const earned = sqlValue<number>(
    `SELECT TOTAL(quantity) FROM loyalty_stamp_events
     WHERE order_id = @orderId AND kind = 'earn' AND (@customerId IS NULL OR customer_id = @customerId)`,
  );
  return one(earned.get({ orderId, customerId }));
}

/** To the currency's decimals, halves upward. */
export function roundLoyaltyAmount(value: number): number {
  const factor = getTenantMinorUnitFactor();
  return Number.isFinite(value) ? toMinor(value + Number.EPSILON, factor) / factor : 0;
}

function billValues(bill: BillRow, regional: RegionalSnapshot) {
  const paidAt = bill.paid_at || findOrder(bill.order_id)?.created_at || bill.created_at;
  const lines = billedLines(bill).map(
    ({ quantity, product_name, total }) =>
      `${quantity}x ${product_name} - ${formatCurrencyForTemplate(total, regional)}`,
  );
  return {
    bill_no: bill.bill_number || String(bill.id),
    order_date: formatDateForTemplate(paidAt, regional, 'short'),
    order_items: lines.join('\n'),
    total: formatCurrencyForTemplate(bill.total, regional),
    payment_method: paymentMethodText(bill, regional.locale),
    stamps_earned: stampsEarnedOnOrder(bill.order_id, null),
  };
}

/** The order's live lines; for one check of a split, its share of them. */
function billedLines(bill: BillRow) {
  const items = listOrderItems(bill.order_id).filter(({ status }) => !isTerminalItemStatus(status));
  const shares = sql<{ order_item_id: number; quantity: number }>(
    'SELECT order_item_id, quantity FROM bill_items WHERE bill_id = ?',
  ).all(bill.id);
  if (shares.length === 0) return items;
  return items.flatMap((item) => {
    const quantity = shares.find((share) => share.order_item_id === item.id)?.quantity ?? 0;
    const total = item.quantity > 0 ? (item.total * quantity) / item.quantity : item.total;
    return quantity > 0 ? [{ ...item, quantity, total }] : [];
  });
}

function paymentMethodText(bill: BillRow, locale: string): string {
  if (!bill.payment_details && bill.payment_status !== 'paid') return '';
  const language = tenantLanguage();
  const methods = readablePaymentEntries(bill)
    .map(({ method }) => trimmedText(method))
    .filter(Boolean)
    .map((method) => localizeWhatsAppPaymentMethod(language, method));
  const paid = printLabel(language, 'print.deliverySlip.paid');
  return [...new Set(methods)].join(', ') || paid.charAt(0) + paid.slice(1).toLocaleLowerCase(locale);
}

function customerValues(customerId: string, regional: RegionalSnapshot) {
  const customer = findCustomer(customerId);
  if (!customer) return undefined;
  // The unary plus keeps the planner on the customer's own bills and orders instead of all paid ones.
  const { visits, spent, lastVisit } = one(
    sql<{ visits: number; spent: Major; lastVisit: string | null }>(
      `SELECT COUNT(DISTINCT order_id) AS visits, TOTAL(total) AS spent, MAX(COALESCE(paid_at, created_at)) AS lastVisit
       FROM bills WHERE +payment_status = 'paid' AND (customer_id = @customerId
         OR (+customer_id IS NULL AND order_id IN (SELECT id FROM orders WHERE customer_id = @customerId)))`,
    ).get({ customerId }),
  );
  const points = roundLoyaltyAmount(getWalletBalance(customerId));
  return {
    customer_name: customer.name || 'Guest',
    customer_phone: phoneOf(customer) ?? customer.phone ?? '',
    visit_count: visits,
    last_visit_date: formatDateForTemplate(lastVisit, regional),
    total_spent: formatCurrencyForTemplate(spent, regional),
    points_balance: points,
    points_value: formatCurrencyForTemplate(points, regional),
  };
}

function stampValues(customerId: string) {
  const { progress, stampsPerReward, rewardsAvailable } = getStampBalance(customerId);
  const code = ensureCustomerCode(customerId);
  return {
    stamps_progress: progress,
    stamps_needed: stampsPerReward,
    stamps_left: stampsPerReward - progress,
    gifts_ready: rewardsAvailable,
    card_number: code ? formatCardCode(code) : '',
  };
}

/** Never shows decimals that the printed receipt drops. */
function formatCurrencyForTemplate(
  value: Major,
  { locale, currency, currencyFractionDigits }: RegionalSnapshot,
): string {
  const amount = Number.isFinite(value) ? value : 0;
  const factor = 10 ** currencyFractionDigits;
  const isTrimmed = toMinor(amount, factor) % factor === 0 && isSettingTrue('printer_trim_decimals');
  const digits = isTrimmed ? 0 : currencyFractionDigits;
  const decimals = { minimumFractionDigits: digits, maximumFractionDigits: digits };
  try {
    return numberFormatter(locale, { style: 'currency', currency, ...decimals }).format(amount);
  } catch {
    return numberFormatter(locale, decimals).format(amount);
  }
}

function formatDateForTemplate(
  stored: string | null,
  { locale, timezone }: RegionalSnapshot,
  timeStyle?: 'short',
): string {
  if (!stored) return '';
  try {
    return dateFormatter(locale, { dateStyle: 'medium', timeStyle, timeZone: timezone }).format(
      parseDbTimestamp(stored),
    );
  } catch {
    return stored;
  }
}
