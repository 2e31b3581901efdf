import { expect, it } from 'vitest';
import { listRoutes } from '../../scripts/route-list.ts';
import { connectScreen, openScreen } from '../support/kitchen-screen.ts';
import { changedTables, readBooks } from './books.ts';
import { useBusyShop } from './busy-shop.ts';
import { BOTTOMLESS, HOSTILE_JSON } from './hostile-values.ts';
import { leaksIn } from './leaks.ts';
import { nameOf, sendRaw } from './requests.ts';

const { shop, records } = useBusyShop();

it('refuses a body without a bottom, and a cost that overflows', async () => {
  const json = `{"type":"takeaway","items":${BOTTOMLESS}}`;
  const [order] = listRoutes().filter((route) => nameOf(route) === 'POST /api/orders');
  expect(order && (await sendRaw(shop, order, { target: '/api/orders', json }))).toMatchObject({
    status: 400,
    text: '{"error":"Malformed JSON request body"}',
  });
  const flour = { name: 'Flour', base_unit: 'g', stock_quantity: 1000, unit_cost: 1e308 };
  expect((await shop.owner.post('/api/supplies', flour)).status).toBe(400);
});

it.each(['kds', 'server'] as const)('withstands hostile messages on the kitchen socket of %s', async (listener) => {
  const books = readBooks();
  const update = {
    type: 'status_update',
    order_item_id: records().order.items[0].id,
    status: 'ready',
    expected_status: 'served',
  };
  const spoilt = (message: object, field: string) =>
    HOSTILE_JSON.map((value) => JSON.stringify({ ...message, [field]: '<spoilt>' }).replace('"<spoilt>"', () => value));

  const screen = await openScreen(shop, shop.owner, listener);
  const frames = [
    ...HOSTILE_JSON,
    '{',
    ...['type', 'order_item_id', 'status'].flatMap((field) => spoilt(update, field)),
  ];
  for (const frame of [...frames, Buffer.from([0xff, 0xfe, 0])]) screen.socket.send(frame);
  const answers = await screen.received();
  expect(new Set(answers.map(({ type }) => type))).toEqual(new Set(['error']));
  expect(answers.map(({ message }) => message)).not.toContain('Could not update item status');
  expect(leaksIn(JSON.stringify(answers))).toEqual([]);

  for (const frame of spoilt({ type: 'auth' }, 'token')) {
    const stranger = await connectScreen(shop, listener);
    stranger.socket.send(frame);
    expect(await stranger.next()).toMatchObject({ type: 'auth_error' });
    await stranger.closed;
  }

  // Text that is not UTF-8 breaks the protocol itself.
  screen.socket.send(Buffer.from([0xff, 0xfe]), { binary: false });
  expect((await screen.closed).code).toBe(1007);
  expect(changedTables(books)).toEqual([]);
  await openScreen(shop, shop.owner, listener);
});
