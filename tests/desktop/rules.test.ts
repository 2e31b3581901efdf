/*
 * Checks decisions of the desktop code that need no running app, mostly as tables of inputs and
 * expected results. Everything a decision depends on is passed in, including the current time.
 */
import { expect, it } from 'vitest';
import { logTail } from '../../src/desktop/bridge/log-tail.ts';
import { classifyUpdateError, prereleaseChannelOf, resolveUpdateChannel } from '../../src/desktop/updates/states.ts';
import { resolveTitleBarMode } from '../../src/desktop/windows/title-bar.ts';

// The phase decides what a 404 means. The number must stand alone, so 4040 does not match, and the
// word order in 'network request timeout' matters. A bare code without a message is enough.
it.each([
  [{ code: 'ECONNRESET', message: 'reset' }, 'download', 'offline/unknown'],
  [new Error('net::ERR_INTERNET_DISCONNECTED'), 'check', 'offline/unknown'],
  ['network request timeout', 'check', 'offline/unknown'],
  ['timeout of network', 'check', 'check-failed/unknown'],
  ['HTTP 404', 'check', 'check-failed/manifest-missing'],
  ['HTTP 404', 'download', 'check-failed/download-failed'],
  ['port 4040', 'check', 'check-failed/unknown'],
  ['app-update.yml: No such file', 'check', 'check-failed/manifest-missing'],
  [{ code: 'ENOENT' }, 'check', 'check-failed/manifest-missing'],
] as const)('classifies the update error %j in phase %s as %s', (error, phase, expected) => {
  const { status, reason } = classifyUpdateError(error, phase);
  expect(`${status}/${reason}`).toBe(expected);
});

// Stepping back needs both a beta version and the opt-in. Text after a plus sign is build
// metadata, so '+build-beta' is no prerelease.
it.each([
  ['2.3.0-beta.4', true, true],
  ['2.3.0-beta.4', false, false],
  ['2.3.0-rc.1', true, false],
  ['2.3.0+build-beta', true, false],
])('version %s with beta opt-in %s may step back: %s', (version, optIn, allowed) => {
  expect(resolveUpdateChannel(prereleaseChannelOf(version), optIn).allowDowngrade).toBe(allowed);
});

// Windows needs major version 33. A version with two parts or a leading zero is not accepted as
// valid, while macOS gets the overlay even at 1.0.0.
it.each([
  ['win32', '32.9.0', 'html-fallback'],
  ['win32', '33.0.0', 'native-overlay'],
  ['linux', '45.0.0-beta.1+x', 'native-overlay'],
  ['linux', '45.0', 'html-fallback'],
  ['linux', '045.0.0', 'html-fallback'],
  ['darwin', '1.0.0', 'native-overlay'],
  ['freebsd', '45.0.0', 'html-fallback'],
])('the title bar on %s with Electron %s is %s', (platform, version, mode) => {
  expect(resolveTitleBarMode({ platform, version, canSetOverlay: true })).toBe(mode);
});

it('cuts the log to its last week and its last 200,000 bytes', () => {
  // Months count from zero, so this is noon on 10 March and the week begins on 3 March. The
  // unstamped second line of an entry goes with the line above it.
  const now = new Date(2026, 2, 10, 12).getTime();
  const old = '[2026-03-02 12:00:00.000] [info] old\n  at its stack';
  const recent = '[2026-03-09 12:00:00.000] [info] recent\n  at its stack';

  expect(logTail(`${old}\n${recent}`, now)).toEqual({ text: recent, truncated: true });
  // When every entry is too old, the log is kept whole, not emptied.
  expect(logTail(old, now)).toEqual({ text: old, truncated: false });
  // Each é takes two bytes. The last 200,000 bytes are '!', 99,999 whole letters and half of
  // another, which decodes to the replacement character.
  expect(logTail(`${recent}${'é'.repeat(100_000)}!`, now)).toEqual({
    text: `\ufffd${'é'.repeat(99_999)}!`,
    truncated: true,
  });
});
