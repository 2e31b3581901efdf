/** What a restricted viewer is sent. The fields are listed to be kept, so that a new column never leaks by default. */
import type { KitchenStationRow } from '../../db/rows/configuration.ts';
import type { DiningTableRow } from '../../db/rows/sales.ts';
import { type Fields, fieldsOf, isList, parseJson, toText } from '../../rules/fields.ts';
import type { KitchenViewer } from './scope.ts';

const ORDER_FIELDS = [
  'id',
  'order_number',
  'type',
  'guest_count',
  'special_instructions',
  'status',
  'created_at',
  'updated_at',
  'table_name',
  'table_number',
  'floor',
  'section',
];

const LINE_FIELDS = [
  'id',
  'order_id',
  'product_id',
  'product_name',
  'product_sku',
  'quantity',
  'status',
  'special_instructions',
  'created_at',
  'updated_at',
  'order_number',
  'type',
  'table_name',
  'order_status',
  'order_notes',
  'order_time',
];

const ADDON_FIELDS = ['id', 'name', 'quantity'];

const STATION_FIELDS = ['id', 'name', 'description', 'category_ids', 'sort_order', 'is_active'];

export function projectKdsOrder(order: object, restricted: boolean): Fields {
  return restricted ? retained(order, ORDER_FIELDS) : fieldsOf(order);
}

export function projectKdsItem(item: object, restricted: boolean): Fields {
  const fields = fieldsOf(item);
  if (!restricted) return fields;
  const addons = isList(fields.addons) && { addons: fields.addons.map((addon) => retained(addon, ADDON_FIELDS)) };
  return { ...retained(item, LINE_FIELDS), ...addons };
}

export function projectKdsTable(table: DiningTableRow | undefined, restricted: boolean): Fields | null {
  return table ? { ...(!restricted && table), name: table.number } : null;
}

export function projectKdsStation(station: KitchenStationRow, { restricted, categoryIds }: KitchenViewer): Fields {
  if (!restricted) return { ...station };
  return retained({ ...station, category_ids: cutCategoryList(station.category_ids, categoryIds) }, STATION_FIELDS);
}

function cutCategoryList(stored: string | null, userCategoryIds: readonly string[]): string | null {
  if (stored === null || userCategoryIds.length === 0) return stored;
  const ids = parseJson(stored);
  if (ids === undefined) return '[]';
  return isList(ids) ? JSON.stringify(ids.filter((id) => userCategoryIds.includes(toText(id)))) : stored;
}

function retained(record: unknown, names: readonly string[]): Fields {
  const fields = fieldsOf(record);
  const kept: Record<string, unknown> = {};
  for (const name of names) {
    if (name in fields) kept[name] = fields[name];
  }
  return kept;
}
