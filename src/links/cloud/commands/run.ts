import { hostname } from 'node:os';
import { getCurrentSchemaVersion } from '../../../db/connection.ts';
import type { OrderRow } from '../../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../../db/sql.ts';
import { host } from '../../../platform/host.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { type Fields, fieldsOf, isList, isOneOf, isRecord, ownValue, toText } from '../../../rules/fields.ts';
import { OPEN_ORDER_STATUSES } from '../../../rules/orders/item-statuses.ts';
import { buildOrderSnapshot, decorateOrders } from '../order-snapshots.ts';
import { link } from '../state.ts';
import { dashboardReport, hourlyReport, itemsReport, paymentsReport, salesReport } from './reports.ts';

const MAX_LIVE_ORDERS = 200;

/** All commands of the admin service. Each only reads, synchronously, and so sees a consistent state of the shop. */
const COMMANDS: Readonly<Record<string, (payload: Fields) => unknown>> = {
  'health.get': healthPayload,
  'orders.live': liveOrders,
  'orders.get': getOrder,
  'report.sales': salesReport,
  'report.dashboard': dashboardReport,
  'report.hourly': hourlyReport,
  'report.items': itemsReport,
  'report.payments': paymentsReport,
};

/** Runs a command and gives its result record. A failure is part of the record. */
export function answerCommand({ id, type, payload, correlation_id }: Fields) {
  return {
    version: 1,
    correlation_id: correlation_id || id,
    ...outcomeOf(toText(type), fieldsOf(payload)),
    completed_at: new Date().toISOString(),
  };
}

function outcomeOf(type: string, payload: Fields) {
  try {
    return { ok: true, result: runCommand(type, payload) };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

function runCommand(type: string, payload: Fields): unknown {
  const command = ownValue(COMMANDS, type);
  if (!command) throw new Error(`Unsupported command type: ${type}`);
  return command(payload.version === 1 && isRecord(payload.payload) ? payload.payload : payload);
}

function healthPayload() {
  return {
    pos_hash: link.settings?.pos_hash,
    schema_version: getCurrentSchemaVersion(),
    app_version: host().version,
    device_name: hostname(),
    time: new Date().toISOString(),
  };
}

function liveOrders({ statuses }: Fields) {
  const wanted = isList(statuses)
    ? statuses.map(toText).filter((status) => isOneOf(OPEN_ORDER_STATUSES, status))
    : OPEN_ORDER_STATUSES;
  const orders = sql<OrderRow>(`SELECT * FROM orders WHERE status IN ${JSON_LIST} ORDER BY +created_at, id LIMIT ?`);
  return { orders: decorateOrders(orders.all(JSON.stringify(wanted), MAX_LIVE_ORDERS)) };
}

function getOrder({ order_id }: Fields) {
  if (!order_id) throw new Error('order_id is required');
  const order = buildOrderSnapshot(toText(order_id));
  if (!order) throw new Error('Order not found');
  return { order };
}
