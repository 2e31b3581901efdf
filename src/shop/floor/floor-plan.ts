/** Floors and the places of tables on them. A floor is only a label: it exists while some table carries it. */
import { withTxn } from '../../db/connection.ts';
import type { DiningTableRow } from '../../db/rows/sales.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, isList, trimmedText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { readPosition } from './table-input.ts';

/** Places all the tables or none, and gives the number of entries. */
export function placeTables(positions: unknown): number {
  if (!isList(positions)) throw new Refusal(400, 'Positions array is required');
  const entries = positions.map(fieldsOf).map((entry) => ({
    id: trimmedText(entry.id) || refuse(400, 'Invalid table ID in positions payload'),
    ...readPosition(entry),
  }));
  const updated_at = now();
  withTxn(() => {
    for (const { id, ...position } of entries) {
      if (!updateRow<DiningTableRow>('tables', id, { ...position, updated_at })) refuse(404, `Table not found: ${id}`);
    }
  });
  return entries.length;
}

/** Renaming a floor to the name of another merges the two. */
export function renameFloor(name: string, newName: unknown) {
  const floor = trimmedText(newName) || refuse(400, 'Floor name is required', { code: 'FLOOR_NAME_REQUIRED' });
  if (floor === name) return { floor, affected: 0 };
  const { changes } = sql('UPDATE tables SET floor = ?, updated_at = ? WHERE floor = ?').run(floor, now(), name);
  return { floor, previousFloor: name, affected: changes };
}

/** The tables stay, but their floor and position are cleared. */
export function clearFloor(name: string) {
  const { changes } = sql(
    'UPDATE tables SET floor = NULL, position_x = NULL, position_y = NULL, updated_at = ? WHERE floor = ?',
  ).run(now(), name);
  return { floor: null, removedFloor: name, affected: changes };
}
