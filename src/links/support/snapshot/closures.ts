import type { CashClosureRow } from '../../../db/rows/cash.ts';
import { sql, sqlValue } from '../../../db/sql.ts';
import { log } from '../../../platform/log.ts';
import { addCalendarDays } from '../../../rules/business-date.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { parseJson } from '../../../rules/fields.ts';
import { dayProfitForClosure } from '../../../shop/reports/closure-profit.ts';
import { CLOSURE_FIELDS, onlyFields } from './allow-lists.ts';

const MAX_CLOSURES = 120;
const RECENT_CLOSE_DAYS = 7;

const NEW_CLOSURE_IDS = `SELECT id FROM cash_closures WHERE id > @afterId ORDER BY id LIMIT ${MAX_CLOSURES}`;

/** The next closes that support has not received, plus those of the last week, which are sent again. */
export function selectClosures(afterId: number, today: string): CashClosureRow[] {
  return sql<CashClosureRow>(
    `SELECT * FROM cash_closures
     WHERE id IN (SELECT id FROM (${NEW_CLOSURE_IDS}) UNION SELECT id FROM cash_closures WHERE business_date >= @since)
     ORDER BY id`,
  ).all({ afterId, since: addCalendarDays(today, -RECENT_CLOSE_DAYS) });
}

/** The id up to which support will have had every close, once the next snapshot is delivered. */
export function nextAcknowledgementMark(afterId: number): number {
  return sqlValue<number | null>(`SELECT MAX(id) FROM (${NEW_CLOSURE_IDS})`).get({ afterId }) ?? afterId;
}

export function closureRecord(row: CashClosureRow) {
  return {
    ...onlyFields(row, CLOSURE_FIELDS),
    payment_methods: parseJson(row.payment_methods_json) ?? null,
    staff_sales: parseJson(row.staff_sales_json) ?? null,
    tax_components: parseJson(row.tax_components_json) ?? null,
    day_profit: dayProfitOrNull(row),
  };
}

function dayProfitOrNull(row: CashClosureRow) {
  try {
    return dayProfitForClosure(row);
  } catch (error) {
    log.warn(`[SupportSnapshot] Day profit for close ${row.id} unavailable: ${errorMessage(error)}`);
    return null;
  }
}
