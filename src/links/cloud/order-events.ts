import { randomUUID } from 'node:crypto';
import { OutboxTable } from '../../db/outbox-table.ts';
import type { CloudSyncOutboxRow } from '../../db/rows/outboxes.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { sanitizeOrderSnapshot } from '../../rules/cloud/order-privacy.ts';
import { errorMessage } from '../../rules/errors.ts';
import { parseJson } from '../../rules/fields.ts';
import { admittedUnlessHalted, runBackground } from './background.ts';
import { assertAccepted } from './network.ts';
import { buildOrderSnapshot } from './order-snapshots.ts';
import { Outbox } from './outbox.ts';
import { isFlagOn, loadSettings, markConnected, markError } from './settings.ts';
import { signedPost } from './signed-request.ts';
import { type CloudConfig, isHalted } from './state.ts';

const eventRows = new OutboxTable<CloudSyncOutboxRow>('cloud_sync_outbox', 'id');

export const eventOutbox = new Outbox({ table: eventRows, batchSize: 50, push: pushEvents });

/** Runs after every order write, so the flags are tested before any slower work. Never throws. */
export function recordOrderChanged(orderId: number, eventType = 'order.updated'): void {
  try {
    if (!isFlagOn('cloud_orders_enabled') || !isFlagOn('cloud_sync_enabled')) return;
    const snapshot = buildOrderSnapshot(orderId);
    if (snapshot) enqueueEvent(eventType, 'order', String(orderId), snapshot);
  } catch (error) {
    log.warn('[CloudSync] order snapshot failed', errorMessage(error));
  }
}

/**
 * Queues the status of an online order for the online-ordering service.
 * Exported for tests; the register does not call it.
 */
export function sendOrderStatus(quellanOrderId: string, status: string, note?: string): void {
  enqueueEvent('order.status', 'order', quellanOrderId, { quellan_order_id: quellanOrderId, status, note });
}

/** An event needs no API key to be queued: it waits for the registration. */
function enqueueEvent(eventType: string, entityType: string, entityId: string, payload: unknown): void {
  if (isHalted()) return;
  const queued = admittedUnlessHalted(() => {
    if (!loadSettings()?.sync_enabled) return;
    insertRow<CloudSyncOutboxRow>('cloud_sync_outbox', {
      id: randomUUID(),
      event_type: eventType,
      entity_type: entityType,
      entity_id: entityId || null,
      payload: JSON.stringify(payload),
      status: 'pending',
      attempt_count: 0,
      created_at: now(),
      updated_at: now(),
    });
    runBackground(eventOutbox.flush(), 'outbox flush');
  });
  runBackground(queued, 'event enqueue', markError);
}

async function pushEvents(rows: CloudSyncOutboxRow[], { pos_hash }: CloudConfig): Promise<void> {
  const ids = rows.map(({ id }) => id);
  const batch = { pos_hash, events: rows.map(eventOf), sent_at: new Date().toISOString() };
  eventRows.markSending(ids);
  const response = await signedPost('/api/pos/events', batch);
  if (isHalted()) return;
  assertAccepted(response, 'event push failed');
  eventRows.markDelivered(ids);
  markConnected({ cloud_last_sync: new Date().toISOString() });
}

/** An order is stripped again on its way out, because an older version may have queued it whole. */
function eventOf({ id, event_type, entity_type, entity_id, payload: stored }: CloudSyncOutboxRow) {
  const parsed = parseJson(stored);
  const payload = parsed === undefined ? stored || null : parsed;
  return {
    id,
    type: event_type,
    entity_type,
    entity_id,
    payload: entity_type === 'order' ? sanitizeOrderSnapshot(payload) : payload,
  };
}
