/*
 * Sends one event full of forbidden values through the gate at three sharing levels, then tests
 * the rules for messages, script files, page paths and screen views on their own. The forbidden
 * values carry the word LEAK, so a single search of the serialized result covers the keys and the
 * nested objects at once. A new forbidden value needs that word too, or the search will not notice
 * it.
 */
import { describe, expect, it } from 'vitest';
import { redactExceptionMessage } from './exceptions.ts';
import { projectRelativeFile, scrubPathname } from './paths.ts';
import { createScreenViewThrottle, SCREEN_VIEW_WINDOW_MS, screenKey } from './screen-views.ts';
import { scrubPostHogEvent } from './scrub.ts';

/**
 * The three levels differ only in the sharing flags. Exceptions stay allowed in all of them, which
 * is why $exception is expected to pass even at off.
 */
const FULL = { telemetryEnabled: true, accountLinked: true, allowExceptions: true };
const ANONYMOUS = { ...FULL, accountLinked: false };
const OFF = { ...ANONYMOUS, telemetryEnabled: false };
const DEVICE = '0123456789abcdef';
const STORE = 'fedcba9876543210';

/**
 * The values fail for different reasons: staff_ref is not hexadecimal, feature has an at sign,
 * action has six digits in a row, and language is not a text. The store and device references are
 * well formed, so only the sharing level can remove them.
 */
const HOSTILE = {
  customer_name: 'LEAK',
  email: 'owner@shop.example',
  store_ref: STORE,
  install_ref: DEVICE,
  staff_ref: 'LEAK',
  feature: 'LEAK@x',
  action: 'LEAK 123456',
  language: { name: 'LEAK' },
  $ip: 'LEAK',
  $current_url: 'http://LEAK/orders/12345?LEAK#LEAK',
  distinct_id: `inst_${DEVICE}`,
  alias: `inst_${DEVICE}`,
  capture_point: 'uncaughtException',
  http_route: 'LEAK',
  $set: { email: 'owner@shop.example', store_ref: STORE, name: 'LEAK' },
  $exception_list: [
    {
      type: 'LEAK !',
      value: 'No "LEAK"\nLEAK',
      stacktrace: {
        frames: [
          { filename: '/home/LEAK/dist/a.js', lineno: '7', context_line: 'LEAK' },
          { filename: '/LEAK.js', lineno: 1 },
        ],
      },
    },
  ],
};
const hostile = (event: unknown) => ({ event, properties: HOSTILE, $set_once: { name: 'LEAK' }, $unset: ['LEAK'] });

describe('events', () => {
  it.each([
    ['$create_alias', true, false, false],
    ['$identify', true, true, true],
    ['$set', true, true, true],
    ['$exception', true, true, true],
    ['$pageview', true, true, false],
    ['feature_used', true, true, false],
    ['$autocapture', false, false, false],
    [7, false, false, false],
  ])('%s passes at full: %s, anonymous: %s, off: %s', (name, ...passes) => {
    // The results follow the order of the levels, so index 2 below is "off".
    const sent = [FULL, ANONYMOUS, OFF].map((level) => scrubPostHogEvent(hostile(name), level));
    expect(sent.map(Boolean)).toEqual(passes);
    expect(JSON.stringify(sent)).not.toContain('LEAK');
    expect(JSON.stringify(sent.slice(1))).not.toMatch(new RegExp(`owner@|${STORE}`));
    expect(JSON.stringify(sent[2])).not.toContain('_ref');
    // An account id at the top of the event must stop it whatever its name, even though the ids in
    // the properties belong to a device.
    expect(scrubPostHogEvent({ ...hostile(name), distinctId: `acct_${STORE}` }, ANONYMOUS)).toBeNull();
  });

  it('keeps what is listed', () => {
    expect(scrubPostHogEvent(hostile('$identify'), FULL)?.properties.$set).toEqual({
      email: 'owner@shop.example',
      store_ref: STORE,
    });
    // There is no $pathname here, so the path comes from $current_url: the host, query and
    // fragment go, and 12345 becomes :id.
    expect(scrubPostHogEvent(hostile('$pageview'), FULL)?.properties.$pathname).toBe('/orders/:id');
    expect(scrubPostHogEvent(hostile('$exception'), OFF)?.properties.$exception_list).toEqual([
      {
        type: 'Error',
        value: 'No "<redacted>"',
        stacktrace: { type: 'raw', frames: [{ filename: 'dist/a.js', lineno: 7 }] },
      },
    ]);
  });

  it('drops an exception without consent or from an unknown place', () => {
    expect(scrubPostHogEvent(hostile('$exception'), { ...FULL, allowExceptions: false })).toBeNull();
    const options = { ...FULL, defaultCapturePoint: 'renderer-autocapture' } as const;
    // The default fills in for a missing capture point only; the unknown "x" is refused despite
    // it.
    expect(scrubPostHogEvent({ event: '$exception', properties: { capture_point: 'x' } }, options)).toBeNull();
    expect(scrubPostHogEvent({ event: '$exception' }, options)?.properties.$exception_type).toBe('Error');
  });
});

