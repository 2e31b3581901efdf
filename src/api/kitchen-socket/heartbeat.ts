/** One timer for both listeners. It ends expired sessions, refreshes stale boards and drops dead sockets. */
import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import { clients, closeKdsClient, forgetClient, isOpen, type KdsClient, REASONS, reauthorize } from './clients.ts';
import { SnapshotRound } from './snapshots.ts';

const HEARTBEAT_MS = 30_000;

let holders = 0;
let timer: NodeJS.Timeout | undefined;

/** Keeps the heartbeat going until the function that it gives is called. */
export function holdHeartbeat(): () => void {
  holders += 1;
  timer ??= setInterval(tick, HEARTBEAT_MS).unref();
  return () => {
    holders -= 1;
    if (holders > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

function tick(): void {
  const round = new SnapshotRound();
  for (const client of clients) {
    try {
      if (isDatabaseMaintenanceActive()) closeKdsClient(client, REASONS.maintenance);
      else if (!isKdsEnabled()) closeKdsClient(client, REASONS.switchedOff);
      else if (client.token !== null) refresh(client, round);
      if (isOpen(client)) ping(client);
    } catch (error) {
      log.error('[KDS] Heartbeat error:', error);
    }
  }
}

function refresh(client: KdsClient, round: SnapshotRound): void {
  const viewer = reauthorize(client);
  try {
    if (viewer && isOpen(client) && round.isDue(client, viewer)) round.sendActiveOrders(client, viewer);
  } catch (error) {
    log.error('[KDS] Category refresh error:', error);
    closeKdsClient(client, 'Could not refresh KDS permissions');
  }
}

function ping(client: KdsClient): void {
  if (client.isAlive) {
    client.isAlive = false;
    client.socket.ping();
  } else {
    client.socket.terminate();
    forgetClient(client);
  }
}
