import { BODY_TOO_LARGE, jsonBody } from '../http/json-body.ts';
import { kdsServerRoutes } from '../routes/kds-server.ts';
import { createDeviceApp } from './chain.ts';
import { Listener } from './listener.ts';
import type { Site } from './pages.ts';

/** A screen sends a few fields at most. */
const BODY_LIMIT = '100kb';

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
  createApp: () =>
    createDeviceApp({
      site: SITE,
      readBody: jsonBody(BODY_LIMIT),
      tooLarge: () => BODY_TOO_LARGE,
      requestsPerMinute: 100,
      routes: kdsServerRoutes,
    }),
  upgradeFailure: 'WebSocket upgrade failed:',
});
