/** The kitchen screens that are connected, on either listener. */
import { WebSocket } from 'ws';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { findLiveSession } from '../../shop/identity/live-session.ts';
import { type KitchenViewer, resolveKitchenViewer } from '../../shop/kitchen/scope.ts';

const POLICY_VIOLATION = 1008;
export const TRY_AGAIN_LATER = 1013;

/** The reasons for disconnecting a screen that are used in more than one place. */
export const REASONS = {
  signInFirst: 'Authentication required',
  sessionEnded: 'Session expired or revoked',
  switchedOff: 'KDS is disabled',
  maintenance: 'Database maintenance in progress',
} as const;

export interface KdsClient {
  readonly socket: WebSocket;
  /** Of the other end of the connection. */
  readonly address: string | undefined;
  readonly authTimeout: NodeJS.Timeout;
  /** Null until the screen has signed in. Its user is looked up again at every use. */
  token: string | null;
  /** Whether the last ping was answered. */
  isAlive: boolean;
  /** Only a screen's first unreadable message is logged, so that nobody can flood the log. */
  hasSentGarbage: boolean;
  /** The scope for which the screen's last snapshot was made; see `scopeKey`. */
  lastScopeKey: string | null;
  lastExpiredVoidMarker: string | null;
  /** That of the last board; see `LiveOrders` and `hasOrderLeft`. */
  firstDayFrom: string | null;
}

/** In the order of connection. It is safe to remove a client during iteration. */
export const clients = new Set<KdsClient>();

export function isOpen({ socket }: KdsClient): boolean {
  return socket.readyState === WebSocket.OPEN;
}

export function send(client: KdsClient, message: { type: string } & Record<string, unknown>): void {
  if (isOpen(client)) client.socket.send(JSON.stringify(message));
}

export function forgetClient(client: KdsClient): void {
  clients.delete(client);
  clearTimeout(client.authTimeout);
  client.token = null;
}

export function closeKdsClient(client: KdsClient, message: string): void {
  forgetClient(client);
  send(client, { type: 'auth_error', message });
  if (isOpen(client)) client.socket.close(POLICY_VIOLATION, message);
}

export function closeAllClients(message: string): void {
  for (const client of clients) closeKdsClient(client, message);
}

/** The screen's current user. The screen is closed if that user has lost access or cannot be verified. */
export function reauthorize(client: KdsClient): KitchenViewer | null {
  const viewer = client.token === null ? null : findViewer(client.token);
  if (!viewer) closeKdsClient(client, REASONS.sessionEnded);
  return viewer;
}

function findViewer(token: string): KitchenViewer | null {
  try {
    const userId = isKdsEnabled() && findLiveSession(token)?.user.userId;
    const viewer = userId && hasPermission(userId, 'kitchen.use') && resolveKitchenViewer(userId);
    return typeof viewer === 'object' ? viewer : null;
  } catch {
    return null;
  }
}
