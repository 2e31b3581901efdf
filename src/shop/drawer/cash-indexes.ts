/**
 * A payment line's shift id and time are inside JSON, and a refund's time has no index, so no stored index can find the
 * cash of a shift or a day. Temporary tables on this connection serve as those indexes. They only select candidate
 * rows; the figures are read from the real rows.
 */
import { isSnapshot } from '../../db/snapshot.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { BILLS_AROUND_WINDOW, paymentLines, selectPaymentLines } from './payment-lines.ts';

function indexLinesOf(billCondition: string): string {
  return `INSERT INTO payment_line_owners (bill_id, cash_session_id, line_time)
    SELECT bill_id, cash_session_id, line_time FROM (${selectPaymentLines(billCondition)})`;
}

const LINE_OWNERS_SCHEMA = `
  CREATE TEMP TABLE IF NOT EXISTS payment_line_owners (bill_id INTEGER, cash_session_id INTEGER, line_time TEXT);
  CREATE INDEX IF NOT EXISTS temp.payment_line_owners_bill ON payment_line_owners (bill_id);
  CREATE INDEX IF NOT EXISTS temp.payment_line_owners_shift ON payment_line_owners (cash_session_id, line_time);
  CREATE INDEX IF NOT EXISTS temp.payment_line_owners_time ON payment_line_owners (line_time);

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_ai AFTER INSERT ON main.bills
  BEGIN ${indexLinesOf('b.id = NEW.id')}; END;

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_au
  AFTER UPDATE OF id, payment_details, paid_at, created_at ON main.bills
  BEGIN DELETE FROM payment_line_owners WHERE bill_id = OLD.id; ${indexLinesOf('b.id = NEW.id')}; END;

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_ad AFTER DELETE ON main.bills
  BEGIN DELETE FROM payment_line_owners WHERE bill_id = OLD.id; END;`;

export const LINE_OWNERS = {
  table: 'payment_line_owners',
  schema: LINE_OWNERS_SCHEMA,
  fill: indexLinesOf('b.payment_details IS NOT NULL'),
};

/**
 * Narrows the bills `b` created before `@end` to those that may hold a line taken in [`@start`, `@end`), whenever they
 * were settled. On a snapshot the temporary index is not used, and only later bills are left out, by their id.
 */
export function prepareBillsInWindow(): string {
  if (isSnapshot()) return '+b.id <= (SELECT MAX(+id) FROM bills WHERE created_at < @end)';
  ensureTempIndex(LINE_OWNERS);
  return 'b.id IN (SELECT bill_id FROM temp.payment_line_owners WHERE line_time >= @start AND line_time < @end)';
}

/** Defines `payment_lines` in a WITH clause, for the bills whose lines may count in [`@start`, `@end`). */
export function prepareLinesAroundWindow(): string {
  return paymentLines(`${prepareBillsInWindow()} AND ${BILLS_AROUND_WINDOW}`);
}

const INDEX_NEW_REFUND = 'INSERT OR REPLACE INTO refund_times VALUES (NEW.id, NEW.created_at)';

export const REFUND_TIMES = {
  table: 'refund_times',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS refund_times (refund_id INTEGER PRIMARY KEY, issued_at TEXT);
    CREATE INDEX IF NOT EXISTS temp.refund_times_time ON refund_times (issued_at);

    CREATE TEMP TRIGGER IF NOT EXISTS refund_times_ai AFTER INSERT ON main.refunds BEGIN ${INDEX_NEW_REFUND}; END;

    CREATE TEMP TRIGGER IF NOT EXISTS refund_times_au AFTER UPDATE OF id, created_at ON main.refunds
    BEGIN ${INDEX_NEW_REFUND}; END;

    CREATE TEMP TRIGGER IF NOT EXISTS refund_times_ad AFTER DELETE ON main.refunds
    BEGIN DELETE FROM refund_times WHERE refund_id = OLD.id; END;`,
  fill: 'INSERT INTO refund_times SELECT id, created_at FROM refunds',
};

/** The condition on the refund `r` that it was issued in [`start`, `end`). The bounds are SQL, and come from code only. */
export function prepareRefundsInWindow(start = '@start', end = '@end'): string {
  if (isSnapshot()) return `r.id IN (SELECT id FROM refunds WHERE created_at >= ${start} AND created_at < ${end})`;
  ensureTempIndex(REFUND_TIMES);
  return `r.id IN (SELECT refund_id FROM temp.refund_times WHERE issued_at >= ${start} AND issued_at < ${end})`;
}
