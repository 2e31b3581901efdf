import { chooseSharingLevel, readProductAnalyticsChoice } from '../../../links/telemetry/analytics/choice.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { type ApiRequest, bodyOf } from '../../http/request.ts';
import { router } from '../../http/router.ts';

const manageSettings = requirePermission('settings.manage');

export const analyticsSettingsRoutes = router([
  ['GET', '/product-analytics', manageSettings, () => readProductAnalyticsChoice()],
  ['PUT', '/product-analytics', manageSettings, (req: ApiRequest) => chooseSharingLevel(bodyOf(req).level)],
]);
