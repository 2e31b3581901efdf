import { sql, sqlValue } from '../../../db/sql.ts';
import { type Major, type Minor, toMinor } from '../../../rules/money.ts';
import { prepareRefundsInWindow } from '../../drawer/cash-indexes.ts';
import { PAID_IN_WINDOW } from '../../drawer/settled-bills.ts';
import { getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { dayHolding, daysOf } from '../report-dates.ts';
import type { StaffView } from './view.ts';

const OWN_BILL = '(@userId IS NULL OR EXISTS (SELECT 1 FROM orders WHERE id = b.order_id AND user_id = @userId))';

/** Takings by day, as on the dashboard: the bills paid less the refunds issued. `has_data` is about the whole store. */
export function readDays({ range, bounds, userId, today }: StaffView) {
  const days = daysOf(range).map((day) => ({ ...day, sales_cents: 0, bills: 0, has_data: false }));
  const factor = getTenantMinorUnitFactor();

  const bills = sql<{ paid_at: string; paid_amount: Major }>(
    `SELECT paid_at, paid_amount FROM bills AS b WHERE ${PAID_IN_WINDOW} AND ${OWN_BILL}`,
  );
  for (const { paid_at, paid_amount } of bills.all({ ...bounds, userId })) {
    const day = dayHolding(days, paid_at);
    if (!day) continue;
    day.sales_cents += toMinor(paid_amount, factor);
    day.bills += 1;
  }

  const refunds = sql<{ created_at: string; amount_cents: Minor }>(`
    SELECT r.created_at, r.amount_cents FROM refunds AS r LEFT JOIN bills AS b ON b.id = r.bill_id
    WHERE ${prepareRefundsInWindow()} AND ${OWN_BILL}`);
  for (const { created_at, amount_cents } of refunds.all({ ...bounds, userId })) {
    const day = dayHolding(days, created_at);
    if (day) day.sales_cents -= amount_cents;
  }

  const hoursOf = (table: string, time: string) =>
    `SELECT substr(${time}, 1, 13) FROM ${table} WHERE ${time} >= @start AND ${time} < @end`;
  const activeHours = sqlValue<string>(
    `${hoursOf('orders', 'created_at')} UNION ${hoursOf('bills', 'paid_at')} UNION ${hoursOf('cash_sessions', 'opened_at')}`,
  ).all(bounds);
  // A business day can begin inside an hour, which then marks both days.
  for (const time of activeHours.flatMap((hour) => [`${hour}:00:00`, `${hour}:59:59`])) {
    const day = dayHolding(days, time);
    if (day) day.has_data = true;
  }
  return days.map(({ start, end, ...day }) => ({ ...day, partial: day.date === today }));
}
