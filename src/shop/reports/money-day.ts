/*
 * Puts together the money of one business day from takings, drawer, expenses, payroll and debts.
 * The order in moneyDay matters: profit is worked out from the net takings, and the checks need
 * both the shifts of the drawer and the profit. A section the caller does not ask for is left
 * empty or null and its query is not run, so the reply keeps the same shape.
 */
import type { ExpenseRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { indexBy, sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { settledTakings } from '../drawer/aggregates.ts';
import { NET_PAID_SQL } from '../expenses/records.ts';
import { decimalHours } from '../payroll/formulas.ts';
import { sumPayoutsMadeIn } from '../payroll/payouts.ts';
import { computePayroll } from '../payroll/payroll.ts';
import { PAYROLL_PAYOUT_NOTE_PREFIX } from '../payroll/salary.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { liveDayProfit } from './day-profit.ts';
import { moneyChecks } from './money-checks.ts';
import { drawerOfDay } from './money-drawer.ts';
import { stockExpenseIds } from './stock-expenses.ts';

const MAX_DEBT_ITEMS = 20;

/**
 * The date and the period must describe the same day: expenses and debts are selected by date, but
 * takings, drawer, payroll and checks by the period.
 */
interface MoneyDayInput {
  readonly date: string;
  readonly periodStart: string;
  readonly periodEnd: string;
  readonly withProfit: boolean;
  readonly withPayroll: boolean;
  readonly withExpenses: boolean;
  /** The pay of open shifts is counted up to this time. */
  readonly asOf: string;
}

interface DayExpense extends Pick<ExpenseRow, 'id' | 'category_name' | 'description' | 'notes'> {
  amount_cents: Minor;
  paid_cents: Minor;
  methods: string | null;
}

/** The money of one business day. It is live throughout, also once the day has been closed. */
export function moneyDay(input: MoneyDayInput) {
  const { date, periodStart, periodEnd } = input;
  const takings = settledTakings(periodStart, periodEnd);
  const drawer = drawerOfDay(periodStart, periodEnd);
  // Null here also leaves the cost checks out of the checks below.
  const profit = input.withProfit ? liveDayProfit(date, takings.netCollectedCents) : null;
  return {
    date,
    period_start: periodStart,
    period_end: periodEnd,
    takings: {
      net_cents: takings.netCollectedCents,
      refunded_cents: takings.refundedCents,
      bill_count: takings.billCount,
      methods: takings.paymentMethods,
    },
    drawer,
    expenses: input.withExpenses ? expenseLines(date) : [],
    payroll: input.withPayroll ? payLines(input) : [],
    supplier_debt: input.withExpenses ? supplierDebt(date) : { total_cents: 0, items: [] },
    profit,
    checks: moneyChecks(periodStart, periodEnd, drawer.shifts, profit),
  };
}

function expenseLines(date: string) {
  // Expenses belong to the day they were incurred on, not the day they were entered or paid.
  // Voided ones are left out.
  const rows = sql<DayExpense>(`
    SELECT e.id, e.category_name, e.description, e.notes, e.amount_minor AS amount_cents, ${NET_PAID_SQL} AS paid_cents,
      (SELECT GROUP_CONCAT(DISTINCT method) FROM expense_payments WHERE expense_id = e.id) AS methods
    FROM expenses e WHERE e.incurred_on = ? AND e.voided_at IS NULL ORDER BY e.created_at, e.id`).all(date);
  const stock = stockExpenseIds(rows);
  // Stock is tested first, so an expense in that set stays 'stock' even if its notes start with
  // the payout prefix.
  const kindOf = (id: string, notes: string | null) => {
    if (stock.has(id)) return 'stock';
    return notes?.startsWith(PAYROLL_PAYOUT_NOTE_PREFIX) ? 'salary_payout' : 'other';
  };
  // GROUP_CONCAT joins the methods with commas and gives null when there is no payment, which
  // becomes an empty list. The notes serve only to find the kind and are not returned.
  return rows.map(({ notes, methods, ...line }) => ({
    ...line,
    methods: methods?.split(',') ?? [],
    kind: kindOf(line.id, notes),
  }));
}

/** Empty when pay cannot be computed: the rest of the day is still worth showing. */
function payLines({ periodStart, periodEnd, asOf }: MoneyDayInput) {
  const payouts = indexBy(sumPayoutsMadeIn(periodStart, periodEnd), (payout) => payout.user_id);
  try {
    // Someone with no pay for the day stays listed if a payout was made to them in it. An employee
    // with neither is dropped.
    return computePayroll(periodStart, periodEnd, asOf)
      .employees.filter((employee) => employee.total_cents > 0 || payouts.has(employee.user_id))
      .map((employee) => ({
        user_id: employee.user_id,
        name: employee.name,
        hours: decimalHours(employee.paid_minutes),
        hourly_pay_cents: employee.hourly_pay_cents,
        sales_pay_cents: employee.sales_pay_cents,
        shift_pay_cents: employee.shift_pay_cents,
        check_bonus_cents: employee.check_bonus_cents,
        total_cents: employee.total_cents,
        paid_today_cents: payouts.get(employee.user_id)?.paid_cents ?? 0,
      }));
  } catch (error) {
    log.error('[MoneyDay] Payroll could not be computed:', error);
    return [];
  }
}

/** What is still owed on the expenses up to the day, of every category, oldest first. */
function supplierDebt(date: string) {
  // Limited to the currency of the tenant, because the amounts are added up. An expense of 10000
  // with 4000 paid is due 6000, and a fully paid one drops out.
  const unpaid = sql<{ description: string; due_cents: Minor; incurred_on: string }>(`
    SELECT e.description, e.amount_minor - ${NET_PAID_SQL} AS due_cents, e.incurred_on FROM expenses e
    WHERE e.voided_at IS NULL AND e.currency_code = ? AND e.incurred_on <= ? AND due_cents > 0
    ORDER BY e.incurred_on, e.created_at`).all(getTenantCurrency(), date);
  // The total covers every unpaid expense, also those cut from the list: with 25 of them, 20 are
  // listed and 25 are summed.
  return { total_cents: sumOf(unpaid, (item) => item.due_cents), items: unpaid.slice(0, MAX_DEBT_ITEMS) };
}
