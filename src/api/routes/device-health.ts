import type { Route } from '../http/router.ts';

/** Says that the kitchen's or the waiters' listener is alive. It does not ask the database. */
export function deviceHealthRoute(service: string): Route {
  const health = () => ({ status: 'ok', service, version: '1.0.0', timestamp: new Date().toISOString() });
  return ['GET', '/api/health', health];
}
