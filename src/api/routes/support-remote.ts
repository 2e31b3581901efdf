import {
  endAllSupportSessions,
  pairWithCode,
  supportRemoteStatus,
  switchRemoteAccess,
} from '../../links/support/remote/control.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, userOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const ownerOnly = requirePermission('authorization.manage');

const FAILURES = {
  status: { logAs: '[SupportRemote] Status failed:' },
  end: { logAs: '[SupportRemote] Ending sessions failed:' },
  switch: { logAs: '[SupportRemote] Switch failed:' },
  pair: { logAs: '[SupportRemote] Pairing failed:' },
};

/** Any signed-in user may see that remote support is connected, and end its session. */
export const supportRemoteRoutes = router([
  ['GET', '/status', failing(FAILURES.status, getStatus)],
  ['POST', '/end', failing(FAILURES.end, () => ({ ended: endAllSupportSessions() }))],
  ['PUT', '/enabled', ownerOnly, failing(FAILURES.switch, (req) => switchRemoteAccess(bodyOf(req).enabled))],
  ['POST', '/pair', ownerOnly, failing(FAILURES.pair, leavingAtFirstWait(postPair))],
]);

function getStatus(req: ApiRequest) {
  return { ...supportRemoteStatus(), viewer_is_support: Boolean(userOf(req).support) };
}

function postPair(req: ApiRequest) {
  return pairWithCode(bodyOf(req).code);
}
