import { beforeEach, expect, it } from 'vitest';
import { clock } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();

// The relay outlives a test, so each begins when all that went before has expired.
let hours = 0;
beforeEach(() => clock.advance({ hours: ++hours }));

const send = (bytes: Buffer | string) =>
  shop.owner.post('/api/print-relay/jobs', { data: Buffer.from(bytes).toString('base64') });
const claim = async (stationId = 'till', name?: string) =>
  (await shop.owner.post('/api/print-relay/claim', { stationId, name }).ok()).job;
const report = (id: string, body: object) => shop.owner.post(`/api/print-relay/jobs/${id}/result`, body);
const stateOf = async (id: string) => (await shop.owner.get(`/api/print-relay/jobs/${id}`)).body;
const status = () => shop.owner.get('/api/print-relay/status').ok();

it('hands each ticket to one station, oldest first, and takes the result only from that one', async () => {
  expect(await send('a')).toMatchObject({ status: 409, body: { error: 'No print station is online' } });
  const long = 's'.repeat(70);
  expect(await claim(long)).toBeNull();
  expect(await status()).toEqual({ stationOnline: true, stationName: 'Print station' });
  const [first, second] = [(await send('a').ok()).id, (await send('b').ok()).id];

  expect([await claim(long), await claim('bar'), await claim('bar')]).toEqual([
    { id: first, data: 'YQ==' },
    { id: second, data: 'Yg==' },
    null,
  ]);
  expect((await report(first, { stationId: 'bar', ok: true })).status).toBe(404);
  await report(first, { stationId: long, ok: true }).ok();
  await report(second, { stationId: 'bar', ok: 'true' }).ok();
  expect([await stateOf(first), await stateOf(second)]).toEqual([
    { status: 'done' },
    { status: 'failed', error: 'Print failed' },
  ]);
});

it('fails a ticket rather than print it late, and forgets it', async () => {
  await claim();
  const [taken, waiting] = [(await send('a').ok()).id, (await send('b').ok()).id];
  await claim();
  clock.advance({ seconds: 60 });
  expect([await status(), await stateOf(waiting)]).toEqual([
    { stationOnline: false, stationName: null },
    { status: 'pending' },
  ]);
  clock.advance({ seconds: 1 });
  expect(await claim()).toBeNull();
  expect((await stateOf(waiting)).error).toBe('No print station took the ticket');
  expect((await stateOf(taken)).error).toBe('The print station did not report back');
  expect((await report(taken, { stationId: 'till', ok: true })).status).toBe(404);
  clock.advance({ minutes: 4 });
  expect(await stateOf(taken)).toEqual({ error: 'No such ticket' });
});

it('bounds what it holds', async () => {
  const largest = Buffer.alloc(2 * 1024 * 1024);
  expect((await send('')).body.error).toBe('Empty ticket');
  expect((await send(Buffer.alloc(largest.length + 1))).body.error).toBe('Ticket is too large');
  await claim();
  for (let n = 0; n < 16; n++) await send(largest).ok();
  expect((await send('a')).status).toBe(429);
  await claim();
  for (let n = 16; n < 100; n++) await send('a').ok();
  expect((await send('a')).body.error).toBe('Too many tickets are waiting');
});
