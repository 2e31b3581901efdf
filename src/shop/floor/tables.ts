/** Creating and changing dining tables. A table is never deleted, because its orders refer to it. */
import { randomUUID } from 'node:crypto';
import type { DiningTableRow } from '../../db/rows/sales.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isOneOf, trimmedText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { readOptionalId } from '../orders/validation.ts';
import { activeOrdersOn } from './occupancy.ts';
import { readCapacity, readCoordinate, readLabel, readPosition, readTableNumber } from './table-input.ts';
import { requireTable, reservationCustomerShape, tableShape, type Viewer, viewTable } from './table-views.ts';

/**
 * Serves both as the check on a status set by hand and as the list printed in its refusal.
 */
const TABLE_STATUSES = ['available', 'occupied', 'reserved', 'cleaning', 'held'] as const;
const DEFAULT_CAPACITY = 4;

export function createTable(body: Fields): DiningTableRow {
  // All input is read before the lookup and the insert, so bad input is refused first. The number
  // may also arrive as name, which is used when number is null or left out. Capacity falls back to
  // 4 only when undefined.
  const table = {
    number: readTableNumber(body.number ?? body.name),
    capacity: body.capacity === undefined ? DEFAULT_CAPACITY : readCapacity(body.capacity),
    floor: readLabel(body.floor),
    section: readLabel(body.section),
    ...readPosition(body),
    kitchen_station_id: readStationId(body.kitchen_station_id),
  };
  const namesake = findByNumber(table.number);
  // Must come before the general duplicate check, which would also catch a deactivated namesake
  // but would not tell the user to reactivate it.
  if (namesake?.is_active === 0) {
    throw new Refusal(
      400,
      `Table ${table.number} already exists but is deactivated. Please reactivate it from the list.`,
      { code: 'TABLE_INACTIVE_DUPLICATE' },
    );
  }
  if (namesake) throw duplicateNumber();

  const id = `tbl-${randomUUID().slice(0, 8)}`;
  const time = now();
  insertRow<DiningTableRow>('tables', {
    id,
    ...table,
    status: 'available',
    is_active: 1,
    created_at: time,
    updated_at: time,
  });
  return requireTable(id);
}

/** Changes only what the body carries. */
export function updateTable(id: string, body: Fields, viewer: Viewer) {
  requireTable(id);
  // Tests for the presence of the field and not for its value, which keeps two cases apart: a
  // floor sent as null is read and clears the column, while a floor left out gives undefined and
  // stays.
  const given = <T>(field: string, read: (value: unknown) => T) =>
    Object.hasOwn(body, field) ? read(body[field]) : undefined;
  // The name is read only when number is left out, since readTableNumber either returns non-empty
  // text or throws. The coordinates are read one by one, so that sending position_x alone does not
  // clear position_y.
  const changes = {
    number: given('number', readTableNumber) ?? given('name', readTableNumber),
    capacity: given('capacity', readCapacity),
    position_x: given('position_x', readCoordinate),
    position_y: given('position_y', readCoordinate),
    floor: given('floor', readLabel),
    section: given('section', readLabel),
    kitchen_station_id: given('kitchen_station_id', readStationId),
  };
  const namesake = changes.number === undefined ? undefined : findByNumber(changes.number);
  // A table may be saved with the number it already has, hence the comparison of ids. Deactivated
  // tables also keep their numbers reserved.
  if (namesake && namesake.id !== id) throw duplicateNumber();

  saveTable(id, changes);
  return viewTable(id, viewer);
}

export function deactivateTable(id: string, viewer: Viewer) {
  if (requireTable(id).is_active === 0) throw new Refusal(400, 'Already deactivated');
  if (activeOrdersOn(id).length > 0) throw new Refusal(400, 'Cannot deactivate table with active orders');
  // No order is passed because the check above has just found none active. The status column is
  // not written, only the flag and the time.
  return tableShape(saveTable(id, { is_active: 0 }), undefined, viewer);
}

export function reactivateTable(id: string, viewer: Viewer) {
  if (requireTable(id).is_active === 1) throw new Refusal(400, 'Already active');
  return tableShape(saveTable(id, { is_active: 1 }), undefined, viewer);
}

/** A status set by hand. Reserving without a customer drops the one named before. */
export function changeTableStatus(id: string, body: Fields, viewer: Viewer) {
  // The body is read before the table is looked up, so an invalid status gives 400 even for an
  // unknown table.
  const { status, customerId } = readStatusChange(body);
  requireTable(id);
  // While an order is active, occupied is the one status that can be set; cleaning or available
  // would contradict the order.
  if (status !== 'occupied' && activeOrdersOn(id).length > 0) {
    throw new Refusal(409, 'Table has an active order', { code: 'table_has_active_order' });
  }
  // Skipped when no customer is named. A deactivated customer is refused just like an unknown one.
  if (customerId && !sqlValue<1>('SELECT 1 FROM customers WHERE id = ? AND is_active = 1').get(customerId)) {
    throw new Refusal(400, 'Reservation customer was not found or is inactive');
  }
  // The customer is written on every change, as null unless one was given, so an earlier
  // reservation does not linger. It has to be null here: undefined would leave the column as it
  // is.
  const table = saveTable(id, { status, reservation_customer_id: customerId });
  // The reservation fields come last to replace the raw id from the row with what this viewer may
  // see.
  return { ...table, ...reservationCustomerShape(table, viewer) };
}

function readStatusChange({ status, reservation_customer_id: customer }: Fields) {
  if (!status) throw new Refusal(400, 'Status is required');
  if (!isOneOf(TABLE_STATUSES, status)) throw new Refusal(400, `Invalid status. Use: ${TABLE_STATUSES.join(', ')}`);
  // Null or absent is fine with any status. From here on a customer was sent, so the status has to
  // be reserved, and blank text is refused instead of being taken as none.
  if (customer == null) return { status, customerId: null };
  if (status !== 'reserved') throw new Refusal(400, 'A reservation customer can only be set for a reserved table');
  return {
    status,
    customerId: trimmedText(customer) || refuse(400, 'Reservation customer ID must be a non-empty string'),
  };
}

function readStationId(value: unknown): string | null {
  return readOptionalId(value, 'kitchen_station_id');
}

/**
 * Finds deactivated tables as well; createTable depends on that to give them their own refusal.
 */
function findByNumber(number: string): DiningTableRow | undefined {
  return sql<DiningTableRow>('SELECT * FROM tables WHERE number = ?').get(number);
}

/**
 * Builds the refusal without throwing it; the callers throw.
 */
function duplicateNumber(): Refusal {
  return new Refusal(400, 'Table number already exists', { code: 'TABLE_NAME_DUPLICATE' });
}

/**
 * Stamps the time and reads the row back, so callers answer with the stored state. It does not
 * check that a change is allowed: the callers do that first.
 */
function saveTable(id: string, changes: Partial<DiningTableRow>): DiningTableRow {
  updateRow<DiningTableRow>('tables', id, { ...changes, updated_at: now() });
  return requireTable(id);
}
