/*
 * Defines the API of the kitchen's own listener: health, screen information, sign-in and sign-out,
 * the board, categories and status changes of order items. Requests behind requireAuth carry a
 * bearer token that is resolved to a kitchen user, and the handlers then derive from that user the
 * scope they may see. Board, categories and status changes also need the kitchen display to be
 * enabled.
 */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { bearerToken } from '../../shop/identity/session-tokens.ts';
import { endSession } from '../../shop/identity/sessions.ts';
import { LiveBoard } from '../../shop/kitchen/boards.ts';
import { changeLineStatus, type KitchenEndpoint, readStatusChange } from '../../shop/kitchen/line-status.ts';
import { requireKitchenScope, requireKitchenViewer, scopeOrNoStation } from '../../shop/kitchen/scope.ts';
import { describeKitchenUser, requireKitchenUser, signInToKitchen } from '../../shop/kitchen/sessions.ts';
import { listKitchenCategories } from '../../shop/kitchen/station-views.ts';
import { clientAddress } from '../http/client-address.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { lockoutMessageOnly, loginAuthRateLimit } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { demanding, failing, router } from '../http/router.ts';
import { requireKdsEnabled, requireKdsEnabledOr404 } from '../http/switch-guards.ts';
import { deviceHealthRoute } from './device-health.ts';

/**
 * Goes to changeLineStatus with each status change and supplies this listener's wording for two
 * kinds of refusal.
 */
const ENDPOINT: KitchenEndpoint = {
  tests: ['order', 'lock', 'station', 'category'],
  messages: {
    station_scope_denied: 'Not authorized to update this station',
    status_conflict: 'The order item changed before it could be updated',
  },
};

const STATUS_FAILURES: FailurePolicy = { logAs: '[KDS Server] PATCH item status error:' };

/**
 * Sets req.user before next(), because the handlers behind it take the user id from the request.
 * An error thrown for the token keeps them from running.
 */
const requireAuth = demanding(['kitchen.use'], (req, _res, next) => {
  req.user = requireKitchenUser(bearerToken(req.headers.authorization));
  next();
});

/** All that the kitchen's own listener answers, besides its pages and the socket. */
export const kdsServerRoutes = router([
  deviceHealthRoute('Mirel KDS Server'),
  ['GET', '/api/kds/info', requestLimit({ limit: 100 }), requireKdsEnabledOr404, getInfo],
  ['POST', '/api/auth/login', loginAuthRateLimit(), failing({ translate: lockoutMessageOnly }, postLogin)],
  ['POST', '/api/auth/logout', postLogout],
  ['GET', '/api/auth/me', requireAuth, (req) => ({ user: describeKitchenUser(userIdOf(req)) })],
  ['GET', '/api/kds/orders', requireAuth, requireKdsEnabled, getBoard],
  ['PATCH', '/api/kds/items/:id/status', requireAuth, requireKdsEnabled, failing(STATUS_FAILURES, patchStatus)],
  ['GET', '/api/categories', requireAuth, requireKdsEnabled, getCategories],
]);

/** What a screen needs before anyone has signed in. */
function getInfo() {
  // An unset or empty language or country is answered as null. A stored view other than kanban, or
  // none, becomes tabs.
  return {
    language: getSettingValue('language') || null,
    country: getSettingValue('country') || null,
    kds_default_view: getSettingValue('kds_default_view') === 'kanban' ? 'kanban' : 'tabs',
  };
}

function postLogin(req: ApiRequest) {
  return signInToKitchen(bodyOf(req), clientAddress(req));
}

function postLogout(req: ApiRequest) {
  // The logout route has no requireAuth, so a token that no longer resolves to a user is not
  // turned away before this call.
  endSession(bearerToken(req.headers.authorization));
  return { message: 'Logged out successfully' };
}

function getBoard(req: ApiRequest) {
  // The scope is settled before the board is built, so a user without one gets no orders.
  const scope = requireKitchenScope(userIdOf(req));
  return new LiveBoard('kitchenListener').seenBy(scope);
}

function patchStatus(req: ApiRequest) {
  const change = readStatusChange(bodyOf(req), 'Valid status required');
  const viewer = requireKitchenViewer(userIdOf(req));
  // kitchen.use is enough to see the board, but changing an item takes this second permission. The
  // body, the viewer and the permission are all checked before changeLineStatus, so a refusal at
  // those steps leaves the item as it was.
  if (!hasPermission(viewer.userId, 'kitchen.status.update')) refuse(403, 'Not authorized to update KDS items');
  changeLineStatus(idOf(req), change, scopeOrNoStation(viewer), ENDPOINT);
  return { success: true };
}

function getCategories(req: ApiRequest) {
  return { categories: listKitchenCategories(requireKitchenScope(userIdOf(req))) };
}
