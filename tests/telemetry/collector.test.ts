import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sqlValue } from '../../src/db/sql.ts';
import { isTelemetrySuppressed } from '../../src/links/telemetry/collector.ts';
import {
  isTelemetryDailyTimerActive,
  sendAnonymousDiagnosticReport,
  sendEvent,
  telemetry,
} from '../../src/links/telemetry/service.ts';
import { getBuildIdentity, isOfficialReleaseBuild } from '../../src/platform/build-identity.ts';
import { type Host, host, setHost } from '../../src/platform/host.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import { captureOperationFailure } from '../../src/shop/diagnostics/capture.ts';
import { flushDiagnosticsOutbox } from '../../src/shop/diagnostics/flush.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop({ setup: { product_analytics_level: 'anonymous', country_selected: true } });
const OTHER_ID = '11111111-1111-4111-8111-111111111111';

afterEach(async () => {
  await telemetry.stop();
  vi.unstubAllEnvs();
});

type Answer = (event: Json) => [status: number, body?: unknown, headers?: Record<string, string>] | null;

/** An answer of null leaves the request open. */
async function startCollector() {
  const events: Json[] = [];
  const collector: { events: Json[]; answer: Answer } = { events, answer: () => [200] };
  const { origin } = await startHttpPeer(({ body }, res) => {
    events.push(JSON.parse(body.toString()));
    const answer = collector.answer(events.at(-1));
    if (answer) res.writeHead(answer[0], answer[2]).end(JSON.stringify(answer[1]));
  });
  vi.stubEnv('MIREL_E2E_SKIP_OPTIONAL_NETWORK', '');
  vi.stubEnv('MIREL_TELEMETRY_DEV', '1');
  vi.stubEnv('MIREL_TELEMETRY_URL', `${origin}/collect`);
  return collector;
}

function runAs(changes: Partial<Host>): void {
  const before = host();
  setHost({ ...before, ...changes });
  onTestFinished(() => setHost(before));
}

it('reports every launch, pings once in 24 hours, and is silent after opting out', async () => {
  const collector = await startCollector();
  const launch = async () => {
    collector.events.length = 0;
    telemetry.start();
    await new Promise(setImmediate);
    await telemetry.stop();
    return collector.events.map(({ event_type }) => event_type).sort();
  };
  collector.answer = () => [500];
  expect(await launch()).toEqual(['app_launch', 'daily_ping']);
  collector.answer = () => [204];
  expect(await launch()).toEqual(['app_launch', 'daily_ping']);
  clock.advance({ hours: 23 });
  expect(await launch()).toEqual(['app_launch']);
  expect(collector.events[0]).toEqual({
    anon_id: expect.stringMatching(/^[\da-f-]{36}$/),
    app: 'harbrin',
    app_version: host().version,
    event_type: 'app_launch',
    platform: process.platform,
    run_mode: 'dev',
    install_source: 'dev',
    country: 'US',
    currency: 'USD',
  });
  clock.advance({ hours: 1 });
  upsertSettings({ country_confirmed_at: '' });
  expect(await launch()).toEqual(['app_launch', 'daily_ping']);
  expect(collector.events[0]).not.toHaveProperty('country');
  expect(await sendEvent('feature_used')).toBe(false);

  clock.advance({ days: 1 });
  await shop.owner.put('/api/settings/product-analytics', { level: 'off' }).ok();
  expect(await launch()).toEqual([]);
});

it('reports a feature, and gives up an open request and its timer in offline mode', async () => {
  const collector = await startCollector();
  upsertSettings({ telemetry_last_ping_at: '2026-03-10 11:00:00' });
  telemetry.resumeDailyChecks();
  await shop.set({ split_checks_enabled: true });
  await vi.waitFor(
    () => expect(collector.events).toMatchObject([{ payload: { feature: 'split_checks', action: 'enabled' } }]),
    20_000,
  );

  collector.answer = () => null;
  const open = sendEvent('feature_used');
  await vi.waitUntil(() => collector.events.length === 2, 20_000);
  await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
  expect([await open, isTelemetryDailyTimerActive()]).toEqual([false, false]);
  await shop.owner.put('/api/settings/offline-mode', { offline_mode: false }).ok();
  expect([collector.events.length, isTelemetryDailyTimerActive()]).toEqual([2, true]);
});

