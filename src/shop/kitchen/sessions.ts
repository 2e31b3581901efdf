/** Signing in on the kitchen's own listener. The token is an ordinary one, valid on every listener and the socket. */
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findAccount, userRecord } from '../identity/accounts.ts';
import { hasPermission, publishedPermissions } from '../identity/authorization.ts';
import { findLiveSession } from '../identity/live-session.ts';
import type { RequestUser } from '../identity/request-user.ts';
import { grantSession, invalidToken } from '../identity/sessions.ts';
import { authenticateByPassword } from '../identity/sign-in.ts';
import { type KitchenViewer, NO_ACTIVE_STATION, resolveKitchenViewer, STATIONS_UNREADABLE } from './scope.ts';

export async function signInToKitchen(body: Fields, address: string) {
  const admit = ({ id }: { id: string }) => admitToKitchen(id) ?? refuse(500, STATIONS_UNREADABLE);
  const account = await authenticateByPassword(body, address, admit);
  const { categoryIds, stationIds } = admit(account);
  return {
    access_token: grantSession(account).access_token,
    user: {
      ...userRecord(account),
      category_ids: categoryIds,
      station_ids: stationIds,
      // Whoever has assignments but no active station has been refused by now.
      station_assignments_configured: stationIds.length > 0,
      ...publishedPermissions(account.id),
    },
  };
}

/** The user behind a token, read for every request. A 401 signs the screen out; after a 403 it keeps its token. */
export function requireKitchenUser(token: string | undefined): RequestUser {
  const user = findLiveSession(token ?? refuse(401, 'No token provided'))?.user;
  if (!user || !admitToKitchen(user.userId)) throw invalidToken();
  return user;
}

export function describeKitchenUser(userId: string) {
  const account = findAccount(userId) ?? refuse(404, 'User not found');
  return { ...userRecord(account), ...publishedPermissions(userId) };
}

/** Null when the user's stations cannot be read. */
function admitToKitchen(userId: string): KitchenViewer | null {
  if (!hasPermission(userId, 'kitchen.use')) {
    throw new Refusal(403, 'Access denied. Only kitchen staff allowed.', { code: 'permission_denied' });
  }
  const viewer = resolveKitchenViewer(userId);
  if (viewer === 'station_unassigned') refuse(403, NO_ACTIVE_STATION);
  return typeof viewer === 'string' ? null : viewer;
}
