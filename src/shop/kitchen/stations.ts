/** The kitchen's stations. A category belongs to at most one active station: the one that claimed it last. */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { KitchenStationRow, PrinterRow } from '../../db/rows/configuration.ts';
import type { DiningTableRow } from '../../db/rows/sales.ts';
import type { StationUserRow, UserRow } from '../../db/rows/staff.ts';
import { insertRow, JSON_LIST, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { parseCategoryIds } from '../identity/accounts.ts';
import { readNewStation, readStationChanges, readUserIds } from './station-input.ts';

const NOT_FOUND = 'Kitchen station not found';

interface Reassignment {
  station_id: string;
  station_name: string;
  category_ids: string[];
}

export function listActiveStations(): KitchenStationRow[] {
  return sql<KitchenStationRow>('SELECT * FROM kitchen_stations WHERE is_active = 1 ORDER BY sort_order, name').all();
}

export function requireActiveStation(id: string): KitchenStationRow {
  const station = requireStation(id);
  return station.is_active === 1 ? station : refuse(404, NOT_FOUND);
}

/** Active or not, with its tables, staff and printer. */
export function describeStation(id: string) {
  const station = requireStation(id);
  const { printer_id } = station;
  return {
    ...station,
    tables: listStationTables(id),
    users: listStationUsers(id),
    printer: printer_id ? sql<PrinterRow>('SELECT * FROM printers WHERE id = ?').get(printer_id) : null,
  };
}

export function createStation(body: Fields) {
  const { columns, categoryIds } = readNewStation(body);
  const id = randomUUID();
  return withTxn(() => {
    insertRow('kitchen_stations', { id, ...columns, created_at: now(), updated_at: now() });
    return { kitchenStation: requireStation(id), reassignedFrom: removeCategoriesFromOtherStations(categoryIds, id) };
  });
}

export function editStation(id: string, body: Fields) {
  const before = requireStation(id);
  const { columns, categoryIds } = readStationChanges(body, before);
  return withTxn(() => {
    updateRow('kitchen_stations', id, { ...columns, updated_at: now() });
    const kitchenStation = requireStation(id);
    // While it was inactive, other stations were free to take the categories that it still lists.
    const isReactivated = before.is_active !== 1 && kitchenStation.is_active === 1;
    const claimed = categoryIds ?? (isReactivated ? parseCategoryIds(kitchenStation.category_ids) : []);
    return { kitchenStation, reassignedFrom: removeCategoriesFromOtherStations(claimed, id) };
  });
}

/** Whoever leaves the station stays marked as assigned, so that losing it never opens the whole kitchen to them. */
export function replaceStationUsers(id: string, body: Fields) {
  const userIds = readUserIds(body);
  requireStation(id);
  const chefs = sqlValue<number>(
    `SELECT COUNT(*) FROM users WHERE id IN ${JSON_LIST} AND role = 'chef' AND is_active = 1`,
  ).get(JSON.stringify(userIds));
  if (chefs !== userIds.length) refuse(400, 'Kitchen stations can only be assigned to active chef accounts');

  return withTxn(() => {
    sql(
      `UPDATE users SET station_assignments_configured = 1
       WHERE id IN ${JSON_LIST} OR id IN (SELECT user_id FROM station_users WHERE station_id = ?)`,
    ).run(JSON.stringify(userIds), id);
    sql('DELETE FROM station_users WHERE station_id = ?').run(id);
    for (const user_id of userIds) {
      insertRow<StationUserRow>('station_users', { user_id, station_id: id, created_at: now() });
    }
    return listStationUsers(id);
  });
}

/** Its categories, printer and staff stay on record. */
export function deactivateStation(id: string): void {
  requireStation(id);
  if (listStationTables(id).length > 0) refuse(400, 'Cannot delete station with assigned tables');
  updateRow<KitchenStationRow>('kitchen_stations', id, { is_active: 0, updated_at: now() });
}

function removeCategoriesFromOtherStations(categoryIds: readonly string[], excludedStationId: string): Reassignment[] {
  const reassignments: Reassignment[] = [];
  for (const { id, name, category_ids } of listActiveStations()) {
    const held = parseCategoryIds(category_ids);
    const moved = held.filter((categoryId) => categoryIds.includes(categoryId));
    if (id === excludedStationId || moved.length === 0) continue;
    const kept = held.filter((categoryId) => !moved.includes(categoryId));
    updateRow<KitchenStationRow>('kitchen_stations', id, { category_ids: JSON.stringify(kept), updated_at: now() });
    reassignments.push({ station_id: id, station_name: name, category_ids: moved });
  }
  return reassignments;
}

function requireStation(id: string): KitchenStationRow {
  return sql<KitchenStationRow>('SELECT * FROM kitchen_stations WHERE id = ?').get(id) ?? refuse(404, NOT_FOUND);
}

function listStationTables(id: string): DiningTableRow[] {
  return sql<DiningTableRow>('SELECT * FROM tables WHERE kitchen_station_id = ?').all(id);
}

function listStationUsers(id: string) {
  return sql<Pick<UserRow, 'id' | 'name' | 'role'>>(
    'SELECT id, name, role FROM station_users JOIN users ON users.id = user_id WHERE station_id = ?',
  ).all(id);
}
