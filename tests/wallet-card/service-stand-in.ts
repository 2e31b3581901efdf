import { beforeEach, vi } from 'vitest';
import { stopWalletCardSync, triggerWalletCardSync } from '../../src/links/wallet-card/sync.ts';
import { BISHKEK } from '../customers/fixtures.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { enableStampCard } from '../support/customers.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { type Shop, useShop } from '../support/shop.ts';

export const KEY = 'wk_live_0123456789abcdef';
export const PROGRAM = { id: 'p1', type: 'stamp', status: 'active', stamps_required: 5, title: 'Coffee card' };

type Endpoint = 'programs' | 'events' | 'customers' | 'balances';

/** A shop with a stamp card, whose sync runs only when a request or the test starts it. */
export function useWalletShop(): Shop {
  const shop = useShop({ setup: BISHKEK, prepare: ({ owner }) => enableStampCard(owner) });
  beforeEach(async () => {
    stopWalletCardSync();
    await triggerWalletCardSync();
    // The triggers that queue a customer read SQLite's clock, so the test's must not be behind it.
    clock.set(vi.getRealSystemTime() + 600_000);
  });
  return shop;
}

/** The wallet-card service. A test changes `answers`: a number is a bare status, a function is asked each time. */
export async function startCardService(shop: Shop) {
  const answers: Record<Endpoint, Json> = {
    programs: { data: [PROGRAM, { id: 'coupon', type: 'coupon', status: 'active' }] },
    events: { data: [] },
    customers: { card_url: 'https://cards.example.invalid/c/1' },
    balances: {},
  };
  const { origin, requests } = await startHttpPeer(async ({ url }, res) => {
    const [, , , endpoint, id] = url.pathname.split('/');
    const planned = Object.entries(answers).find(([name]) => name === endpoint)?.[1];
    const answer = typeof planned === 'function' ? await planned(id) : planned;
    if (typeof answer !== 'number') return answer;
    res.writeHead(answer, { location: '/elsewhere' }).end();
  });
  const requestsTo = (endpoint: Endpoint) =>
    requests.filter(({ url }) => url.pathname.startsWith(`/api/v1/${endpoint}`));
  const put = (fields: object = {}) => shop.owner.put('/api/wallet-card', { url: origin, key: KEY, ...fields });

  return {
    origin,
    answers,
    requests,
    requestsTo,
    put,
    /** The entries of each balance push so far. */
    pushes: (): Json[][] => requestsTo('balances').map(({ body }) => JSON.parse(body.toString()).items),
    /** Connects, and lets the first run finish. */
    async connect() {
      await put().ok();
      await triggerWalletCardSync();
    },
    /** Keeps the endpoint's next request waiting. Resolves, once it has arrived, to the function that answers it. */
    hold(endpoint: Endpoint): Promise<(answer: Json) => void> {
      const usual = answers[endpoint];
      return new Promise((arrived) => {
        answers[endpoint] = () => {
          answers[endpoint] = usual;
          return new Promise(arrived);
        };
      });
    },
  };
}
