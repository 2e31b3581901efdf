/*
 * Adds up the money of a range of business days and compares it with the equally long range
 * before. Each day is first brought to one common form, from its stored close or from current
 * figures, so the summing code need not tell them apart. Both ranges go through readDays and
 * sumDays, which keeps their totals comparable. Products and payroll are requested for the window
 * as a whole and not summed from the days.
 */
import type { CashClosureRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { addCalendarDays, isValidBusinessDate } from '../../rules/business-date.ts';
import { type Fields, fieldsOf, isFiniteNumber, isList, parseJson, toText } from '../../rules/fields.ts';
import { groupBy, indexBy, sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { type MethodTotal, mergeMethodTotals, settledTakings } from '../drawer/aggregates.ts';
import { decimalHours } from '../payroll/formulas.ts';
import { sumPayoutsMadeIn } from '../payroll/payouts.ts';
import { computePayroll } from '../payroll/payroll.ts';
import { isSalaryCategory } from '../payroll/salary.ts';
import { dayProfitForClosure } from './closure-profit.ts';
import { byCentsThenName, type DayProfit, type ExpenseCategoryTotal, liveDayProfit } from './day-profit.ts';
import { productBreakdown } from './money-products.ts';
import { boundsOf, type DateRange, daysOf, fromToRange, periodDayCount, type ReportDay } from './report-dates.ts';

/**
 * A period of 93 days passes and one of 94 is refused. The comparison doubles the work, so up to
 * 186 days are read.
 */
const MONEY_PERIOD_MAX_DAYS = 93;
const MAX_UNKNOWN_COST_ITEMS = 10;

/** A closed day has the figures stored at its close; any other day has its current figures. */
interface Day {
  date: string;
  closed: boolean;
  takings_cents: Minor;
  refunded_cents: Minor;
  bill_count: number;
  profit: DayProfit;
  /**
   * A function, so that the methods are worked out only when asked for. The earlier period needs
   * just the totals and never calls it.
   */
  methods(): MethodTotal[];
}

export function readMoneyPeriod({ from, to }: Fields): DateRange {
  // The code below relies on refuse not returning: from here on both values count as valid dates.
  if (!isValidBusinessDate(from) || !isValidBusinessDate(to)) refuse(400, 'from and to must use YYYY-MM-DD format');
  const range = fromToRange(from, to);
  if (periodDayCount(range) > MONEY_PERIOD_MAX_DAYS)
    refuse(400, `The period may span at most ${MONEY_PERIOD_MAX_DAYS} days`);
  return range;
}

/** The money of a range of business days, with the totals of the same number of days before it. */
export function moneyPeriod(range: DateRange, asOf: string) {
  const { startDate: from, endDate: to } = range;
  const dayCount = periodDayCount(range);
  const days = readDays(range);
  // Ends the day before the range starts. For 7 days starting on the 11th, it runs from the 4th to
  // the 10th.
  const before = { startDate: addCalendarDays(from, -dayCount), endDate: addCalendarDays(from, -1) };
  const { start, end } = boundsOf(range);
  return {
    from,
    to,
    day_count: dayCount,
    products: productBreakdown(start, end),
    closed_day_count: days.filter((day) => day.closed).length,
    ...sumDays(days),
    methods: mergeMethodTotals(days.flatMap((day) => day.methods())),
    expense_categories: mergeCategories(days),
    payroll: personLines(start, end, asOf),
    days: days.map(({ date, closed, takings_cents, bill_count, profit }) => ({
      date,
      closed,
      takings_cents,
      bill_count,
      net_profit_cents: profit.net_profit_cents,
    })),
    unknown_cost_quantity: sumOf(days, (day) => day.profit.unknown_cost_quantity),
    unknown_cost_items: mergeUnknownCostItems(days),
    previous: { from: before.startDate, to: before.endDate, ...sumDays(readDays(before)) },
  };
}

function readDays(range: DateRange): Day[] {
  const rows = sql<CashClosureRow>(
    "SELECT * FROM cash_closures WHERE scope = 'day' AND business_date BETWEEN ? AND ?",
  ).all(range.startDate, range.endDate);
  const closes = indexBy(rows, (row) => row.business_date);
  return daysOf(range).map((day) => {
    const close = closes.get(day.date);
    // A close whose profit cannot be obtained is treated like no close at all. The whole day then
    // uses current figures and is not counted as closed, so stored takings are not paired with a
    // live profit.
    const profit = close && dayProfitForClosure(close);
    return profit ? closedDay(day, close, profit) : openDay(day);
  });
}

function closedDay({ date, start, end }: ReportDay, close: CashClosureRow, profit: DayProfit): Day {
  return {
    date,
    closed: true,
    takings_cents: close.net_collected_cents,
    refunded_cents: close.refunded_cents,
    bill_count: close.bill_count,
    profit,
    // Only an unreadable list falls back to the current payments; a stored list that is empty
    // stays empty.
    methods: () => parseMethods(close.payment_methods_json) ?? settledTakings(start, end).paymentMethods,
  };
}

function openDay({ date, start, end }: ReportDay): Day {
  // Read once and shared by the totals, the profit and the methods of the day.
  const takings = settledTakings(start, end);
  return {
    date,
    closed: false,
    takings_cents: takings.netCollectedCents,
    refunded_cents: takings.refundedCents,
    bill_count: takings.billCount,
    profit: liveDayProfit(date, takings.netCollectedCents),
    methods: () => takings.paymentMethods,
  };
}

/** Null when the stored list cannot be read. */
function parseMethods(raw: string): MethodTotal[] | null {
  // An empty text means no methods, whereas text that does not parse to a list makes the caller
  // recompute them.
  const list = raw ? parseJson(raw) : [];
  if (!isList(list)) {
    log.warn('[MoneyPeriod] Invalid stored payment_methods_json; recomputing the day');
    return null;
  }
  // A damaged entry keeps its readable fields, with 0 or an empty name for the rest, so it does
  // not spoil the list.
  return list.map(fieldsOf).map(({ method, count, total_cents }) => ({
    method: toText(method ?? ''),
    count: isFiniteNumber(count) ? count : 0,
    total_cents: isFiniteNumber(total_cents) ? total_cents : 0,
  }));
}

function sumDays(days: Day[]) {
  // One day without payroll is enough to mark the whole sum. The flag can be absent from a profit,
  // hence the comparison with true.
  return {
    totals: {
      takings_cents: sumOf(days, (day) => day.takings_cents),
      refunded_cents: sumOf(days, (day) => day.refunded_cents),
      bill_count: sumOf(days, (day) => day.bill_count),
      tax_cents: sumOf(days, ({ profit }) => profit.tax_cents),
      bonus_cents: sumOf(days, ({ profit }) => profit.bonus_cents),
      ingredient_cost_cents: sumOf(days, ({ profit }) => profit.ingredient_cost_cents),
      expenses_cents: sumOf(days, ({ profit }) => profit.expenses_cents),
      payroll_cents: sumOf(days, ({ profit }) => profit.payroll_cents),
      net_profit_cents: sumOf(days, ({ profit }) => profit.net_profit_cents),
    },
    payroll_unavailable: days.some(({ profit }) => profit.payroll_unavailable === true),
  };
}

/** Names that differ only in case or surrounding blanks are one category, under the spelling seen first. */
function mergeCategories(days: Day[]): ExpenseCategoryTotal[] {
  // A line is dropped only if both its amount and its count are 0, so expenses that cancel out
  // remain visible.
  const all = days.flatMap((day) => categoriesOf(day.profit)).filter((line) => line.cents !== 0 || line.count !== 0);
  return [...groupBy(all, (line) => line.name.trim().toLocaleLowerCase()).values()]
    .map((lines) => ({
      name: lines[0]?.name.trim() ?? '',
      cents: sumOf(lines, (line) => line.cents),
      count: sumOf(lines, (line) => line.count),
    }))
    .sort(byCentsThenName);
}

/**
 * A day's categories, adjusted to add up to its expenses. When shift pay was added after the close, the salary category
 * is reduced.
 */
function categoriesOf({ expense_categories, expenses_cents, expense_count }: DayProfit): ExpenseCategoryTotal[] {
  // What the categories leave unexplained. With expenses of 10000 and categories of 8000 for
  // salary and 5000 for others, it is -3000; the salary line gives up 3000, becomes 5000, and the
  // rest is 0.
  let rest = expenses_cents - sumOf(expense_categories ?? [], (line) => line.cents);
  const lines = (expense_categories ?? []).map((line) => {
    // Never more than the line holds, so salary cannot turn negative through this. What it cannot
    // absorb stays in the rest for the next line.
    const givenUp = rest < 0 && isSalaryCategory(line.name) ? Math.min(line.cents, -rest) : 0;
    rest += givenUp;
    return { ...line, cents: line.cents - givenUp };
  });
  // A remaining difference becomes a line without a name. It carries the expense count only if the
  // day has no categories, because otherwise their lines already hold the counts.
  return rest === 0 ? lines : [...lines, { name: '', cents: rest, count: expense_categories ? 0 : expense_count }];
}

function mergeUnknownCostItems(days: Day[]) {
  const all = days.flatMap((day) => day.profit.unknown_cost_items ?? []);
  // Sorted and cut after merging, so an item with small quantities on many days can still make the
  // list.
  return [...groupBy(all, (item) => item.name)]
    .map(([name, items]) => ({ name, quantity: sumOf(items, (item) => item.quantity) }))
    .sort((a, b) => b.quantity - a.quantity || a.name.localeCompare(b.name))
    .slice(0, MAX_UNKNOWN_COST_ITEMS);
}

/** Everyone who earned or was paid in the window. */
function personLines(start: string, end: string, asOf: string) {
  const earners = computePayroll(start, end, asOf)
    .employees.filter((employee) => employee.shift_count > 0)
    .map(({ user_id, name, shift_count, paid_minutes, total_cents }) => ({
      user_id,
      name,
      shift_count,
      hours: decimalHours(paid_minutes),
      earned_cents: total_cents,
      paid_cents: 0,
    }));
  const people = indexBy(earners, (line) => line.user_id);
  // Each payout row must stand for one person: a second row for the same user would replace the
  // first amount, not add to it.
  for (const { user_id, name, paid_cents } of sumPayoutsMadeIn(start, end)) {
    // The order of the spread matters. Zeros serve someone who was paid without a shift, an
    // earner's own figures override them, and paid_cents comes last to replace the earner's
    // initial 0. Earnings of 8000 and a payout of 5000 thus end up in one line.
    people.set(user_id, {
      user_id,
      name,
      shift_count: 0,
      hours: 0,
      earned_cents: 0,
      ...people.get(user_id),
      paid_cents,
    });
  }
  return [...people.values()].sort((a, b) => b.earned_cents - a.earned_cents || a.name.localeCompare(b.name));
}
