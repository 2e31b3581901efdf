import { getCompanionApp, listMoreApps } from '../../links/support/companion-apps.ts';
import { router } from '../http/router.ts';

export const moreAppsRoutes = router([
  ['GET', '/', async () => ({ apps: await listMoreApps() })],
  ['GET', '/tiberly', async () => ({ app: await getCompanionApp() })],
]);
