import { dateRange } from '../../../rules/cloud/report-range.ts';
import { type Fields, trimmedText } from '../../../rules/fields.ts';
import { groupBy, indexBy, sumOf } from '../../../rules/lists.ts';
import { billTotals, paymentBreakdown, soldItems, takingsBy } from './figures.ts';

const SALES_TOP_ITEMS = 20;
const DASHBOARD_TOP_ITEMS = 5;
const DEFAULT_ITEM_LIMIT = 50;
const MAX_ITEM_LIMIT = 100;

const rangeOf = (payload: Fields) => dateRange(payload, Date.now());
const dayOf = ({ date }: Fields) => rangeOf({ from: date, to: date });

export function salesReport(payload: Fields) {
  const range = rangeOf(payload);
  return {
    range,
    totals: billTotals(range),
    data: takingsBy('date', range),
    top_items: soldItems(range, SALES_TOP_ITEMS, 'paidOrOpen').map(({ price, ...item }) => item),
  };
}

export function dashboardReport(payload: Fields) {
  const range = dayOf(payload);
  const { bill_count, paid_amount, tax_amount, discount_amount } = billTotals(range);
  // Two methods whose names differ only in letter case share one entry.
  const byMethod = groupBy(paymentBreakdown(range), ({ method }) => method?.toLowerCase() ?? 'other');
  return {
    bill_count,
    total_sales: paid_amount,
    total_tax: tax_amount,
    total_discount: discount_amount,
    avg_order_value: bill_count > 0 ? paid_amount / bill_count : 0,
    payment_breakdown: Object.fromEntries(
      [...byMethod].map(([method, rows]) => [method, sumOf(rows, ({ amount }) => amount)]),
    ),
    top_items: soldItems(range, DASHBOARD_TOP_ITEMS).map(({ product_name, quantity, total, price }) => ({
      name: product_name,
      qty: quantity,
      revenue: total,
      price,
    })),
  };
}

export function hourlyReport(payload: Fields) {
  const takings = indexBy(takingsBy('hour', dayOf(payload)), ({ period }) => period);
  const hours = Array.from({ length: 24 }, (_, index) => {
    const hour = `${String(index).padStart(2, '0')}:00`;
    return { hour, sales: takings.get(hour)?.total ?? 0, bills: takings.get(hour)?.bill_count ?? 0 };
  });
  return { hours };
}

export function itemsReport(payload: Fields) {
  const items = soldItems(rangeOf(payload), readItemLimit(payload.limit));
  return {
    items: items.map(({ product_name, quantity, total }) => ({
      name: product_name,
      qty_sold: quantity,
      revenue: total,
    })),
  };
}

export function paymentsReport(payload: Fields) {
  const rows = paymentBreakdown(rangeOf(payload));
  const total = sumOf(rows, ({ amount }) => amount);
  const breakdown = rows.map(({ method, amount, count }) => ({
    method: method ?? 'Other',
    amount,
    count,
    percent: total === 0 ? 0 : (amount / total) * 100,
  }));
  return { total, breakdown };
}

function readItemLimit(value: unknown): number {
  const limit = typeof value === 'number' ? value : Number(trimmedText(value) || Number.NaN);
  return Number.isInteger(limit) ? Math.min(Math.max(limit, 1), MAX_ITEM_LIMIT) : DEFAULT_ITEM_LIMIT;
}
