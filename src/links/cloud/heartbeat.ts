import { hostname } from 'node:os';
import { JSON_LIST, sqlValue } from '../../db/sql.ts';
import { host } from '../../platform/host.ts';
import { seam } from '../../platform/seam.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { OPEN_ORDER_STATUSES } from '../../rules/orders/item-statuses.ts';
import { admittedUnlessHalted } from './background.ts';
import { billTotals } from './commands/figures.ts';
import { assertAccepted, readAnswer } from './network.ts';
import { isDisabledByUser, markError, markHeartbeat, noteSettings, syncingConfig } from './settings.ts';
import { signedPost } from './signed-request.ts';
import { type CloudConfig, isHalted, link } from './state.ts';

export const HEARTBEAT_INTERVAL_MS = 5 * MINUTE_MS;

/** The flags that the service may set. Command polling is not among them. */
const FEATURES = ['sync_enabled', 'orders_enabled', 'reports_enabled'] as const;

/** Restarts the link with new flags. It is a seam because the module that does so imports this one. */
export const linkRestart = seam<() => void>('the restart of the cloud link');

/** The heartbeat message, with the figures of the current UTC day. */
export function buildHeartbeatPayload({ pos_hash, pos_id }: CloudConfig) {
  const sent_at = new Date().toISOString();
  const today = billTotals({ from: sent_at, to: sent_at });
  const activeOrders = sqlValue<number>(
    `SELECT COUNT(*) FROM orders WHERE status IN ${JSON_LIST} AND +release_status = 'released'`,
  );
  return {
    pos_hash,
    pos_id: pos_id || null,
    app_version: host().version,
    device_name: hostname(),
    active_orders: activeOrders.get(JSON.stringify(OPEN_ORDER_STATUSES)),
    today_sales: today.paid_amount,
    today_bills: today.bill_count,
    sent_at,
  };
}

/** The heartbeat over HTTP, for as long as the relay is down. */
export function sendHeartbeat(): Promise<void> {
  return admittedUnlessHalted(async () => {
    const config = syncingConfig();
    if (!config) return;
    try {
      const response = await signedPost('/api/pos/heartbeat', buildHeartbeatPayload(config));
      const { features } = await readAnswer(response);
      // The owner may have left the cloud meanwhile, and a late answer must not switch it on again.
      if (isHalted() || isDisabledByUser()) return;
      assertAccepted(response, 'heartbeat failed');
      markHeartbeat();
      applyFeatures(features);
    } catch (error) {
      markError(error);
    }
  });
}

/** Every acknowledgement repeats the flags, so only a real change may restart the link. */
export function applyFeatures(features: unknown): void {
  const changes = FEATURES.flatMap((name) => {
    const wanted = fieldsOf(features)[`cloud_${name}`];
    return typeof wanted === 'boolean' && wanted !== link.settings?.[name]
      ? [[`cloud_${name}`, wanted ? '1' : '0']]
      : [];
  });
  if (changes.length === 0) return;
  noteSettings(Object.fromEntries(changes));
  linkRestart.get()();
}
