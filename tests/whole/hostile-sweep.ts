/**
 * Spoils one field at a time of a plausible request. `SWEEP_SEED` draws other values, and `SWEEP_TRIES` more of them
 * for each field: 40 tries them all, in some minutes.
 */
import { types } from 'node:util';
import type { RequestHandler } from 'express';
import { expect, it, vi } from 'vitest';
import { type ListedRoute, listRoutes } from '../../scripts/route-list.ts';
import { log } from '../../src/platform/log.ts';
import { errorMessage } from '../../src/rules/errors.ts';
import type { Json } from '../support/client.ts';
import { type Books, changedTables, infiniteColumns, readBooks, watchWrites } from './books.ts';
import { useBusyShop } from './busy-shop.ts';
import { BOTTOMLESS, HOSTILE_JSON, HOSTILE_SEGMENTS, longTexts, UNDECODABLE } from './hostile-values.ts';
import { leaksIn } from './leaks.ts';
import { nameOf, type RawReply, type RawRequest, sendRaw } from './requests.ts';
import { onTheWire, type Sample, sampleOf } from './samples.ts';
import { draw } from './seeded.ts';

const SEED = process.env.SWEEP_SEED ?? 'café';
const TRIES = Number(process.env.SWEEP_TRIES ?? 2);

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
  const watching = (parse: RequestHandler): RequestHandler => {
    return (req, res, next) =>
      parse(req, res, (error?: unknown) => {
        if (learning.fields && !types.isProxy(req.body)) {
          req.body = watched(req.body, 'body');
          Object.defineProperty(req, 'query', { value: watched(req.query, 'query'), configurable: true });
        }
        next(error);
      });
  };
  return {
    ...actual,
    jsonBody: (limit: string) => watching(actual.jsonBody(limit)),
    apiJsonBody: () => watching(actual.apiJsonBody()),
  };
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

function drawValues(pool: readonly string[], count: number, ...words: string[]): string[] {
  const rank = (value: string) => draw(2 ** 31, SEED, ...words, value.slice(0, 40));
  return pool.toSorted((a, b) => rank(a) - rank(b)).slice(0, count);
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

/** Long enough that a reader whose time grows with the square hangs, unless the route takes only small bodies. */
const [LONG, LONG_IN_SMALL_BODY] = [longTexts(400_000), longTexts(45_000)];

/** For a field of the body that may hold text: always digits and blanks, and a drawn choice of the other runs. */
function longValuesFor(route: ListedRoute, sample: Sample, field: string): string[] {
  // What a waiter's terminal sends is read by the main listener's handlers, which get their own turn.
  if (route.listener === 'serverApp' && !route.path.startsWith('/api/auth')) return [];
  const plausible = field.split('.').reduce((holder: Json, key) => holder?.[key], sample);
  if (!field.startsWith('body.') || (plausible !== null && ['object', 'boolean'].includes(typeof plausible))) return [];
  const { digits, blanks, runs } =
    route.listener === 'kds' || route.path.includes('pre-login') ? LONG_IN_SMALL_BODY : LONG;
  return [digits, blanks, ...drawValues(runs, TRIES - 1, nameOf(route), field)];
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

/** Every fourth route, so that the four files that call this take about as long as each other. */
export function sweepRoutes(quarter: 1 | 2 | 3 | 4): void {
  const share = routes.filter((_, index) => index % 4 === quarter - 1);
  it.each(share.map((route) => [nameOf(route), route] as const))(
    'withstands hostile input: %s',
    async (name, route) => {
      const sample = sampleOf(route, records());
      const fields = await learnFields(route, sample);
      const books = readBooks();

      const faults = await attack(route, onTheWire(route, sample), books);
      for (const field of fields) {
        for (const value of [
          ...drawValues(poolFor(field), TRIES, name, field),
          ...longValuesFor(route, sample, field),
        ]) {
          const found = await attack(route, spoil(route, sample, field, value), books);
          faults.push(...found.map((fault) => `${field} = ${value.slice(0, 40)}: ${fault}`));
        }
      }
      expect(faults).toEqual([]);
      expect(Object.prototype).not.toHaveProperty('polluted');
    },
    TRIES * 60_000,
  );
}
