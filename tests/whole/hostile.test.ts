/**
 * Spoils one field at a time of a plausible request. `SWEEP_SEED` draws other values, and `SWEEP_TRIES` more of them
 * for each field: 40 tries them all, in some minutes.
 */
import { types } from 'node:util';
import type { RequestHandler } from 'express';
import { expect, it, vi } from 'vitest';
import { type ListedRoute, listRoutes } from '../../scripts/route-list.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { log } from '../../src/platform/log.ts';
import { errorMessage } from '../../src/rules/errors.ts';
import type { Json } from '../support/client.ts';
import { connectScreen, openScreen } from '../support/kitchen-screen.ts';
import { PASSWORD } from '../support/shop.ts';
import { type Books, changedTables, infiniteColumns, readBooks, watchWrites } from './books.ts';
import { useBusyShop } from './busy-shop.ts';
import { BOTTOMLESS, HOSTILE_JSON, HOSTILE_SEGMENTS, UNDECODABLE } from './hostile-values.ts';
import { nameOf, type RawReply, type RawRequest, sendRaw } from './requests.ts';
import { onTheWire, type Sample, sampleOf } from './samples.ts';
import { draw } from './seeded.ts';

const SEED = process.env.SWEEP_SEED ?? 'café';
const TRIES = Number(process.env.SWEEP_TRIES ?? 2);

const INSIDES = [
  /\bat .+:\d+:\d+|node_modules|node:internal/,
  /SQLITE_|SqliteError|constraint failed|can only bind|no such (column|table)|\b(SELECT .+ FROM|INSERT INTO|UPDATE \w+ SET)\b/,
  /is not a function|is not iterable|Cannot (read|convert|destructure)|Maximum call stack/,
  /\$2[aby]\$\d\d\$/,
];

/** What the tills ask all day. Nothing that the register has accepted may break these. */
const DAILY_WORK = [
  'GET /api/orders',
  'GET /api/bills',
  'GET /api/products',
  'GET /api/kds/orders',
  'GET /api/cash-sessions/current',
  'GET /api/reports/x-report',
  'POST /api/orders',
  'POST /api/bills/generate',
  'POST /api/printers/print-bill',
];

/** While this is set, it gathers the fields that a handler looks for: "body.items.0.addons", "query.limit". */
const learning = vi.hoisted((): { fields?: Set<string> } => ({}));

vi.mock('../../src/api/http/json-body.ts', async (original) => {
  const actual = await original<typeof import('../../src/api/http/json-body.ts')>();
  const watched = (value: unknown, at: string): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    return new Proxy(value, {
      get(target, key) {
        const isData = typeof key === 'string' && !(key in Array.prototype) && !['then', 'toJSON'].includes(key);
        if (isData) learning.fields?.add(`${at}.${key}`);
        return isData ? watched(Reflect.get(target, key), `${at}.${key}`) : Reflect.get(target, key);
      },
    });
  };
  const jsonBody = (limit?: string): RequestHandler => {
    const parse = actual.jsonBody(limit);
    return (req, res, next) =>
      parse(req, res, (error?: unknown) => {
        if (learning.fields && !types.isProxy(req.body)) {
          req.body = watched(req.body, 'body');
          Object.defineProperty(req, 'query', { value: watched(req.query, 'query'), configurable: true });
        }
        next(error);
      });
  };
  return { ...actual, jsonBody };
});

const { shop, records } = useBusyShop();
const loggedErrors = vi.spyOn(log, 'error').mockImplementation(() => {});
const routes = listRoutes();

function fieldsIn(value: unknown, at: string): string[] {
  const members = typeof value === 'object' && value ? Object.entries(value) : [];
  return [at, ...members.flatMap(([key, member]) => fieldsIn(member, `${at}.${key}`))];
}

/** The fields of the sample, and those that its handler asked for in vain. */
async function learnFields(route: ListedRoute, sample: Sample): Promise<string[]> {
  const fields = new Set([
    ...fieldsIn(sample.path, 'path').slice(1),
    ...(sample.body ? fieldsIn(sample.body, 'body') : []),
  ]);
  learning.fields = fields;
  await sendRaw(shop, route, onTheWire(route, sample));
  learning.fields = undefined;
  shop.reset();
  return [...fields].filter((field) => sample.body || !field.startsWith('body'));
}

function drawValues(pool: readonly string[], ...words: string[]): string[] {
  const rank = (value: string) => draw(2 ** 31, SEED, ...words, value.slice(0, 40));
  return pool.toSorted((a, b) => rank(a) - rank(b)).slice(0, TRIES);
}

