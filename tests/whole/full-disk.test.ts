import { expect, it, vi } from 'vitest';
import { listRoutes } from '../../scripts/route-list.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { log } from '../../src/platform/log.ts';
import { line } from '../support/sale.ts';
import { businessTables, changedTables, readBooks } from './books.ts';
import { useBusyShop } from './busy-shop.ts';
import { nameOf, sendRaw } from './requests.ts';
import { onTheWire, sampleOf } from './samples.ts';

const { shop, records } = useBusyShop();
vi.spyOn(log, 'error').mockImplementation(() => {});

/** These work on files and outside services too, in steps that no transaction can hold together. */
const NOT_BOOKKEEPING = /^\/api\/(db|whatsapp|telegram|mobile|settings\/(cloud|google-drive|offline-mode))/;

const BOOKKEEPING = listRoutes().filter(
  ({ listener, method, path }) => listener === 'server' && method !== 'GET' && !NOT_BOOKKEEPING.test(path),
);

/** What a route writes when its work is done, and can do without: a revocation holds in memory, tastes are a guess. */
const DISPENSABLE: Record<string, string> = {
  'POST /api/auth/logout': 'revoked_tokens',
  'POST /api/orders': 'customers',
};

/** Beyond so many writes of one request, only every tenth is made to fail. */
const WRITES_TRIED = 24;

function leaveNoRoom(): void {
  const db = getDatabase();
  db.pragma(`max_page_count = ${db.pragma('page_count', { simple: true })}`);
}

/**
 * A small row nearly always fits a page that the file already has. So once `room` rows have been written, every further
 * one is made to ask for a megabyte, and SQLite itself finds the file full.
 */
function rigDisk(sparedTable?: string) {
  const db = getDatabase();
  const disk = { room: Number.POSITIVE_INFINITY, writes: 0 };
  db.function('is_disk_full', () => Number(++disk.writes > disk.room));
  const triggers = businessTables()
    .filter((table) => table !== sparedTable)
    .flatMap((table) =>
      ['INSERT', 'UPDATE', 'DELETE'].map(
        (event) => `CREATE TEMP TRIGGER fill_on_${event}_${table} BEFORE ${event} ON main.${table} WHEN is_disk_full()
                  BEGIN INSERT INTO ballast VALUES (zeroblob(1000000)); END;`,
      ),
    );
  db.exec(`BEGIN; CREATE TABLE ballast (filling); ${triggers.join('')} COMMIT`);
  leaveNoRoom();
  return disk;
}

it.each(BOOKKEEPING.map((route) => [nameOf(route), route] as const))(
  'does all or nothing, wherever the disk fills: %s',
  async (name, route) => {
    const request = onTheWire(route, sampleOf(route, records()));
    const disk = rigDisk(DISPENSABLE[name]);
    const before = readBooks();

    // Each attempt gets one write further, until there is room for all of them.
    for (disk.room = 0; ; disk.room += disk.room < WRITES_TRIED ? 1 : 10) {
      disk.writes = 0;
      const reply = await sendRaw(shop, route, request);
      if (disk.writes <= disk.room) break;
      expect(reply.status, `with room for ${disk.room} rows`).toBeGreaterThanOrEqual(500);
      expect(changedTables(before), `with room for ${disk.room} rows`).toEqual([]);
      expect(getDatabase().inTransaction).toBe(false);
    }
  },
);

it('sells until the file is full, says so, and takes the same order once there is room', async () => {
  const cart = { type: 'takeaway', items: [line(records().coffee)], special_instructions: 'Extra hot. '.repeat(15) };
  const order = (turn: number) => shop.owner.post('/api/orders', cart, { 'Idempotency-Key': `order-${turn}` });
  leaveNoRoom();

  let turn = 0;
  let books = readBooks();
  for (; turn < 200 && (await order(turn)).status === 201; turn += 1) books = readBooks();
  expect(await order(turn)).toMatchObject({ status: 500, body: { outcome: 'not_applied' } });
  expect(changedTables(books)).toEqual([]);
  await shop.owner.get('/api/reports/x-report').ok();

  getDatabase().pragma('max_page_count = 1000000');
  expect((await order(turn)).status).toBe(201);
  expect(readBooks().get('orders')?.length).toBe((books.get('orders')?.length ?? 0) + 1);
  expect(getDatabase().pragma('integrity_check', { simple: true })).toBe('ok');
});
