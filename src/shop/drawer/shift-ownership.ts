/**
 * Which payment lines, refunds and movements a shift owns. A row stamped with the shift's id counts whatever its time;
 * a row from before there were stamps counts by its time; a row stamped 0 or with another id never counts.
 */
import { getDatabase, withTxn } from '../../db/connection.ts';
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { paymentLines, selectPaymentLines } from './payment-lines.ts';

export type ShiftSpan = Pick<CashSessionRow, 'id' | 'opened_at'>;

/** The rule as a condition on `@sessionId`, `@start` and `@end`. */
export function ownedByShift(stamp: string, time: string): string {
  return `(${stamp} = @sessionId OR (${stamp} IS NULL AND ${time} >= @start AND ${time} < @end))`;
}

/** The values that the conditions here take. `end` is the close instant, or the present for a live figure. */
export function shiftBindings(session: ShiftSpan, end: string) {
  return { sessionId: session.id, start: session.opened_at || end, end };
}

const OWNS_LINE = ownedByShift('cash_session_id', 'line_time');

export const OWNS_REFUND = ownedByShift('cash_session_id', 'created_at');

/** Defines `shift_lines` in a WITH clause: the shift's rows of `payment_lines`, found without reading other bills. */
export function shiftLines(): string {
  ensureLineOwners();
  return `${paymentLines(`b.id IN (SELECT bill_id FROM temp.payment_line_owners WHERE ${OWNS_LINE})`)},
    shift_lines AS (SELECT * FROM payment_lines WHERE ${OWNS_LINE})`;
}

/** Defines `payment_lines` for the bills that hold a line stamped with one of the shifts in the JSON list `@sessionIds`. */
export function linesOfShifts(): string {
  ensureLineOwners();
  return paymentLines(`b.id IN (
    SELECT bill_id FROM temp.payment_line_owners WHERE cash_session_id IN (SELECT value FROM json_each(@sessionIds)))`);
}

// A line's stamp lies inside JSON and is not bounded by its bill's dates, so no stored index can find a shift's bills.
// A table of this connection alone does. It only nominates bills; the figures are always read from the bills themselves.

function indexLinesOf(billCondition: string): string {
  return `INSERT INTO payment_line_owners (bill_id, cash_session_id, line_time)
    SELECT bill_id, cash_session_id, line_time FROM (${selectPaymentLines(billCondition)})`;
}

const LINE_OWNERS_SCHEMA = `
  CREATE TEMP TABLE IF NOT EXISTS payment_line_owners (bill_id INTEGER, cash_session_id INTEGER, line_time TEXT);
  CREATE INDEX IF NOT EXISTS temp.payment_line_owners_bill ON payment_line_owners (bill_id);
  CREATE INDEX IF NOT EXISTS temp.payment_line_owners_shift ON payment_line_owners (cash_session_id, line_time);
  CREATE TEMP TABLE IF NOT EXISTS payment_line_owners_source (data_version INTEGER);

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_ai AFTER INSERT ON main.bills
  BEGIN ${indexLinesOf('b.id = NEW.id')}; END;

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_au
  AFTER UPDATE OF id, payment_details, paid_at, created_at ON main.bills
  BEGIN DELETE FROM payment_line_owners WHERE bill_id = OLD.id; ${indexLinesOf('b.id = NEW.id')}; END;

  CREATE TEMP TRIGGER IF NOT EXISTS payment_line_owners_ad AFTER DELETE ON main.bills
  BEGIN DELETE FROM payment_line_owners WHERE bill_id = OLD.id; END;`;

/**
 * Builds the table on first use, and again when another program has written to the file, unseen by the triggers. Whether
 * it stands is asked of SQLite and not remembered here, because a rollback around this call takes it away again.
 */
function ensureLineOwners(): void {
  const dataVersion = sqlValue<number>('PRAGMA data_version').get() ?? null;
  const exists = sqlValue<1>("SELECT 1 FROM sqlite_temp_master WHERE name = 'payment_line_owners_ai'").get();
  if (exists && sqlValue<number>('SELECT data_version FROM payment_line_owners_source').get() === dataVersion) return;

  withTxn(() => {
    getDatabase().exec(`${LINE_OWNERS_SCHEMA}
      DELETE FROM payment_line_owners;
      DELETE FROM payment_line_owners_source;
      ${indexLinesOf('b.payment_details IS NOT NULL')};`);
    sql('INSERT INTO payment_line_owners_source VALUES (?)').run(dataVersion);
  });
}
