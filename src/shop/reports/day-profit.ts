/*
 * Works out what a business day earned: its takings less tax, loyalty money, ingredients, expenses
 * and shift pay. Sums are in minor units, and what the queries return in major units is converted
 * before it is subtracted. Shift pay is computed before the expenses, because it decides how much
 * salary entered as an expense would be counted twice. If the pay cannot be computed, the result
 * says so and the rest is still given. The time window selects bills and shifts, while expenses
 * are found by their business date.
 */
import type { ExpenseRow } from '../../db/rows/cash.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { groupBy, sumOf } from '../../rules/lists.ts';
import { type Major, type Minor, toMinor } from '../../rules/money.ts';
import { businessDayWindow } from '../drawer/business-days.ts';
import { paymentLines } from '../drawer/payment-lines.ts';
import { PAID_IN_WINDOW } from '../drawer/settled-bills.ts';
import { computePayroll } from '../payroll/payroll.ts';
import { isSalaryCategory, PAYROLL_PAYOUT_NOTE_PREFIX } from '../payroll/salary.ts';
import { getTenantCurrency, getTenantFractionDigits, getTenantMinorUnitFactor } from '../settings/regional.ts';
import { computeSettledProfitabilitySummary, type ProfitabilityMetrics } from './profitability.ts';
import { SETTLED_LINES } from './settled-lines.ts';
import { stockExpenseIds } from './stock-expenses.ts';

/**
 * Applies to each of the two product lists. The quantity of unknown cost comes from the summary
 * and is not limited by it.
 */
const MAX_LISTED_ITEMS = 10;

export interface ExpenseCategoryTotal {
  name: string;
  cents: Minor;
  count: number;
}

export interface ItemQuantity {
  name: string;
  quantity: number;
}

/** What a business day netted. The day close stores it, and a record stored by an older version may lack the lists. */
export interface DayProfit {
  /**
   * The caller supplies this, already less refunds, and it is the starting point for the net
   * profit.
   */
  cash_total_cents: Minor;
  tax_cents: Minor;
  /** Paid from the loyalty wallet: a discount given, not money received. */
  bonus_cents: Minor;
  /**
   * Counts as 0 when no cost is known, so read it together with `cost_status`.
   */
  ingredient_cost_cents: Minor;
  cost_status: ProfitabilityMetrics['cost_status'];
  unknown_cost_quantity: number;
  unknown_cost_items?: ItemQuantity[];
  cost_over_price_items?: { name: string; cost_cents: Minor; revenue_cents: Minor }[];
  expenses_cents: Minor;
  expense_count: number;
  expense_categories?: ExpenseCategoryTotal[];
  /** Salary typed as an expense and left out, because the shifts' pay already counts it. */
  salary_expenses_cents?: Minor;
  /**
   * 0 both when nobody earned anything and when the pay could not be computed. Only
   * `payroll_unavailable` tells the two apart.
   */
  payroll_cents: Minor;
  payroll_unavailable?: true;
  net_profit_cents: Minor;
  adjusted_after_close?: true;
}

/**
 * The date and the window must describe the same business day: the expenses are read by the date,
 * the rest by the window.
 */
interface DayProfitParams {
  readonly businessDate: string;
  readonly windowStart: string;
  readonly windowEnd: string;
  /** The day's takings less their refunds. */
  readonly cashTotalCents: Minor;
  /** Leaves out the refunds to the wallet that were made after this time. */
  readonly walletRefundsUntil?: string;
}

/** The day's bounds and the currency's minor-unit factor, as the statements here bind them. */
interface Day {
  start: string;
  end: string;
  factor: number;
}

/** The current profit of a business day. */
export function liveDayProfit(businessDate: string, netCollectedCents: Minor): DayProfit {
  // Sets no limit for wallet refunds, so those made up to now all count.
  const [windowStart, windowEnd] = businessDayWindow(businessDate);
  return computeDayProfit({ businessDate, windowStart, windowEnd, cashTotalCents: netCollectedCents });
}

