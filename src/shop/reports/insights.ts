/** What a single day cannot show: averages, the best staff and categories, and the busy and the idle times. */
import { currentBusinessDate, requireTenantTimezone } from '../../db/settings/business-day.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { addCalendarDays, wallTimeAt } from '../../rules/business-date.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { netCollections } from './collections.ts';
import { LIVE_LINES, PLACED_IN_WINDOW } from './live-lines.ts';
import {
  type Bounds,
  boundsOf,
  businessDateReader,
  DateRangeRefusal,
  dayBounds,
  END_OF_TIME,
  periodDayCount,
  strictRange,
} from './report-dates.ts';
import { averageMinutes } from './table-use.ts';

/**
 * Also used when `days` is missing, not a number or 0.
 */
const DEFAULT_WINDOW_DAYS = 30;
/**
 * Applies to both ways of asking, but a longer date range is refused while a larger `days` is
 * lowered to this.
 */
const MAX_WINDOW_DAYS = 365;
const TOP_COUNT = 5;

/**
 * Reads the window once and uses it for all figures, so they describe the same period. Ingredient
 * costs are added to the staff list only if the caller asks for them.
 */
export function insights(query: Fields, withCosts: boolean) {
  const { windowDays, bounds } = readWindow(query);
  const { billCount, net } = netCollections(bounds);
  const placed = `orders AS o WHERE ${PLACED_IN_WINDOW}`;
  // One read of the order times serves both the order count and the two distributions.
  const times = sqlValue<string>(`SELECT created_at FROM ${placed}`).all(bounds);
  const { hourCounts, dayCounts } = bucketByLocalHourAndWeekday(times);

  // Hours without orders are skipped, as the shop is probably closed then. Weekdays without orders do count.
  const hour = (mode: Extreme) => {
    // With no orders in the window no hour passes the filter, and the result is null.
    const picked = pickExtreme(hourCounts, mode, (count) => count > 0);
    return picked && { hour: picked.index, orderCount: picked.count };
  };
  const weekday = (mode: Extreme) => {
    // All seven weekdays take part, so the idlest one may have a count of 0.
    const picked = pickExtreme(dayCounts, mode, () => true);
    return picked && { dayIndex: picked.index, orderCount: picked.count };
  };
  // The average order value divides the net takings by the number of bills, not of orders, and is
  // 0 without bills.
  return {
    windowDays,
    aov: billCount > 0 ? net / billCount : 0,
    ordersAnalyzed: times.length,
    avgPrepTimeMinutes: averageMinutes('cooking_started_at', 'ready_at', placed, bounds),
    topStaff: topStaff(bounds, withCosts),
    topCategories: topCategories(bounds),
    busiestHour: hour('max'),
    idlestHour: hour('min'),
    busiestDayOfWeek: weekday('max'),
    idlestDayOfWeek: weekday('min'),
  };
}

/** Without dates, the window is the `days` days before today, plus today so far. */
function readWindow(query: Fields): { windowDays: number; bounds: Bounds } {
  const today = currentBusinessDate();
  const range = strictRange(query);
  // Given dates take precedence, and `days` is then not read.
  if (range) {
    const windowDays = periodDayCount(range);
    if (windowDays <= MAX_WINDOW_DAYS) return { windowDays, bounds: boundsOf(range) };
    throw new DateRangeRefusal(
      'invalid_format',
      `start_date and end_date range must not exceed ${MAX_WINDOW_DAYS} days`,
    );
  }
  // A `days` of 0 or without a leading number becomes 30, because both are falsy after parsing.
  // Other values are kept between 1 and 365: -5 becomes 1 and 900 becomes 365.
  const asked = Number.parseInt(toText(query.days), 10) || DEFAULT_WINDOW_DAYS;
  const windowDays = Math.min(Math.max(asked, 1), MAX_WINDOW_DAYS);
  // With 7 days the window opens at the start of the business day seven days ago. The end is left
  // open, so orders placed today are included.
  return { windowDays, bounds: { start: dayBounds(addCalendarDays(today, -windowDays)).start, end: END_OF_TIME } };
}

