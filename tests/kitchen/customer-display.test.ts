/*
 * Follows the customer display from its settings and tokens to the feed that a paired board reads.
 * `pairBoard` creates a token as the owner and returns a client that carries nothing else, so feed
 * requests run with the rights of a display and not of staff. Settings and token changes go
 * through the owner's client, and the boards read the results back through the feed. Kitchen
 * orders supply its content, and the clock decides when a token's last use is noted.
 */
import { expect, it } from 'vitest';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { sql } from '../../src/db/sql.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { billOrder, payBill } from '../support/sale.ts';
import { storeOrders, useKitchen } from './kitchen.ts';

const { shop, kitchen } = useKitchen();

const SETTINGS = '/api/settings/customer-display';
const TOKENS = `${SETTINGS}/tokens`;
const FEED = '/api/customer-display/feed';
/**
 * Serves both as the configuration expected before anything is saved and as the valid base that
 * each faulty body alters.
 */
const DEFAULTS = { statuses: ['pending', 'preparing', 'ready'], refresh_seconds: 3, show_updated: true };

async function pairBoard() {
  const { id, token } = await shop.owner.post(TOKENS, { label: ' Window ' }).ok();
  return { id, token, board: shop.anonymous.withToken(token) };
}

it('stores a whole, valid configuration or nothing', async () => {
  for (const fault of [
    { statuses: [] },
    { statuses: ['served'] },
    { refresh_seconds: 1 },
    { refresh_seconds: 61 },
    { refresh_seconds: '3' },
    { show_updated: undefined },
  ]) {
    expect((await shop.owner.put(SETTINGS, { ...DEFAULTS, ...fault })).body.error).toBe(
      'Invalid customer display settings',
    );
  }
  expect((await kitchen.chef.put(SETTINGS, DEFAULTS)).status).toBe(403);
  // Still the defaults, so none of the refused bodies was stored in part. A chef may read the
  // settings but not write them.
  expect(await kitchen.chef.get(SETTINGS).ok()).toEqual(DEFAULTS);
  // The repeated status is dropped, the rest are put in the fixed order, and the unknown key is
  // ignored.
  await shop.owner.put(SETTINGS, { ...DEFAULTS, statuses: ['ready', 'pending', 'ready'], other: 1 }).ok();
  expect(await kitchen.chef.get(SETTINGS).ok()).toEqual({ ...DEFAULTS, statuses: ['pending', 'ready'] });
});

it('keeps a token as a digest that outlasts a restart, opens only the feed and ends with its revocation', async () => {
  const { id, token, board } = await pairBoard();
  expect(token).toMatch(/^cdt_[0-9a-f]{64}$/);
  const rows = sql('SELECT * FROM customer_display_tokens').all();
  expect(rows).toMatchObject([{ token_hash: sha256Hex(token), label: 'Window', created_by: shop.owner.id }]);
  // Cuts off the four characters of `cdt_`, so the secret part is found even if it were stored
  // without its prefix.
  expect(JSON.stringify(rows)).not.toContain(token.slice(4));

  // Reopening the database stands in for a restart: the token must be recognised from its stored
  // digest.
  closeDatabase();
  initDatabase(false, true);
  expect((await board.get(FEED)).headers.get('cache-control')).toBe('no-store');
  await board.get(FEED).ok();
  for (const path of ['/api/orders', SETTINGS, '/api/kds/orders']) expect((await board.get(path)).status).toBe(401);
  // The separation holds both ways: the display token opens no staff route, and an owner's session
  // does not open the feed.
  expect((await shop.owner.get(FEED)).status).toBe(401);

  await shop.owner.delete(`${TOKENS}/${id}`).ok();
  expect(await board.get(FEED)).toMatchObject({ status: 401, body: { error: 'Display not paired' } });
  expect((await shop.owner.delete(`${TOKENS}/${id}`)).status).toBe(404);
});