/**
 * Gathers the parts from the helpers below and subtracts them once. `day` goes to the statements
 * as their named values, so its keys must match the names in the SQL.
 */
export function computeDayProfit(params: DayProfitParams): DayProfit {
  const currency = getTenantCurrency();
  const day = { start: params.windowStart, end: params.windowEnd, factor: getTenantMinorUnitFactor() };
  const sold = computeSettledProfitabilitySummary(day, getTenantFractionDigits());
  const pay = shiftPay(day);
  // Salary expenses are set aside only if the shift pay is complete. If someone who worked has no
  // rate, or the pay failed, 0 is passed and they stay in as normal expenses, since the shift pay
  // does not cover them.
  const expenses = countExpenses(params.businessDate, currency, pay?.coversAllStaff ? pay.cents : 0);
  const costs = {
    tax_cents: taxKept(day),
    bonus_cents: bonusSpent(day, params.walletRefundsUntil),
    ingredient_cost_cents: toMinor(sold.ingredient_cost ?? 0, day.factor),
  };
  const payroll_cents = pay?.cents ?? 0;
  // For example, takings of 100000 less tax 5000, bonus 1000, ingredients 30000, expenses 8000 and
  // pay 20000 leave 36000. The result may be negative.
  const spent =
    costs.tax_cents + costs.bonus_cents + costs.ingredient_cost_cents + expenses.expenses_cents + payroll_cents;
  // The query for items of unknown cost is skipped when their quantity is 0. Spreading `false`
  // adds nothing, so `payroll_unavailable` exists only when the pay is missing.
  return {
    cash_total_cents: params.cashTotalCents,
    ...costs,
    cost_status: sold.cost_status,
    unknown_cost_quantity: sold.unknown_cost_quantity,
    unknown_cost_items: sold.unknown_cost_quantity > 0 ? unknownCostItems(day) : [],
    cost_over_price_items: costOverPriceItems(day),
    ...expenses,
    payroll_cents,
    ...(!pay && { payroll_unavailable: true }),
    net_profit_cents: params.cashTotalCents - spent,
  };
}

/** Null when the pay cannot be computed, so that the day can still be closed. */
function shiftPay({ start, end }: Day) {
  try {
    // Staff without a rate matter only if they had a shift in the window. Those with no shift
    // leave the pay complete.
    const { employees, unrated } = computePayroll(start, end, now());
    return {
      cents: sumOf(employees, (employee) => employee.total_cents),
      coversAllStaff: unrated.every((member) => member.shift_count === 0),
    };
  } catch (error) {
    // The error is logged and not thrown on, and null leads to a pay of 0 with the flag set.
    log.error('[Profitability] Shift payroll could not be computed:', error);
    return null;
  }
}

/** The day's expenses without stock and payouts. Salary up to `coveredPay` is left out too: shift pay counts it. */
function countExpenses(date: string, currency: string, coveredPay: Minor) {
  // A missing note is read as empty text, because `NULL NOT LIKE` is not true and would drop the
  // expense. The sorting by category also fixes which salary category uses up the covered pay
  // first.
  const rows = sql<Pick<ExpenseRow, 'id' | 'category_name' | 'amount_minor'>>(`
    SELECT id, category_name, amount_minor FROM expenses
    WHERE incurred_on = ? AND voided_at IS NULL AND currency_code = ? AND COALESCE(notes, '') NOT LIKE ?
    ORDER BY category_name`).all(date, currency, `${PAYROLL_PAYOUT_NOTE_PREFIX}%`);
  const stock = stockExpenseIds(rows);
  const counted = rows.filter(({ id }) => !stock.has(id));

  const categories: ExpenseCategoryTotal[] = [];
  let setAside = 0;
  for (const [name, group] of groupBy(counted, (row) => row.category_name)) {
    const total = sumOf(group, (row) => row.amount_minor);
    // The covered pay is one pot for all salary categories. With 50000 covered and two of 30000
    // and 40000, the first is set aside whole and the second by the remaining 20000, which leaves
    // 20000 as an expense.
    const covered = isSalaryCategory(name) ? Math.min(total, coveredPay - setAside) : 0;
    setAside += covered;
    // A category that is fully covered disappears from the list and from the count. One that is
    // partly covered keeps the count of all its expenses.
    if (covered < total) categories.push({ name, cents: total - covered, count: group.length });
  }
  // The totals are taken from the listed categories, so the list always adds up to them.
  return {
    expenses_cents: sumOf(categories, (category) => category.cents),
    expense_count: sumOf(categories, (category) => category.count),
    expense_categories: categories.sort(byCentsThenName),
    salary_expenses_cents: setAside,
  };
}

