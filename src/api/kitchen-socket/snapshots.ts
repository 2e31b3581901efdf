import { log } from '../../platform/log.ts';
import { LiveBoard } from '../../shop/kitchen/boards.ts';
import { hasOrderLeft } from '../../shop/kitchen/live-orders.ts';
import { findScope, type KitchenScope, type KitchenViewer, STATIONS_UNREADABLE } from '../../shop/kitchen/scope.ts';
import { getExpiredVoidMarker } from '../../shop/kitchen/voided-lines.ts';
import { type KdsClient, TRY_AGAIN_LATER } from './clients.ts';

const MAX_QUEUED_BYTES = 1_000_000;

/**
 * The snapshots of one turn of the event loop. However many screens there are, the kitchen is read at most once, and
 * each distinct scope is serialised at most once. Nothing is read until a screen needs it.
 */
export class SnapshotRound {
  private board: LiveBoard | undefined;
  private marker: string | null | undefined;
  private readonly frames = new Map<string, Buffer>();

  /** Whether the screen's scope has changed, or an order or a voided line has expired, since its last snapshot. */
  isDue(client: KdsClient, viewer: KitchenViewer): boolean {
    const scope = findScope(viewer);
    if (!scope || scopeKey(scope) !== client.lastScopeKey || hasOrderLeft(client)) return true;
    const marker = this.voidMarker();
    return marker !== null && marker !== client.lastExpiredVoidMarker;
  }

  /** Throws when the snapshot cannot be built. */
  sendActiveOrders(client: KdsClient, viewer: KitchenViewer): void {
    const scope = findScope(viewer);
    if (!scope) throw new Error(STATIONS_UNREADABLE);
    // Read first: a line that expires while the board is read must still count as a change at the next heartbeat.
    const marker = this.voidMarker();
    sendSerializedSnapshot(client, this.frameFor(scope));
    client.firstDayFrom = this.board?.firstDayFrom ?? null;
    client.lastScopeKey = scopeKey(scope);
    client.lastExpiredVoidMarker = marker;
  }

  private frameFor(scope: KitchenScope): Buffer {
    const signature = kdsFilterSignature(scope);
    const frame = this.frames.get(signature) ?? this.buildActiveOrdersSnapshot(scope);
    this.frames.set(signature, frame);
    return frame;
  }

  private buildActiveOrdersSnapshot(scope: KitchenScope): Buffer {
    this.board ??= new LiveBoard('socket');
    return Buffer.from(JSON.stringify({ type: 'initial_data', ...this.board.seenBy(scope) }));
  }

  private voidMarker(): string | null {
    if (this.marker === undefined) this.marker = getExpiredVoidMarker();
    return this.marker;
  }
}

/** Equal for viewers who see the same board at the same moment. */
function kdsFilterSignature({ categoryIds, stationIds, restricted }: KitchenViewer): string {
  return JSON.stringify([[...categoryIds].sort(), [...stationIds].sort(), restricted]);
}

/** Changes with anything that decides what one viewer sees, the categories of their stations included. */
function scopeKey({ role, categoryIds, routing }: KitchenScope): string {
  return JSON.stringify([role, categoryIds, [...routing.categoryIdsByStation]]);
}

/** A screen that has stalled must not pile snapshots up in memory. */
function sendSerializedSnapshot({ socket }: KdsClient, frame: Buffer): void {
  if (socket.bufferedAmount > MAX_QUEUED_BYTES) socket.close(TRY_AGAIN_LATER, 'KDS client is too slow');
  else socket.send(frame, { binary: false }, (error) => error && log.error('[KDS] Broadcast error for client:', error));
}
