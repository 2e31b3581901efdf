import { kdsServerRoutes } from '../routes/kds-server.ts';
import { createDeviceApp } from './chain.ts';
import { Listener } from './listener.ts';
import type { Site } from './pages.ts';

const SITE: Site = {
  tag: '[KDS Server]',
  servingLine: 'Serving static files from:',
  missingHeading: 'Mirel KDS – Build not found',
  home: 'kds-standalone',
};

/** Serves the kitchen screens. */
export const kitchenListener = new Listener({
  name: 'kds',
  label: 'KDS server',
  tag: SITE.tag,
  createApp: () => createDeviceApp({ site: SITE, requestsPerMinute: 100, routes: kdsServerRoutes }),
  upgradeFailure: 'WebSocket upgrade failed:',
});
