/** Sends an order to the kitchen, a ticket for each station. Nothing records what was printed: asking again prints again. */
import type { KitchenStationRow } from '../../db/rows/configuration.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { getSettingValue, isSettingTrue } from '../../db/settings/settings-store.ts';
import { isKotPrintingEnabled } from '../../db/settings/switches.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { isKotItemPending } from '../../print/documents/kitchen-ticket.ts';
import { recordsOf } from '../../print/layouts/order-records.ts';
import { type Fields, isList, parseJson, toText } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { refuse } from '../../rules/refusal.ts';
import { findTable } from '../../shop/floor/occupancy.ts';
import { findOrder, findOrderCustomer, getEffectiveOrderItems } from '../../shop/orders/records.ts';
import { type DetailedPrintResult, printKOTDetailed } from '../jobs/detailed.ts';
import { resolveTenantKotLanguage } from '../languages.ts';
import { readTextOptions, type TextOptions } from '../paper.ts';
import { findPrinter, getPrinterConfig, type PrintTarget, refuseWithoutPrinter } from '../targets.ts';
import { refuseFailedPrint } from './failed-print.ts';
import { findRequestedOrder, refuseUnknownOrder } from './order-facts.ts';

interface StationGroup {
  stationName: string;
  /** The default print target when absent. */
  printer?: PrintTarget;
  items: readonly Fields[];
}

/** If the request has `items` (the new lines), they are printed instead of the stored lines. */
export async function printKitchenTickets(body: Fields, signal?: AbortSignal) {
  if (!isKotPrintingEnabled()) refuse(403, 'KOT printing is disabled for this business');
  if (!body.orderId) refuse(400, 'orderId is required');
  const order = findRequestedOrder(body.orderId);
  if (order && isUnreleasedOrderRow(order)) {
    refuse(409, 'Cannot print KOT for a scheduled order before it is released to the kitchen');
  }
  if (!getPrinterConfig()) refuseWithoutPrinter();
  if (!order) refuseUnknownOrder();

  const items = pendingAmong(isList(body.items) ? body.items : getEffectiveOrderItems(order.id));
  const groups = body.stationName ? [{ stationName: toText(body.stationName), items }] : routeItemsToStations(items);
  const results = await printGroups(order, groups, readTextOptions(body), signal);
  const failed = results.find(({ ok }) => !ok);
  if (failed) refuseFailedPrint(failed, 'KOT print failed. Check printer connection.');
  return { warnings: results.flatMap(({ warnings = [] }) => warnings) };
}

/** Tells whether every ticket printed. Never rejects: the order stays released even if printing fails. */
export async function autoPrintReleasedOrderKot(orderId: number, signal: AbortSignal): Promise<boolean> {
  try {
    if (!isKotPrintingEnabled() || !isSettingTrue('auto_print_kot') || !getPrinterConfig()) return false;
    const order = findOrder(orderId);
    if (order?.release_status !== 'released') return false;
    const shaping = getSettingValue('printer_arabic_shaping');
    const text = {
      useUnicode: isSettingTrue('printer_use_unicode'),
      arabicShaping: shaping === null ? undefined : shaping === 'true',
    };
    const groups = routeItemsToStations(pendingAmong(getEffectiveOrderItems(orderId)));
    const results = await printGroups(order, groups, text, signal);
    return results.length > 0 && results.every(({ ok }) => ok);
  } catch (error) {
    log.error('[Scheduled Release KOT] Automatic KOT print failed:', error);
    return false;
  }
}

function pendingAmong(lines: readonly unknown[]): Fields[] {
  return recordsOf(lines).filter(({ status }) => isKotItemPending(status));
}

/** Each line goes on one ticket: that of the oldest station with its category, or else a final "Kitchen" ticket. */
function routeItemsToStations(items: readonly Fields[]): StationGroup[] {
  const stations = printingStations();
  const byStation = groupBy(items, (item) => {
    const categoryId = categoryOf(item);
    return categoryId ? stations.find(({ categoryIds }) => categoryIds.includes(categoryId)) : undefined;
  });
  const unrouted = byStation.get(undefined);
  return [
    ...[...byStation].flatMap(([station, lines]) =>
      station ? [{ stationName: station.name, printer: station.printer, items: lines }] : [],
    ),
    ...(unrouted ? [{ stationName: 'Kitchen', items: unrouted }] : []),
  ];
}

function printingStations() {
  const rows = sql<KitchenStationRow>('SELECT * FROM kitchen_stations WHERE is_active = 1 ORDER BY rowid').all();
  return rows.flatMap(({ name, printer_id, category_ids }) => {
    const printer = findPrinter(printer_id);
    const categoryIds = parseJson(category_ids);
    return printer && printer.connection_type !== 'webusb' && isList(categoryIds)
      ? [{ name, printer, categoryIds }]
      : [];
  });
}

function categoryOf({ product_id }: Fields): string | null | undefined {
  if (!product_id) return undefined;
  return sqlValue<string | null>('SELECT category_id FROM products WHERE id = ?').get(toText(product_id));
}

/**
 * Lays out every ticket before the first one is sent, so that nothing is read from the database once a printer keeps the
 * request waiting. A printer gets its tickets one after another. One that fails, or is off, does not hold up the others.
 */
async function printGroups(
  row: OrderRow,
  groups: readonly StationGroup[],
  text: TextOptions,
  signal?: AbortSignal,
): Promise<DetailedPrintResult[]> {
  const table = row.table_id ? findTable(row.table_id) : undefined;
  const order = { ...row, table: { name: table?.number }, customer: { name: findOrderCustomer(row)?.name } };
  const language = resolveTenantKotLanguage();
  const latest = new Map<PrintTarget['id'] | undefined, Promise<unknown>>();
  const tickets = groups.filter((group) => group.items.length > 0);
  const printing = tickets.map(({ stationName, items, printer: targetPrinter = getPrinterConfig() }) => {
    const ticket = { order, items, stationName, language, ...text };
    const after = latest.get(targetPrinter?.id);
    const result = printKOTDetailed(ticket, { targetPrinter, signal, after });
    latest.set(targetPrinter?.id, result);
    return result;
  });
  const results = await Promise.all(printing);
  const failed = results.find(({ ok }) => !ok);
  if (failed) log.error(`[Print KOT] A ticket of order ${row.order_number} was not printed: ${failed.detail}`);
  return results;
}
