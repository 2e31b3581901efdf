import { apiBodyTooLarge, apiJsonBody } from '../http/json-body.ts';
import { serverAppRoutes } from '../routes/server-app.ts';
import { createDeviceApp } from './chain.ts';
import { Listener } from './listener.ts';
import type { Site } from './pages.ts';

const SITE: Site = {
  tag: '[Server App]',
  servingLine: 'Serving static files from:',
  missingHeading: 'Mirel Server App - Build not found',
  home: 'server-standalone',
};

/** Serves the waiters' terminals: it admits the waiter, and relays a fixed list of calls to the main listener. */
export const serverAppListener = new Listener({
  name: 'serverApp',
  label: 'Server App',
  tag: SITE.tag,
  createApp: () =>
    createDeviceApp({
      site: SITE,
      readBody: apiJsonBody(),
      tooLarge: apiBodyTooLarge,
      requestsPerMinute: 150,
      routes: serverAppRoutes,
    }),
});
