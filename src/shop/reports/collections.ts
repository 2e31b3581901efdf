import { one, sqlValue } from '../../db/sql.ts';
import { type Major, type Minor, toMajor } from '../../rules/money.ts';
import { prepareRefundsInWindow } from '../drawer/cash-indexes.ts';
import { sumPaidBills } from '../drawer/settled-bills.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import type { Bounds } from './report-dates.ts';

/** What came in less what went back in the window, whenever the refunded bills were paid. `billCondition` is on `b`. */
export function netCollections(bounds: Bounds, billCondition = 'TRUE'): { billCount: number; net: Major } {
  const { billCount, paid } = sumPaidBills(bounds, billCondition);
  const refunded = sqlValue<Minor>(`
    SELECT TOTAL(r.amount_cents) FROM refunds AS r LEFT JOIN bills AS b ON b.id = r.bill_id
    WHERE ${prepareRefundsInWindow()} AND ${billCondition}`).get(bounds);
  return { billCount, net: paid - toMajor(one(refunded), getTenantMinorUnitFactor()) };
}
