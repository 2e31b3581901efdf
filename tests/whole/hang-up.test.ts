import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, it } from 'vitest';
import { listRoutes } from '../../scripts/route-list.ts';
import { waitForDatabaseRequests } from '../../src/db/maintenance/admission.ts';
import { useBusyShop } from './busy-shop.ts';
import { nameOf } from './requests.ts';
import { onTheWire, sampleOf } from './samples.ts';

const { shop, records } = useBusyShop();

/** These replace the database, and so the shop on which the other routes are tried. */
const REPLACES_DATABASE = /^\/api\/db(-tools)?\/(restore|import|initialize|currency-reset)$/;

/** A request that was counted for ever would keep out every later backup, and all tills with it. */
it('stops counting every request in the end, though its client hangs up', async () => {
  const authorization = `Bearer ${await shop.owner.token()}`;
  for (const route of listRoutes().filter(({ path }) => !REPLACES_DATABASE.test(path))) {
    const { target, json = '' } = onTheWire(route, sampleOf(route, records()));
    const socket = connect(shop.ports[route.listener], '127.0.0.1');
    await once(socket, 'connect');
    const head = `${route.method} ${target} HTTP/1.1\r\nHost: localhost\r\nAuthorization: ${authorization}`;
    const request = `${head}\r\nContent-Type: application/json\r\nContent-Length: ${Buffer.byteLength(json)}\r\n\r\n${json}`;
    await new Promise((written) => socket.write(request, written));
    socket.destroy();
    await once(socket, 'close');
    // When a later request is answered, this one has arrived.
    await shop.anonymous.get('/api/health');
    expect(await waitForDatabaseRequests(9000).catch(() => `${nameOf(route)} is still counted`)).toBeUndefined();
    shop.reset();
  }
}, 120_000);
