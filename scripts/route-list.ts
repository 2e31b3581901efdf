import { guardsOf, type Route, type RouteTable } from '../src/api/http/router.ts';
import { MOUNTS } from '../src/api/mounts.ts';
import { kdsServerRoutes } from '../src/api/routes/kds-server.ts';
import { serverAppRoutes } from '../src/api/routes/server-app.ts';
import type { Ports } from '../src/platform/ports.ts';

export interface ListedRoute {
  readonly listener: keyof Ports;
  /** Where its router is mounted; empty on the kitchen and Server App listeners. */
  readonly mount: string;
  readonly method: Route[0];
  readonly path: string;
  /** One list per guard. The caller needs one permission of every list. */
  readonly permissions: readonly (readonly string[])[];
}

/** The main listener answers this ahead of its mounts. */
const HEALTH: ListedRoute = {
  listener: 'server',
  mount: '/api/health',
  method: 'GET',
  path: '/api/health',
  permissions: [],
};

/** Every API route of the three listeners, in the order in which they are tried. */
export function listRoutes(): ListedRoute[] {
  return [
    HEALTH,
    ...MOUNTS.flatMap(([mount, table]) => routesOf('server', mount, table)),
    ...routesOf('kds', '', kdsServerRoutes),
    ...routesOf('serverApp', '', serverAppRoutes),
  ];
}

function routesOf(listener: keyof Ports, mount: string, table: RouteTable): ListedRoute[] {
  return table.routes.map((route) => ({
    listener,
    mount,
    method: route[0],
    path: route[1] === '/' ? mount : mount + route[1],
    permissions: [...table.guards, ...guardsOf(route)].flatMap(({ permissions }) => (permissions ? [permissions] : [])),
  }));
}
