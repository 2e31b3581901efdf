import type { CashClosureRow } from '../../db/rows/cash.ts';
import { log } from '../../platform/log.ts';
import { isRecord, parseJson } from '../../rules/fields.ts';
import { computeDayProfit, type DayProfit } from './day-profit.ts';

type Closure = Pick<
  CashClosureRow,
  'scope' | 'business_date' | 'period_start' | 'period_end' | 'net_collected_cents' | 'day_profit_json' | 'created_at'
>;

/** Older versions stored neither the bonus nor the pay. */
type StoredProfit = Omit<DayProfit, 'bonus_cents' | 'payroll_cents'> & Partial<DayProfit>;

/** The profit frozen with a day close, completed on every read where it lacks a figure. Null for a shift's close. */
export function dayProfitForClosure(row: Closure): DayProfit | null {
  if (row.scope !== 'day') return null;
  const stored = readStoredProfit(row.day_profit_json);
  if (!stored) return liveProfit(row);
  return isComplete(stored) ? stored : completed(stored, liveProfit(row, row.created_at));
}

function readStoredProfit(json: string | null): StoredProfit | null {
  if (json === null) return null;
  const parsed = parseJson(json);
  if (isRecord(parsed)) return JSON.parse(json);
  log.warn(
    parsed === undefined
      ? '[Profitability] Invalid stored day_profit_json; recomputing'
      : '[Profitability] Stored day_profit_json is not an object; recomputing',
  );
  return null;
}

function liveProfit(row: Closure, walletRefundsUntil?: string): DayProfit {
  return computeDayProfit({
    businessDate: row.business_date,
    windowStart: row.period_start,
    windowEnd: row.period_end,
    cashTotalCents: row.net_collected_cents,
    walletRefundsUntil,
  });
}

const lacksBonus = (stored: StoredProfit) => typeof stored.bonus_cents !== 'number';
const lacksPay = (stored: StoredProfit) =>
  typeof stored.payroll_cents !== 'number' || stored.payroll_unavailable === true;

function isComplete(stored: StoredProfit): stored is DayProfit {
  return !lacksBonus(stored) && !lacksPay(stored);
}

function completed(stored: StoredProfit, live: DayProfit): DayProfit {
  const { payroll_unavailable, bonus_cents = 0, payroll_cents = 0, salary_expenses_cents = 0, ...frozen } = stored;
  const bonusAdded = lacksBonus(stored) ? live.bonus_cents : 0;
  const payAdded = lacksPay(stored) ? live.payroll_cents : 0;
  const setAside = lacksPay(stored)
    ? Math.min(live.salary_expenses_cents ?? 0, stored.expenses_cents)
    : salary_expenses_cents;
  const newlySetAside = setAside - salary_expenses_cents;
  return {
    ...frozen,
    ...(lacksPay(stored) && live.payroll_unavailable && { payroll_unavailable: true }),
    adjusted_after_close: true,
    bonus_cents: lacksBonus(stored) ? bonusAdded : bonus_cents,
    payroll_cents: lacksPay(stored) ? payAdded : payroll_cents,
    salary_expenses_cents: setAside,
    expenses_cents: stored.expenses_cents - newlySetAside,
    net_profit_cents: stored.net_profit_cents - bonusAdded - payAdded + newlySetAside,
  };
}
