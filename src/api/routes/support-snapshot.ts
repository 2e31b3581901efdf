import { setSupportConsent, supportSnapshotStatus } from '../../links/support/snapshot/consent.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, userIdOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

const ownerOnly = requirePermission('authorization.manage');

export const supportSnapshotRoutes = router([
  ['GET', '/', ownerOnly, failing({ logAs: '[SupportSnapshot] Status failed:' }, supportSnapshotStatus)],
  ['PUT', '/consent', ownerOnly, failing({ logAs: '[SupportSnapshot] Consent change failed:' }, putConsent)],
]);

function putConsent(req: ApiRequest) {
  return setSupportConsent(bodyOf(req).granted, userIdOf(req));
}
