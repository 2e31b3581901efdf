import { isKdsEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { changeLineStatus, type KitchenEndpoint, readStatusChange } from '../../shop/kitchen/line-status.ts';
import { type KitchenViewer, scopeOrNoStation } from '../../shop/kitchen/scope.ts';
import { broadcastOrderUpdate } from './broadcast.ts';
import { closeKdsClient, type KdsClient, REASONS, reauthorize, send } from './clients.ts';

const ITEM_NOT_FOUND = 'Item not found';

const ENDPOINT: KitchenEndpoint = {
  tests: ['product', 'lock', 'order', 'station', 'category'],
  messages: { item_unavailable: ITEM_NOT_FOUND, station_scope_denied: 'Not authorized to update this station' },
};

/** The screen has its new board before it is told of the success. A refusal leaves the socket open. */
export function handleStatusUpdate(client: KdsClient, message: Fields): void {
  if (!isKdsEnabled()) {
    closeKdsClient(client, REASONS.switchedOff);
    return;
  }
  const viewer = reauthorize(client);
  if (!viewer) return;

  try {
    changeStatus(viewer, message);
    broadcastOrderUpdate();
    send(client, { type: 'status_updated', order_item_id: message.order_item_id, status: message.status });
  } catch (error) {
    if (!(error instanceof Refusal)) log.error('[KDS] Status update error:', error);
    send(client, { type: 'error', message: error instanceof Refusal ? error.message : 'Could not update item status' });
  }
}

function changeStatus(viewer: KitchenViewer, message: Fields): void {
  if (!hasPermission(viewer.userId, 'kitchen.status.update')) refuse(403, 'Insufficient permissions');
  const itemId = message.order_item_id;
  if (!itemId || !message.status) refuse(400, 'order_item_id and status required');
  const change = readStatusChange(message, 'Invalid status. Use');
  if (typeof itemId !== 'number' && typeof itemId !== 'string') refuse(404, ITEM_NOT_FOUND);
  changeLineStatus(itemId, change, scopeOrNoStation(viewer), ENDPOINT);
}
