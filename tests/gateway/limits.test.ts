import { expect, it } from 'vitest';
import type { Reply } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { emailOf, PASSWORD, useShop } from '../support/shop.ts';
import { from } from './raw-http.ts';

const shop = useShop({
  env: { MIREL_AUTH_RATE_LIMIT_MAX: '', MIREL_API_RATE_LIMIT_PER_ADDRESS: '8', MIREL_API_RATE_LIMIT_PER_CLIENT: '2' },
});

const OUTSIDE = from('203.0.113.9');

function signIn(listener: 'server' | 'kds' | 'serverApp', password: string, headers: Record<string, string>) {
  return shop.on(listener).post('/api/auth/login', { email: emailOf('owner'), password }, headers);
}

async function statuses(count: number, call: (n: number) => Promise<Reply>): Promise<number[]> {
  const seen = [];
  for (let n = 0; n < count; n++) seen.push((await call(n)).status);
  return seen;
}

it('locks the address that failed five times on any mix of listeners, whatever it claims to be', async () => {
  const guess = (n: number) => signIn(n % 2 ? 'server' : 'serverApp', 'wrong', from(`10.9.9.${n}, 192.168.1.20`));
  await statuses(3, guess);
  await signIn('kds', 'wrong', from('192.168.1.20'));
  expect((await guess(4)).body).toEqual({ error: 'Invalid credentials', attempts_remaining: 0, lockout_minutes: 15 });

  const locked = await signIn('serverApp', PASSWORD, { 'cf-connecting-ip': '192.168.1.20' });
  expect([locked.status, locked.body]).toEqual([429, { error: 'Too many failed attempts. Try again in 15 minutes.' }]);
  expect((await signIn('kds', PASSWORD, from('192.168.1.20'))).body).toEqual(locked.body);
  expect((await signIn('server', PASSWORD, from('192.168.1.20'))).status).toBe(429);
  await signIn('server', PASSWORD, from('192.168.1.21')).ok();
});

it('admits at most ten of the guesses that arrive together, and counts no correct sign-in', async () => {
  const till = from('192.168.1.20');
  expect(await statuses(11, () => signIn('server', PASSWORD, till))).not.toContain(429);
  const burst = Array.from({ length: 16 }, (_, n) => signIn(n % 2 ? 'server' : 'serverApp', 'wrong', till));
  const errors = (await Promise.all(burst)).map(({ body }) => body.error);
  expect(errors.filter((error) => error === 'Too many authentication attempts. Please try again later.')).toHaveLength(
    6,
  );
});

it('gives each outside device its own budget under one ceiling, and made-up tokens none', async () => {
  const manager = await shop.as('manager');
  const cashier = await shop.as('cashier');
  const forged = (n: number) => shop.anonymous.withToken(`forged-${n}`).get('/api/health', OUTSIDE);
  expect(await statuses(3, forged)).toEqual([200, 200, 429]);
  expect(await statuses(3, () => shop.owner.get('/api/health', OUTSIDE))).toEqual([200, 200, 429]);
  expect(await statuses(2, () => manager.get('/api/health', OUTSIDE))).toEqual([200, 200]);
  expect((await cashier.get('/api/health', OUTSIDE)).status).toBe(429);
  await cashier.get('/api/health', from('203.0.113.10')).ok();
  clock.advance({ minutes: 1 });
  await cashier.get('/api/health', OUTSIDE).ok();
});

it('ends a lock and a spent budget when the clock is set back, and does not stretch them', async () => {
  const till = from('192.168.1.20');
  await statuses(5, () => signIn('server', 'wrong', till));
  // A budget belongs to a session where there is one, and the clock decides whether there is.
  const ask = () => shop.anonymous.get('/api/health', OUTSIDE);
  expect([(await signIn('server', PASSWORD, till)).status, await statuses(3, ask)]).toEqual([429, [200, 200, 429]]);
  clock.advance({ hours: -2 });
  expect([(await signIn('server', PASSWORD, till)).status, await statuses(3, ask)]).toEqual([200, [200, 200, 429]]);
});

it("never throttles the shop's own network", async () => {
  const ask = () => shop.anonymous.get('/api/health', from('192.168.1.20'));
  expect(await statuses(10, ask)).not.toContain(429);
  expect((await ask()).headers.has('ratelimit-limit')).toBe(false);
});

it.each([
  ['kds', 100],
  ['serverApp', 150],
] as const)('the %s listener gives an outside address %i requests a minute', async (listener, budget) => {
  const ask = (headers = OUTSIDE) => shop.on(listener).get('/api/health', headers);
  await statuses(budget - 1, () => ask(from('::ffff:203.0.113.9')));
  const [last, refused] = [await ask(), await ask()];
  expect([last.status, refused.status]).toEqual([200, 429]);
  expect(refused.body).toEqual({ error: 'Too many requests, please try again later.' });
  for (const { headers } of [last, refused]) {
    expect(Object.fromEntries(headers)).toMatchObject({
      'ratelimit-limit': String(budget),
      'ratelimit-remaining': '0',
      'ratelimit-reset': '2026-03-10T12:01:00.000Z',
    });
  }
});
