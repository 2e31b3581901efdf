/**
 * A consignment settlement names the last stock movement that it covered. An import gives the movements new ids, so
 * the mark must move with them. Otherwise settled sales would be owed again.
 */
import type { Database } from 'better-sqlite3';
import type { ConsignmentSettlementRow } from '../../db/rows/stock.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { hasUsableIds, readNumber } from '../ledger/checks.ts';
import { LEDGER_TABLE } from '../ledger/stored-ledger.ts';
import { type ImportRequest, rowsOf } from './import-request.ts';

/** Call it once all tables are written. A merge leaves the marks of the shop's own settlements as they are. */
export function moveSettlementMarks(db: Database, { tables, isReplacing }: ImportRequest): void {
  const movements = rowsOf(tables, LEDGER_TABLE);
  if (movements.length === 0 || !hasUsableIds(movements)) return;
  const oldIds = movements.map((row) => readNumber(fieldsOf(row).id)).sort((a, b) => b - a);
  // The movements were appended in the order of their old ids, so both lists run from the newest to the oldest.
  const newIds = sqlValue<number>(`SELECT id FROM ${LEDGER_TABLE} ORDER BY id DESC LIMIT ?`, db).all(oldIds.length);

  const importedIds = rowsOf(tables, 'consignment_settlements').map((row) => fieldsOf(row).id);
  const settlements = sql<Pick<ConsignmentSettlementRow, 'id'> & { mark: number }>(
    `SELECT id, through_movement_id AS mark FROM consignment_settlements
     WHERE through_movement_id IS NOT NULL AND (? OR id IN ${JSON_LIST})`,
    db,
  ).all(Number(isReplacing), JSON.stringify(importedIds));
  for (const { id, mark } of settlements) {
    const moved = newIds[oldIds.findIndex((oldId) => oldId <= mark)] ?? 0;
    sql('UPDATE consignment_settlements SET through_movement_id = ? WHERE id = ?', db).run(moved, id);
  }
}
