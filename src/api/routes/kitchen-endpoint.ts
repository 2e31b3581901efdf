/** What the main listener's two routes for a line's kitchen status have in common. */
import { refuse } from '../../rules/refusal.ts';
import type { KitchenEndpoint } from '../../shop/kitchen/line-status.ts';
import { type KitchenScope, requireKitchenScope } from '../../shop/kitchen/scope.ts';
import { type ApiRequest, userIdOf } from '../http/request.ts';
import { findRequestSession } from '../http/require-auth.ts';

export const MAIN_API_ENDPOINT: KitchenEndpoint = { tests: ['lock', 'category', 'order', 'station'] };

/** The sender's scope. The session is read again, because `requireAuth` may have used its cache. */
export function requireActingScope(req: ApiRequest): KitchenScope {
  const scope = requireKitchenScope(userIdOf(req));
  if (findRequestSession(req)) return scope;
  return refuse(403, 'Could not load current station permissions', {}, { displayCode: 'action_permission_denied' });
}
