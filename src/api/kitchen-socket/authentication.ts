import { isKdsEnabled } from '../../db/settings/switches.ts';
import { errorMessage } from '../../rules/errors.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { checkSession, type SessionFault } from '../../shop/identity/live-session.ts';
import {
  type KitchenViewer,
  NO_ACTIVE_STATION,
  resolveKitchenViewer,
  STATIONS_UNREADABLE,
  type ViewerFault,
} from '../../shop/kitchen/scope.ts';
import { closeKdsClient, type KdsClient, REASONS, send } from './clients.ts';
import { SnapshotRound } from './snapshots.ts';

const INVALID_TOKEN = 'Invalid token';
const ENDED_TOKEN = 'Invalid or revoked token';
const NO_USER = 'User not found';

const SESSION_FAULTS: Record<SessionFault, string> = {
  invalid: INVALID_TOKEN,
  ended: ENDED_TOKEN,
  unknown_user: NO_USER,
  inactive_user: NO_USER,
};

const VIEWER_FAULTS: Record<ViewerFault, string> = {
  user_inactive: NO_USER,
  stations_unreadable: STATIONS_UNREADABLE,
  station_unassigned: NO_ACTIVE_STATION,
};

/** Signs a screen in, or switches it to another user, and sends its first board. */
export function handleAuth(client: KdsClient, token: unknown): void {
  try {
    const viewer = identify(token);
    if (typeof viewer === 'string') closeKdsClient(client, viewer);
    else welcome(client, String(token), viewer);
  } catch (error) {
    closeKdsClient(client, errorMessage(error) === STATIONS_UNREADABLE ? STATIONS_UNREADABLE : INVALID_TOKEN);
  }
}

/** The viewer, or the reason why the token gives none. */
function identify(token: unknown): KitchenViewer | string {
  if (!isKdsEnabled()) return REASONS.switchedOff;
  if (typeof token !== 'string') return token ? INVALID_TOKEN : ENDED_TOKEN;
  const session = checkSession(token);
  if (typeof session === 'string') return SESSION_FAULTS[session];

  const { userId } = session.user;
  if (!hasPermission(userId, 'kitchen.use')) return 'Only kitchen staff can access KDS';
  const viewer = resolveKitchenViewer(userId);
  return typeof viewer === 'string' ? VIEWER_FAULTS[viewer] : viewer;
}

function welcome(client: KdsClient, token: string, viewer: KitchenViewer): void {
  client.token = token;
  clearTimeout(client.authTimeout);
  const { userId: id, name, role, categoryIds, stationIds } = viewer;
  send(client, { type: 'auth_success', user: { id, name, role, categoryIds, stationIds } });
  new SnapshotRound().sendActiveOrders(client, viewer);
}