it('allows twenty labelled tokens at a time', async () => {
  for (const label of [' ', 'x'.repeat(61), 5]) expect((await shop.owner.post(TOKENS, { label })).status).toBe(400);
  // The requests run at once, so the limit is tested under concurrency. The three refused labels
  // above used up no place, and deleting one token below makes room for another.
  const [first] = await Promise.all(Array.from({ length: 20 }, pairBoard));
  expect(await shop.owner.post(TOKENS, { label: 'More' })).toMatchObject({
    status: 409,
    body: { error: 'customer_display_token_limit' },
  });
  await shop.owner.delete(`${TOKENS}/${first?.id}`).ok();
  await pairBoard();
});

it('notes the use of a token at most once a minute', async () => {
  const { id, board } = await pairBoard();
  const seenAfter = async (seconds: number) => {
    clock.advance({ seconds });
    await board.get(FEED).ok();
    return (await shop.owner.get(TOKENS).ok()).tokens;
  };
  // `toEqual` is exact, so the list may not reveal the token or its digest.
  const record = { id, label: 'Window', created_at: '2026-03-10 12:00:00' };
  await seenAfter(0);
  // At 59 seconds the first use still stands. One more second completes the minute and the time
  // moves to 12:01:00.
  expect(await seenAfter(59)).toEqual([{ ...record, last_seen_at: '2026-03-10 12:00:00' }]);
  expect(await seenAfter(1)).toEqual([{ ...record, last_seen_at: '2026-03-10 12:01:00' }]);
});

it('shows a paid order under its bill number until its food is out, and nothing else of it', async () => {
  const { board } = await pairBoard();
  const [paid, open] = [await kitchen.orderMixed(), await kitchen.orderMixed()];
  await kitchen.orderMixed({ scheduled_for: '2026-03-10T15:00' });
  const bill = await payBill(shop.owner, await billOrder(shop.owner, paid));
  // Completing the order does not take it off the feed. Its unserved food keeps it there, as
  // `preparing` once one of two lines is out.
  sql("UPDATE orders SET status = 'completed' WHERE id = ?").run(paid.id);
  const serve = ({ id }: Json) => kitchen.chef.patch(`/api/kds/items/${id}/status`, { status: 'served' }).ok();
  const waiting = { id: open.id, number: open.order_number, status: 'pending' };

  await serve(paid.items[0]);
  expect(await board.get(FEED).ok()).toEqual({
    business_name: 'Corner Café',
    config: DEFAULTS,
    orders: [{ id: paid.id, number: bill.bill_number, status: 'preparing' }, waiting],
    next_cursor: null,
    has_more: false,
  });
  await serve(paid.items[1]);
  expect((await board.get(FEED).ok()).orders).toEqual([waiting]);
  await shop.owner.put(SETTINGS, { ...DEFAULTS, statuses: ['ready'] }).ok();
  expect((await board.get(FEED).ok()).orders).toEqual([]);
});

it('pages through orders of one second without loss or repeat, and refuses a malformed cursor', async () => {
  const { board } = await pairBoard();
  storeOrders(150, kitchen.menu.tea);
  sql("UPDATE orders SET status = 'completed' WHERE id % 3 = 0").run();
  const newer = await board.get(FEED).ok();
  const older = await board.get(`${FEED}?cursor=${newer.next_cursor}`).ok();
  // The first page holds the newest 100 orders, ids 51 to 150, and the second the other 50. All
  // share one second, so the time alone could not separate the pages.
  expect([newer.orders.length, newer.has_more, older.has_more, older.next_cursor]).toEqual([100, true, false, null]);
  expect([...older.orders, ...newer.orders].map(({ id }) => id)).toEqual(Array.from({ length: 150 }, (_, n) => n + 1));

  const encoded = (cursor: object) => Buffer.from(JSON.stringify(cursor)).toString('base64url');
  const valid = newer.next_cursor;
  const faulty = [encoded({ created_at: ' ', id: 1 }), encoded({ created_at: 'x', id: 0 })];
  // Covers an empty cursor, added base64 padding, a repeated parameter, and well-encoded cursors
  // with a blank time or an id of 0.
  for (const cursor of ['', `${valid}=`, `${valid}&cursor=${valid}`, ...faulty]) {
    expect(await board.get(`${FEED}?cursor=${cursor}`)).toMatchObject({
      status: 400,
      body: { error: 'Invalid cursor' },
    });
  }
});