function spoil(route: ListedRoute, sample: Sample, field: string, value: string): RawRequest {
  const keys = field.split('.');
  const last = keys.pop() ?? '';
  const spoilt: Json = structuredClone(sample);
  const parent = keys.reduce((holder, key) => holder[key], spoilt);
  parent[last] = field.startsWith('body') ? '<spoilt>' : value;
  const { target, json } = onTheWire(route, spoilt);
  return { target, json: json?.replace('"<spoilt>"', () => value) };
}

function poolFor(field: string): readonly string[] {
  const [part, name] = field.split('.');
  if (part === 'body') return HOSTILE_JSON;
  return part === 'path' ? HOSTILE_SEGMENTS : [...HOSTILE_SEGMENTS, '', `1&${name}=2`];
}

function leaksIn(text: string): string[] {
  const secrets = [PASSWORD, getSettingValue('jwt_secret')].filter((secret) => secret && text.includes(secret));
  return [...INSIDES.flatMap((pattern) => text.match(pattern)?.[0] ?? []), ...secrets].map((leak) => `shows "${leak}"`);
}

/** Where 500 is the agreed answer: an import that cannot be stored, a station without a name, a device's garbage. */
function mayFail({ listener, path }: ListedRoute, { target, json = '{}' }: RawRequest): boolean {
  if (path === '/api/kitchen-stations/:id') return json.includes('"name":null');
  if (listener === 'server') return path === '/api/db/import';
  return /^[^[{]/.test(json) || json.includes(BOTTOMLESS) || target.includes(UNDECODABLE);
}

function faultsOf(reply: RawReply, isFailureAllowed = false): string[] {
  const cause = loggedErrors.mock.lastCall?.map((part) => (part instanceof Error ? part.stack : errorMessage(part)));
  const failure = reply.status === 500 && !isFailureAllowed ? [`500 ${cause?.join(' ').slice(0, 900)}`] : [];
  loggedErrors.mockClear();
  return [...failure, ...(reply.isFile ? [] : leaksIn(reply.text))];
}

/** Sends the request, says what is wrong with the outcome, and leaves the shop as it found it. */
async function attack(route: ListedRoute, request: RawRequest, books: Books): Promise<string[]> {
  const mayHaveWritten = watchWrites();
  const reply = await sendRaw(shop, route, request);
  const isAccepted = reply.status < 400;
  const faults = faultsOf(reply, mayFail(route, request));

  const wrote = mayHaveWritten();
  if (wrote && !isAccepted) faults.push(...changedTables(books).map((table) => `${reply.status} wrote to ${table}`));
  if (wrote && isAccepted) faults.push(...(await carryOnAfter(route, request)));
  if (wrote || (isAccepted && route.method !== 'GET')) shop.reset();
  return faults;
}

/** Goes on to use what an accepted request may have spoilt. */
async function carryOnAfter(write: ListedRoute, { json = '' }: RawRequest): Promise<string[]> {
  const near = routes.filter(({ method, mount }) => method === 'GET' && mount === write.mount);
  const daily = routes.filter((route) => DAILY_WORK.includes(nameOf(route)));
  const faults = [];
  for (const choice of [near, daily]) {
    const next = choice.length > 0 && choice[draw(choice.length, SEED, nameOf(write), json.length)];
    if (!next) continue;
    const request = { ...onTheWire(next, sampleOf(next, records())), headers: { 'idempotency-key': 'the-next-key' } };
    const found = faultsOf(await sendRaw(shop, next, request));
    faults.push(...found.map((fault) => `afterwards ${nameOf(next)}: ${fault}`));
  }
  return [...faults, ...infiniteColumns().map((column) => `stored infinity in ${column}`)];
}

it.each(routes.map((route) => [nameOf(route), route] as const))(
  'withstands hostile input: %s',
  async (name, route) => {
    const sample = sampleOf(route, records());
    const fields = await learnFields(route, sample);
    const books = readBooks();

    const faults = await attack(route, onTheWire(route, sample), books);
    for (const field of fields) {
      for (const value of drawValues(poolFor(field), name, field)) {
        const found = await attack(route, spoil(route, sample, field, value), books);
        faults.push(...found.map((fault) => `${field} = ${value.slice(0, 40)}: ${fault}`));
      }
    }
    expect(faults).toEqual([]);
    expect(Object.prototype).not.toHaveProperty('polluted');
  },
  TRIES * 30_000,
);

it('refuses a body without a bottom, and a cost that overflows', async () => {
  const json = `{"type":"takeaway","items":${BOTTOMLESS}}`;
  const [order] = routes.filter((route) => nameOf(route) === 'POST /api/orders');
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
