import { gunzipSync } from 'node:zlib';
import { afterEach, expect, it, vi } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { readPostHogBootstrap } from '../../src/links/telemetry/analytics/bootstrap.ts';
import { stopPostHog } from '../../src/links/telemetry/analytics/client.ts';
import { runPostHogDailyChecks } from '../../src/links/telemetry/analytics/daily-checks.ts';
import { sendEvent, telemetry } from '../../src/links/telemetry/service.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { emit } from '../../src/shop/events.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { addProduct } from '../support/menu.ts';
import { line, placeOrder } from '../support/sale.ts';
import { emailOf, useShop } from '../support/shop.ts';

const shop = useShop({ host: { isDesktopShell: true } });
const CHOICE = '/api/settings/product-analytics';
const ACCOUNT = sha256Hex(`harbrin-account:${emailOf('owner')}`).slice(0, 16);
const DIAGNOSTICS_ON = { diagnostics_consent: true, diagnostics_transmission_enabled: true };

afterEach(async () => {
  await telemetry.stop();
  await stopPostHog({ flush: false });
  vi.unstubAllEnvs();
});

async function startPostHogPeer() {
  const events: Json[] = [];
  const { origin } = await startHttpPeer(({ body, headers }) => {
    const { batch } = JSON.parse((headers['content-encoding'] === 'gzip' ? gunzipSync(body) : body).toString());
    events.push(...batch);
    return { results: Object.fromEntries(batch.map(({ uuid }: Json) => [uuid, { result: 'ok' }])) };
  });
  const variables = { MIREL_E2E_SKIP_OPTIONAL_NETWORK: '', NODE_ENV: '', CI: '', MIREL_POSTHOG_DEV: '1' };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  upsertSettings({ posthog_project_token: 'phc_test', posthog_host: `${origin}/path/` });
  // Loaded ahead, so that a slow machine does not spend the client's two seconds of shutdown on it.
  await import('posthog-node');
  return {
    origin,
    /** All that was sent since the last call, by name, once this many events have come and the client has ended. */
    async take(expected: number): Promise<Record<string, Json>> {
      await vi.waitUntil(() => events.length >= expected, 20_000);
      await stopPostHog();
      expect(events).toHaveLength(expected);
      return Object.fromEntries(events.splice(0).map((event) => [event.event, event]));
    },
  };
}

const contentPolicy = async () => (await shop.anonymous.get('/api/health')).headers.get('content-security-policy');

it('asks the owner, and opens the content policy, only where PostHog can receive', async () => {
  const unanswered = { level: 'anonymous', choice_pending: false, email: emailOf('owner'), diagnostics_enabled: false };
  expect(await shop.owner.get(CHOICE).ok()).toEqual(unanswered);
  expect(await shop.owner.put(CHOICE, { level: 'Full' })).toMatchObject({
    status: 400,
    body: { error: 'level must be "full", "anonymous" or "off"' },
  });
  expect((await (await shop.as('cashier')).put(CHOICE, { level: 'off' })).status).toBe(403);

  const { origin } = await startPostHogPeer();
  expect((await shop.owner.get(CHOICE).ok()).choice_pending).toBe(true);
  expect(await contentPolicy()).toContain(` ${origin};`);
  expect(readPostHogBootstrap()).toMatchObject({ enabled: true, identified: true, accountLinked: false, host: origin });

  upsertSettings({ posthog_project_token: ' ', posthog_host: '' });
  expect(await contentPolicy()).not.toContain('posthog');
  expect(readPostHogBootstrap()).toEqual({ enabled: false });
});

it('names the account and its address only at the full level, and folds the device into it once', async () => {
  const peer = await startPostHogPeer();
  await shop.owner.put(CHOICE, { level: 'anonymous' }).ok();
  await sendEvent('feature_used', { feature: 'split_checks', customer: 'Ana' });
  const anonymous = await peer.take(2);
  expect(anonymous.feature_used.properties).toMatchObject({ feature: 'split_checks', environment: 'development' });
  expect(anonymous.$set.properties.$set).toMatchObject({ currency: 'USD', service_model: 'finedine' });
  expect(JSON.stringify(anonymous)).not.toMatch(new RegExp(`Ana|@|${ACCOUNT}`));

  await shop.owner.put(CHOICE, { level: 'full' }).ok();
  expect(await peer.take(2)).toMatchObject({
    $create_alias: { distinct_id: `acct_${ACCOUNT}`, properties: { alias: anonymous.$set.distinct_id } },
    $identify: { properties: { $set: { email: emailOf('owner'), store_ref: ACCOUNT } } },
  });
  await shop.owner.put('/api/settings/business', { business_name: 'Renamed' }).ok();
  expect(Object.keys(await peer.take(1))).toEqual(['$identify']);
});

it('sends nothing when off, except a scrubbed exception while diagnostics are on', async () => {
  const peer = await startPostHogPeer();
  await shop.owner.put(CHOICE, { level: 'off' }).ok();
  const error = new TypeError('No order for ana@shop.example');
  error.stack = `${error}\n    at pay (/home/ana/app/dist/server.js:12:3)`;
  emit('errorEscaped', { origin: 'uncaughtException', error });
  await peer.take(0);

  upsertSettings(DIAGNOSTICS_ON);
  await sendEvent('app_launch');
  emit('errorEscaped', { origin: 'uncaughtException', error });
  const { $exception } = await peer.take(1);
  expect($exception.distinct_id).toMatch(/^anon_/);
  expect($exception.properties.$exception_list).toMatchObject([
    {
      type: 'TypeError',
      value: 'No order for <email>',
      stacktrace: { frames: [{ filename: 'dist/server.js', lineno: 12 }] },
    },
  ]);
  expect(JSON.stringify($exception)).not.toMatch(/ana@|home|_ref/);
  expect(JSON.stringify($exception)).toContain('process_person_profile":false');

  await shop.owner.get('/api/mobile/devices?secret=1');
  expect((await peer.take(1)).$exception.properties).toMatchObject({
    capture_point: 'api-5xx',
    http_route: '/api/mobile/devices',
    http_status: 502,
  });

  await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
  emit('errorEscaped', { origin: 'unhandledRejection', error });
  await peer.take(0);
});

it('sends the usage summary once a day and each milestone once', async () => {
  const peer = await startPostHogPeer();
  runPostHogDailyChecks();
  expect((await peer.take(1)).daily_ping.properties).toMatchObject({
    orders_24h: 0,
    active_staff_count: 1,
    products_count: 0,
  });
  clock.advance({ minutes: 90 });
  await placeOrder(shop.owner, [line(await addProduct(shop.owner))]);
  runPostHogDailyChecks();
  const { properties } = (await peer.take(1)).first_order_created;
  expect([properties.hours_since_setup, properties.backfilled]).toEqual([1.5, undefined]);
  clock.advance({ hours: 23 });
  runPostHogDailyChecks();
  expect((await peer.take(1)).daily_ping.properties).toMatchObject({
    orders_24h: 1,
    orders_takeaway_24h: 1,
    orders_dine_in_24h: 0,
  });
});
