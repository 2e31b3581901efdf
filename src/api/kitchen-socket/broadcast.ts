import { withTxn } from '../../db/connection.ts';
import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import { clients, closeAllClients, forgetClient, isOpen, type KdsClient, REASONS, reauthorize } from './clients.ts';
import { SnapshotRound } from './snapshots.ts';

let isQueued = false;

/** Changes that are reported in one run of synchronous code cause a single broadcast after it. */
export function notifyKdsUpdate(): void {
  if (isQueued) return;
  isQueued = true;
  queueMicrotask(() => {
    if (isQueued) broadcastOrderUpdate();
  });
}

/** Sends every signed-in screen its board at once, in place of a queued broadcast. Never throws. */
export function broadcastOrderUpdate(): void {
  isQueued = false;
  if (clients.size === 0 || isDatabaseMaintenanceActive()) return;
  try {
    // Every screen's session is read again. Outside a transaction, each read would take the file's lock separately.
    if (isKdsEnabled()) withTxn(sendBoards);
    else closeAllClients(REASONS.switchedOff);
  } catch (error) {
    log.error('[KDS] Broadcast error:', error);
  }
}

function sendBoards(): void {
  const round = new SnapshotRound();
  for (const client of clients) {
    if (!isOpen(client)) forgetClient(client);
    else if (client.token !== null) sendBoard(client, round);
  }
}

/** A screen whose board cannot be built stays connected; the next broadcast tries again. */
function sendBoard(client: KdsClient, round: SnapshotRound): void {
  try {
    const viewer = reauthorize(client);
    if (viewer) round.sendActiveOrders(client, viewer);
  } catch (error) {
    log.error('[KDS] Broadcast error for client group:', error);
  }
}