/**
 * Largest amount first, and by name between equal amounts.
 */
export function byCentsThenName(a: ExpenseCategoryTotal, b: ExpenseCategoryTotal): number {
  return b.cents - a.cents || a.name.localeCompare(b.name);
}

/** Each bill's tax is reduced by the share of its payment that was refunded, whenever the refund was made. */
function taxKept(day: Day): Minor {
  // A bill of 100 with 5 tax and 2500 cents refunded, at a factor of 100, keeps 1 - 2500 / 10000 =
  // 0.75 of its tax, or 3.75. `MAX` stops at 0 when more was refunded than paid. A bill with
  // nothing paid keeps its full tax, since dividing by 0 gives NULL and would lose it.
  const tax = sqlValue<Major>(`
    SELECT TOTAL(b.tax_amount * IIF(b.paid_amount > 0,
      MAX(0, 1 - (SELECT TOTAL(amount_cents) FROM refunds WHERE bill_id = b.id) / (b.paid_amount * @factor)), 1))
    FROM bills AS b WHERE ${PAID_IN_WINDOW}`).get(day);
  return toMinor(one(tax), day.factor);
}

function bonusSpent(day: Day, refundsUntil?: string): Minor {
  const bonus = sqlValue<Minor>(`
    WITH ${paymentLines(PAID_IN_WINDOW)},
    wallet AS (
      SELECT bill_id, ROUND(TOTAL(amount) * @factor) AS cents FROM payment_lines WHERE method = 'wallet' GROUP BY bill_id)
    SELECT TOTAL(MAX(0, cents - (
      SELECT TOTAL(r.amount_cents) FROM refunds r
      WHERE r.bill_id = wallet.bill_id AND r.method = 'wallet' AND (@until IS NULL OR r.created_at <= @until))))
    FROM wallet`).get({ ...day, until: refundsUntil ?? null });
  return one(bonus);
}

/**
 * Grouped by product name, so lines with the same name are added together. The largest quantity
 * comes first, then the name decides.
 */
function unknownCostItems(day: Day): ItemQuantity[] {
  return sql<ItemQuantity>(`
    WITH ${SETTLED_LINES}
    SELECT product_name AS name, TOTAL(quantity) AS quantity FROM settled_lines WHERE NOT cost_known
    GROUP BY product_name ORDER BY 2 DESC, 1 LIMIT ${MAX_LISTED_ITEMS}`).all(day);
}

/**
 * Lists products whose cost reached or passed their sales, the greatest loss first. Equal amounts
 * count too, and products without sales are left out. Lines of unknown cost are skipped, as their
 * products could not be judged fairly.
 */
function costOverPriceItems(day: Day) {
  const rows = sql<{ name: string; costs: Major; sales: Major }>(`
    WITH ${SETTLED_LINES}
    SELECT product_name AS name, TOTAL(cost) AS costs, TOTAL(revenue) AS sales FROM settled_lines WHERE cost_known
    GROUP BY product_name HAVING sales > 0 AND costs >= sales ORDER BY costs - sales DESC LIMIT ${MAX_LISTED_ITEMS}`).all(
    day,
  );
  // Converted only after the lines are added up, so a rounding applies once to each sum and not to
  // each line.
  return rows.map(({ name, costs, sales }) => ({
    name,
    cost_cents: toMinor(costs, day.factor),
    revenue_cents: toMinor(sales, day.factor),
  }));
}
