/** What a viewer may see of single stations: which they may open, and the work that waits at one. */
import type { CategoryRow } from '../../db/rows/catalog.ts';
import type { KitchenStationRow } from '../../db/rows/configuration.ts';
import type { OrderItemRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { groupBy } from '../../rules/lists.ts';
import { refuse } from '../../rules/refusal.ts';
import { parseCategoryIds } from '../identity/accounts.ts';
import { attachEffectiveAddons } from '../orders/records.ts';
import { namedTable } from './boards.ts';
import { findLiveOrders } from './live-orders.ts';
import { projectKdsItem, projectKdsStation } from './projections.ts';
import {
  getKdsStationRoutingCategoryIds,
  isLineInScope,
  type KitchenScope,
  type KitchenViewer,
  requireKitchenScope,
  requireKitchenViewer,
  STATIONS_UNREADABLE,
  scopeAtStation,
} from './scope.ts';
import { listActiveStations, requireActiveStation } from './stations.ts';
import { listLingeringVoidedLineIds } from './voided-lines.ts';

interface DisplayLine extends OrderItemRow {
  order_number: string;
  type: string;
  order_status: string;
  table_id: string | null;
  table_name: string | null;
  order_notes: string | null;
  order_time: string;
}

export function listStationChoices(viewer: KitchenViewer) {
  return listActiveStations()
    .filter((station) => mayOpen(viewer, station))
    .map((station) => projectKdsStation(station, viewer));
}

/** The user's scope, narrowed to the station that they ask for, if any. */
export function requireBoardScope(userId: string, stationId: string): KitchenScope {
  if (!stationId) return requireKitchenScope(userId);
  const viewer = requireKitchenViewer(userId);
  const station = requireActiveStation(stationId);
  const routedBy = (stationIds: string[]) => getKdsStationRoutingCategoryIds(stationIds, viewer.categoryIds);
  const routed = (routedBy(viewer.stationIds) && routedBy([stationId])) ?? refuse(403, STATIONS_UNREADABLE);
  assertMayOpen(viewer, station);
  return scopeAtStation(viewer, stationId, routed);
}

/** The lines that still wait at one station, by order. Unlike a board, it drops a line once it is served. */
export function loadStationDisplay(viewer: KitchenViewer, stationId: string) {
  const station = requireActiveStation(stationId || refuse(400, 'station_id is required'));
  assertMayOpen(viewer, station);
  const lines = attachEffectiveAddons(
    readWaitingLines(scopeAtStation(viewer, stationId, parseCategoryIds(station.category_ids))),
  );
  const linesByOrder = groupBy(lines, ({ order_id }) => order_id);
  const firstLines = [...linesByOrder.values()].flatMap((group) => group.slice(0, 1));

  return {
    station: projectKdsStation(station, viewer),
    orders: firstLines.map(({ order_id, order_number, table_id, table_name, ...first }) => ({
      order_id,
      order_number,
      table_id: viewer.restricted ? null : table_id,
      table_name,
      table: namedTable(table_name),
      type: first.type,
      order_status: first.order_status,
      order_notes: first.order_notes,
      order_time: first.order_time,
      items: linesByOrder.get(order_id)?.map((line) => projectKdsItem(line, viewer.restricted)),
    })),
  };
}

/** The active categories whose lines can reach the viewer, for the board's filter. */
export function listKitchenCategories({ stationIds, categoryIds, routing }: KitchenScope): CategoryRow[] {
  const categories = sql<CategoryRow>('SELECT * FROM categories WHERE is_active = 1 ORDER BY sort_order').all();
  const atStations = stationIds.length > 0;
  if (atStations ? routing.hasUnrestrictedStation : categoryIds.length === 0) return categories;
  const shown = atStations ? routing.tablelessCategoryIds : categoryIds;
  return categories.filter(({ id }) => shown.includes(id));
}

function mayOpen({ stationIds, categoryIds }: KitchenViewer, station: KitchenStationRow): boolean {
  if (stationIds.length > 0 && !stationIds.includes(station.id)) return false;
  const routed = parseCategoryIds(station.category_ids);
  return categoryIds.length === 0 || routed.length === 0 || routed.some((id) => categoryIds.includes(id));
}

function assertMayOpen(viewer: KitchenViewer, station: KitchenStationRow): void {
  if (!mayOpen(viewer, station)) refuse(403, 'You are not assigned to this kitchen station');
}

/** Joined in a fixed order from the few lines in question, so that the history is never read. */
function readWaitingLines(scope: KitchenScope): DisplayLine[] {
  return sql<DisplayLine & { category_id: string | null; kitchen_station_id: string | null }>(
    `SELECT line.*, orders.order_number, orders.type, orders.status AS order_status, orders.table_id,
            tables.number AS table_name, orders.special_instructions AS order_notes, orders.created_at AS order_time,
            products.category_id, tables.kitchen_station_id
     FROM (SELECT id FROM order_items WHERE order_id IN ${JSON_LIST} AND status IN ('pending', 'preparing', 'ready')
           UNION ALL SELECT value FROM json_each(?)) AS waiting
     CROSS JOIN order_items AS line ON line.id = waiting.id
     CROSS JOIN orders ON orders.id = line.order_id
     LEFT JOIN tables ON tables.id = orders.table_id
     LEFT JOIN products ON products.id = line.product_id
     WHERE orders.status <> 'cancelled' AND orders.release_status = 'released'
     ORDER BY +line.order_id, line.created_at, line.id`,
  )
    .all(findLiveOrders().ids, JSON.stringify(listLingeringVoidedLineIds()))
    .flatMap(({ category_id, kitchen_station_id, ...line }) =>
      isLineInScope(scope, kitchen_station_id, category_id) ? [line] : [],
    );
}