it.each([
  ['To a@b.cd at https://x.example/p?q for “Ana” or `Bo`', 'To <email> at <url> for "<redacted>" or "<redacted>"'],
  ["reading 'total' of 'Ana Lee'", "reading 'total' of '<redacted>'"],
  ['call +1 (555) 010-2030 at table 42', 'call <n> at table 42'],
  ['x'.repeat(400), `${'x'.repeat(300)}…`],
])('redacts message %#', (message, expected) => {
  expect(redactExceptionMessage(message)).toBe(expected);
});

// The folder "main" in the second path is a project marker too, but the last marker wins, so the
// result starts at "frontend/src/". The fifth path is refused although it contains "dist/",
// because a bundled source must lie under "src/" or "frontend/".
it.each([
  ['C:\\Users\\Ana\\resources\\app.asar\\dist\\server.js', 'dist/server.js'],
  ['file:///home/main/app/frontend/src/a.tsx?x', 'frontend/src/a.tsx'],
  ['http://localhost:3001/_next/static/a.js?v=1', '_next/static/a.js'],
  ['rsc://React/Server/webpack-internal:///(rsc)/./src/a.tsx?3', 'frontend/src/a.tsx'],
  ['webpack-internal:///./other/dist/a.js', undefined],
  ['/app/node_modules/x/dist/a.js', undefined],
  ['node:internal/main/run', undefined],
  ['/app/dist/../secret.js', undefined],
])('places %s', (file, expected) => {
  expect(projectRelativeFile(file)).toBe(expected);
});

it('takes the ids out of a path', () => {
  const paths = ['/orders/42', '/c/aaaaaaaa-bbbb-cccc-dddd-eeeeeeeeeeee/a@b', 'https://x.example', 'orders', '/a b'];
  // The 42 stays because a segment needs three digits in a row to count as an id.
  expect(paths.map(scrubPathname)).toEqual(['/orders/42', '/c/:id/:id', '/', undefined, undefined]);
});

it('folds the repeated views of a screen into its next one', () => {
  const view = createScreenViewThrottle();
  // The second A directly follows the first and is not counted. The later A and B fall within the
  // window and are each folded once, hence the 1 below.
  expect([...'AABAB'].map((screen) => view(screen, 0).send)).toEqual([true, false, true, false, false]);
  expect(view('A', SCREEN_VIEW_WINDOW_MS)).toEqual({ send: true, repeatViews: 1 });
  expect([screenKey('/settings', 'printers'), screenKey('/settings/', 'Printers'), screenKey('/pos', 'a')]).toEqual([
    '/settings/?tab=printers',
    '/settings/',
    '/pos/',
  ]);
});
