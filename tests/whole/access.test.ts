/*
 * Calls every listed route on its own listener and holds the answers against two lists written by
 * hand. Callers without a valid token must get a 401 everywhere but on the public routes, and a
 * cashier stripped of permissions must get a 403 on all that is in neither list. Both checks send
 * their requests through ask and gather the names of the routes that did not refuse. The last test
 * compares the route reference on disk with a fresh rendering.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { type ListedRoute, listRoutes } from '../../scripts/route-list.ts';
import { ROUTE_PAGE, renderRoutePage } from '../../scripts/route-page.ts';
import { forgetRequestCounts } from '../../src/api/http/request-limit.ts';
import { PERMISSION_DEFINITIONS } from '../../src/rules/access/permissions.ts';
import type { Client } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { nameOf } from './requests.ts';

const shop = useShop();

/** Written out by hand: a route that becomes public, or loses its permission, must be added here on purpose. */
const PUBLIC = [
  'GET /api/health',
  'POST /api/auth/login',
  'POST /api/auth/logout',
  'POST /api/auth/recover-password',
  'POST /api/auth/hosted/reset-owner-password',
  'POST /api/auth/recover-password/cloud/request',
  'GET /api/auth/recover-password/cloud/verification',
  'GET /api/auth/recover-password/cloud/status',
  'POST /api/auth/recover-password/cloud/complete',
  'GET /api/auth/setup/status',
  'POST /api/auth/setup/initialize',
  'POST /api/auth/setup/seed',
  'GET /api/products/:id/image',
  'GET /api/support-ticket/pre-login/profile',
  'GET /api/support-ticket/pre-login/:clientTicketId/status',
  'POST /api/support-ticket/pre-login',
  'kds GET /api/health',
  'kds GET /api/kds/info',
  'kds POST /api/auth/login',
  'kds POST /api/auth/logout',
  'serverApp GET /api/health',
  'serverApp GET /api/server-app/info',
  'serverApp POST /api/auth/login',
  'serverApp GET /api/products/:id/image',
];

/**
 * These need a login but no permission. The second test leaves them out, so adding a route here
 * ends its check for a 403.
 */
const FOR_ALL_STAFF = [
  'POST /api/auth/tenants/select',
  'POST /api/auth/refresh',
  'POST /api/auth/pin-switch',
  'GET /api/auth/me',
  'POST /api/auth/password/change',
  'POST /api/diagnostics/capture',
  'GET /api/customer-display/feed',
  'GET /api/kds-info',
  'GET /api/pos-info',
  'GET /api/server-app-info',
  'GET /api/support-remote/status',
  'POST /api/support-remote/end',
  'GET /api/more-apps',
  'GET /api/more-apps/tiberly',
];

const ANY_ID = '00000000-0000-4000-8000-000000000000';

/**
 * Fills in the path, so that /:orderId/items/:itemId becomes /1/items/1 and any other parameter
 * becomes ANY_ID. The two line parameters go first, since the general pattern would match them as
 * well.
 */
function ask({ listener, method, path }: ListedRoute, as?: Client, spell = (text: string) => text) {
  // So many calls in a row would run into the request limit, whose refusal is neither the 401 nor
  // the 403 that the tests look for.
  forgetRequestCounts();
  // The line routes look their line up before they judge the caller.
  const target = path.replace(/:(orderId|itemId)/g, '1').replace(/:\w+/g, ANY_ID);
  // A GET request may not carry a body; the other methods send an empty object.
  return shop.on(listener, as).call(method, spell(target), method === 'GET' ? undefined : {});
}

/**
 * The routes are asked one after another, and any status other than the expected refusal counts as
 * an answer, even an error.
 */
async function routesThatAnswer(routes: ListedRoute[], isRefused: (route: ListedRoute) => Promise<boolean>) {
  const answering = [];
  for (const route of routes) if (!(await isRefused(route))) answering.push(nameOf(route));
  return answering.sort();
}

it.each([
  ['no token', undefined, undefined],
  ['no token and the path in capitals', undefined, (path: string) => path.toUpperCase()],
  ['a token that is not signed', 'unsigned', undefined],
])('answers only on the public routes to a caller with %s', async (_, forgery, spell) => {
  // The forged token carries the owner's real claims under a header that names no algorithm, with
  // nothing after the last dot. Only the check of the signature can turn it away.
  const [, claims] = String(await shop.owner.token()).split('.');
  const header = Buffer.from('{"alg":"none"}').toString('base64url');
  const caller = forgery ? shop.anonymous.withToken(`${header}.${claims}.`) : undefined;

  const answering = await routesThatAnswer(
    listRoutes(),
    async (route) => (await ask(route, caller, spell)).status === 401,
  );
  // Equality works both ways: a route that has become public fails, and so does a listed one that
  // now demands a login. The sorted copy leaves PUBLIC in its written order.
  expect(answering).toEqual(PUBLIC.toSorted());
});

it('refuses someone who holds no permission on every route that is not for all staff', async () => {
  await placeOrder(shop.owner, [line(await addProduct(shop.owner))]);
  const nobody = await shop.as('cashier');
  const { revision } = await shop.owner.get(`/api/authorization/users/${nobody.id}`).ok();
  // Denies each permission that can be configured, whatever the cashier role grants. The others
  // are left out of the overrides.
  const overrides = PERMISSION_DEFINITIONS.flatMap(({ id, configurable }) =>
    configurable ? [{ permission_id: id, effect: 'deny' }] : [],
  );
  await shop.owner.put(`/api/authorization/users/${nobody.id}`, { revision, overrides }).ok();

  const routes = listRoutes().filter((route) => ![...PUBLIC, ...FOR_ALL_STAFF].includes(nameOf(route)));
  expect(await routesThatAnswer(routes, async (route) => (await ask(route, nobody)).status === 403)).toEqual([]);
});

it('keeps the route reference current (npx tsx scripts/route-reference.ts)', () => {
  expect(readFileSync(ROUTE_PAGE, 'utf8')).toBe(renderRoutePage());
});