it('delivers diagnostic counts without their examples, and judges each acknowledgement', async () => {
  const collector = await startCollector();
  const ack = ({ payload }: Json, disposition: string) => ({
    schema_version: 2,
    report_id: payload.report.report_id,
    disposition,
  });
  upsertSettings({
    telemetry_last_ping_at: '2026-03-10 11:00:00',
    diagnostics_consent: true,
    diagnostics_transmission_enabled: true,
  });
  telemetry.resumeDailyChecks();
  collector.answer = () => [503];
  captureOperationFailure({ capture_point: 'hb.backend.http.unhandled', outcome: 'unknown', correlation_id: OTHER_ID });
  await waitForDiagnostics();
  clock.advance({ hours: 1 });
  await flushDiagnosticsOutbox();
  expect(collector.events[0]).toMatchObject({
    event_type: 'diagnostic_counts',
    app_build: 'dev',
    payload: { report: { count: 1 } },
  });
  expect(JSON.stringify(collector.events)).not.toMatch(new RegExp(`${OTHER_ID}|country|currency`));

  const report = JSON.parse(sqlValue<string>('SELECT payload FROM store_diagnostics_outbox').get() ?? '');
  const answers: [Answer, string, number?][] = [
    [(event) => [200, ack(event, 'accepted')], 'accepted'],
    [(event) => [202, ack(event, 'duplicate')], 'duplicate'],
    [(event) => [422, ack(event, 'rejected')], 'rejected'],
    [(event) => [200, ack(event, 'rejected')], 'invalid_ack'],
    [(event) => [200, { ...ack(event, 'accepted'), more: 1 }], 'invalid_ack'],
    [(event) => [200, { ...ack(event, 'accepted'), report_id: OTHER_ID }], 'report_id_mismatch'],
    [(event) => [503, ack(event, 'accepted'), { 'retry-after': '7200' }], 'network_error', 3_600_000],
    [() => [429, {}, { 'retry-after': '-5' }], 'network_error'],
  ];
  for (const [answer, disposition, retry_after_ms] of answers) {
    collector.answer = answer;
    expect(await sendAnonymousDiagnosticReport(report)).toEqual({ disposition, retry_after_ms });
  }

  collector.events.length = 0;
  const tampered = [
    { note: 'x' },
    { stage: 'x' },
    { count: 0 },
    { app_build: 'a b' },
    { examples: [{ correlation_id: OTHER_ID, note: 'x' }] },
    { last_occurred_at: '2026-03-10T13:00:00Z' },
  ];
  for (const change of tampered) {
    expect(await sendAnonymousDiagnosticReport({ ...report, ...change })).toEqual({ disposition: 'invalid_ack' });
  }
  expect(collector.events).toEqual([]);
});

it.each([
  [{}, '3.2.0-testing', false],
  [{}, '3.2.0-E2E.1', true],
  [{ CI: '1' }, '3.2.0', true],
  [{ CI: '1', MIREL_TELEMETRY_DEV: '1' }, '3.2.0', false],
  [{ MIREL_TELEMETRY_DEV: '1', MIREL_TELEMETRY_URL: '' }, '3.2.0', true],
  [{ MIREL_TELEMETRY_URL: 'http://collector.example/collect' }, '3.2.0', true],
])('with %j, packaged version %s is suppressed: %s', (variables, version, suppressed) => {
  runAs({ isPackaged: true, version });
  const production = {
    MIREL_E2E_SKIP_OPTIONAL_NETWORK: '',
    NODE_ENV: '',
    CI: '',
    MIREL_TELEMETRY_URL: 'https://collector.invalid/collect',
  };
  for (const [name, value] of Object.entries({ ...production, ...variables })) vi.stubEnv(name, value);
  expect(isTelemetrySuppressed()).toBe(suppressed);
});

it('believes only a well-formed build stamp', () => {
  runAs({ isPackaged: true });
  expect([getBuildIdentity(), isOfficialReleaseBuild()]).toEqual(['custom', false]);
  setHost({ ...host(), resourcesDir: shop.dataDir });
  const commit = 'AB'.repeat(20);
  const stamped = (changes: object) => {
    const stamp = { schema_version: 1, build_id: commit, source_commit: commit, official_release: true, ...changes };
    writeFileSync(join(shop.dataDir, 'build-identity.json'), JSON.stringify(stamp));
    return [getBuildIdentity(), isOfficialReleaseBuild()];
  };
  expect(stamped({})).toEqual([commit, true]);
  expect(stamped({ source_commit: null, official_release: 'true' })).toEqual(['unknown', false]);
});
