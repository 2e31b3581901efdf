/** Reads the requests that create and change a kitchen station. */
import type { KitchenStationRow } from '../../db/rows/configuration.ts';
import { JSON_LIST, type SqlValue, sqlValue } from '../../db/sql.ts';
import { type Fields, isList, isSafeInteger, parseJson, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';

const DEFAULT_PRINTER_PORT = 9100;
const MAX_STATION_USERS = 100;
const MAX_USER_ID_LENGTH = 128;

/** Undefined leaves a column as it is, or to its default. */
type StationColumns = Partial<Record<keyof KitchenStationRow, SqlValue>>;

export function readNewStation(body: Fields): { columns: StationColumns; categoryIds: string[] } {
  if (!body.name) refuse(400, 'Name is required');
  const categoryIds = readCategoryIds(body.category_ids, []) ?? [];
  const textOrNull = (field: string) => (body[field] === '' ? null : storable(body, field));
  const columns = {
    printer_id: readPrinterId(body.printer_id),
    name: storable(body, 'name'),
    description: textOrNull('description'),
    category_ids: categoryIds.length > 0 ? JSON.stringify(categoryIds) : null,
    printer_ip: textOrNull('printer_ip'),
    printer_port: storable(body, 'printer_port') || DEFAULT_PRINTER_PORT,
    printer_name: textOrNull('printer_name'),
    sort_order: storable(body, 'sort_order') || 0,
  };
  return { columns, categoryIds };
}

export function readStationChanges(
  body: Fields,
  station: KitchenStationRow,
): { columns: StationColumns; categoryIds?: string[] } {
  const categoryIds = readCategoryIds(body.category_ids, parseStoredCategoryIds(station.category_ids));
  const columns = {
    printer_id: readPrinterId(body.printer_id),
    name: storable(body, 'name'),
    description: storable(body, 'description'),
    category_ids: categoryIds && JSON.stringify(categoryIds),
    printer_ip: storable(body, 'printer_ip'),
    printer_port: body.printer_port === undefined ? undefined : storable(body, 'printer_port') || DEFAULT_PRINTER_PORT,
    printer_name: storable(body, 'printer_name'),
    sort_order: storable(body, 'sort_order'),
    is_active: storable(body, 'is_active'),
  };
  return { columns, categoryIds };
}

export function readUserIds({ user_ids }: Fields): string[] {
  if (!isList(user_ids)) refuse(400, 'user_ids must be an array');
  const isUserId = (id: unknown): id is string =>
    typeof id === 'string' && id !== '' && id.length <= MAX_USER_ID_LENGTH;
  if (user_ids.length <= MAX_STATION_USERS && user_ids.every(isUserId)) return user_ids;
  return refuse(400, `user_ids must contain at most ${MAX_STATION_USERS} valid user IDs`);
}

/** A category that the station already holds may stay although it has since left the menu. */
function readCategoryIds(value: unknown, held: readonly string[]): string[] | undefined {
  if (value === undefined) return undefined;
  const ids = normalizeCategoryIds(value) ?? refuse(400, 'category_ids must be an array of valid category IDs');
  if (categoryIdsExist(ids.filter((id) => !held.includes(id)))) return ids;
  return refuse(400, 'One or more category_ids do not match an existing category');
}

function normalizeCategoryIds(value: unknown): string[] | null {
  const ids = isList(value) ? value.map(trimmedText) : null;
  return ids?.every(Boolean) ? [...new Set(ids)] : null;
}

function parseStoredCategoryIds(stored: string | null): string[] {
  return normalizeCategoryIds(parseJson(stored)) ?? [];
}

function categoryIdsExist(ids: readonly string[]): boolean {
  const found = sqlValue<number>(
    `SELECT COUNT(*) FROM categories WHERE id IN ${JSON_LIST} AND is_active = 1 AND deleted_at IS NULL`,
  ).get(JSON.stringify(ids));
  return found === ids.length;
}

function readPrinterId(id: unknown): string | null | undefined {
  if (id === undefined || id === null) return id;
  if (typeof id !== 'string' || !id.trim()) refuse(400, 'printer_id must be a valid printer ID or null');
  if (sqlValue<1>('SELECT 1 FROM printers WHERE id = ?').get(id)) return id;
  return refuse(400, 'printer_id does not match an existing printer');
}

/** Whole numbers are bound as integers, or a station named 2 would be stored as "2.0". */
function storable(body: Fields, field: string): SqlValue | undefined {
  const value = body[field];
  if (typeof value === 'boolean' || isSafeInteger(value)) return BigInt(value);
  if (typeof value === 'string' || typeof value === 'number' || value === null || value === undefined) return value;
  return refuse(400, `${field} must be text or a number`);
}
