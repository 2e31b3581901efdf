import {
  readStoredCustomerDisplayConfig,
  saveCustomerDisplayConfig,
} from '../../../shop/kitchen/customer-display/config.ts';
import {
  createDisplayToken,
  listDisplayTokens,
  revokeDisplayToken,
} from '../../../shop/kitchen/customer-display/tokens.ts';
import { created } from '../../http/answer.ts';
import { requireAnyPermission, requirePermission } from '../../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../../http/request.ts';
import { router } from '../../http/router.ts';
import { settingsReadRateLimit as readLimit, settingsWriteRateLimit as writeLimit } from './limits.ts';

const view = requireAnyPermission('settings.view', 'orders.read', 'orders.create');
const manage = requirePermission('settings.manage');

export const customerDisplaySettingsRoutes = router([
  ['GET', '/customer-display', readLimit, view, readStoredCustomerDisplayConfig],
  ['PUT', '/customer-display', writeLimit, manage, (req) => saveCustomerDisplayConfig(req.body)],
  ['GET', '/customer-display/tokens', readLimit, manage, () => ({ tokens: listDisplayTokens() })],
  ['POST', '/customer-display/tokens', writeLimit, manage, postToken],
  ['DELETE', '/customer-display/tokens/:id', writeLimit, manage, deleteToken],
]);

function postToken(req: ApiRequest) {
  return created(createDisplayToken(bodyOf(req).label, userIdOf(req)));
}

function deleteToken(req: ApiRequest) {
  revokeDisplayToken(idOf(req));
  return { success: true };
}