function topStaff(bounds: Bounds, withCosts: boolean) {
  // Orders without a matching user fall out of the join. Staff with equal revenue are ordered by
  // name.
  const staff = sql<{ user_id: string; name: string; role: string; revenue: Major; orderCount: number }>(`
    SELECT u.id AS user_id, u.name, u.role, TOTAL(o.total) AS revenue, COUNT(*) AS orderCount
    FROM orders AS o CROSS JOIN users AS u ON u.id = o.user_id
    WHERE ${PLACED_IN_WINDOW} GROUP BY u.id ORDER BY revenue DESC, u.name LIMIT ${TOP_COUNT}`).all(bounds);
  if (!withCosts) return staff;
  // Costs are read in a query of their own, because joining the lines to the orders above would
  // repeat an order's total for each of its lines and inflate the revenue.
  const costs = sql<{ user_id: string | null; cost: Major }>(
    `WITH ${LIVE_LINES} SELECT user_id, TOTAL(cost) AS cost FROM live_lines GROUP BY +user_id`,
  ).all(bounds);
  // Someone whose orders have no live lines gets a cost of 0 instead of a missing field.
  return staff.map((member) => ({
    ...member,
    ingredientCost: costs.find(({ user_id }) => user_id === member.user_id)?.cost ?? 0,
  }));
}

function topCategories(bounds: Bounds) {
  // Products without a category share one group with a null id, which can take a place among the
  // top five. Ranking is by revenue, then by name.
  return sql<{ category_id: string | null; name: string; quantity: number; revenue: Major }>(`
    WITH ${LIVE_LINES}
    SELECT c.id AS category_id, COALESCE(c.name, 'Uncategorized') AS name,
      TOTAL(line.quantity) AS quantity, TOTAL(line.subtotal) AS revenue
    FROM live_lines AS line CROSS JOIN products AS p ON p.id = line.product_id
    LEFT JOIN categories AS c ON c.id = p.category_id
    GROUP BY c.id ORDER BY 4 DESC, 2 LIMIT ${TOP_COUNT}`).all(bounds);
}

/** An order after midnight counts in the hour that the clock shows, and on the weekday of its business date. */
function bucketByLocalHourAndWeekday(timestamps: readonly string[]) {
  // Hours follow the tenant's timezone and weekdays the business date. With a day that starts at
  // 04:00, an order at 01:30 on Saturday counts in hour 1 and on Friday.
  const timezone = requireTenantTimezone();
  const dateOf = businessDateReader();
  const hourCounts = new Array<number>(24).fill(0);
  const dayCounts = new Array<number>(7).fill(0);
  for (const timestamp of timestamps) {
    const time = parseDbTimestamp(timestamp).getTime();
    // A time that cannot be read is left out of both distributions, though `ordersAnalyzed` still
    // counts the order.
    if (Number.isNaN(time)) continue;
    // The wall time is carried in a `Date` as if it were UTC, so it must be read with the UTC
    // getter. `getHours` would shift it by the server's own timezone.
    const hour = new Date(wallTimeAt(time, timezone)).getUTCHours();
    // A plain date is parsed as midnight UTC, so the weekday is read in UTC as well. Index 0 is
    // Sunday.
    const weekday = new Date(dateOf(timestamp)).getUTCDay();
    hourCounts[hour] = (hourCounts[hour] ?? 0) + 1;
    dayCounts[weekday] = (dayCounts[weekday] ?? 0) + 1;
  }
  return { hourCounts, dayCounts };
}

type Extreme = 'max' | 'min';

/** A tie goes to the lowest index. */
function pickExtreme(counts: readonly number[], mode: Extreme, include: (count: number) => boolean) {
  // With no counts left, `Math.max` and `Math.min` give an infinity, which is not found below and
  // so becomes null.
  const count = Math[mode](...counts.filter(include));
  // The search runs over the unfiltered list, so the index is still the real hour or weekday. For
  // [0, 3, 0, 2] with zeros left out, the minimum is 2 at index 3.
  const index = counts.indexOf(count);
  return index < 0 ? null : { index, count };
}
