/*
 * Pins which server addresses are accepted and how call paths and the relay path are joined to
 * them.
 */
import { expect, it } from 'vitest';
import { endpoint, normalizeServerUrl, relayEndpoint } from './addresses.ts';

// The host must match whole, so `localhost.example` fails; `example` already throws in `new URL`.
it('admits plain HTTP on this machine only', () => {
  expect(normalizeServerUrl(' http://[::1]:8080// ')).toBe('http://[::1]:8080');
  for (const url of ['http://localhost.example', 'ws://localhost', 'example'])
    expect(() => normalizeServerUrl(url)).toThrow();
});

// The third path lacks a leading `/api/`, so it is prefixed before its doubled slash collapses.
it.each([
  ['https://a.example/api', '/api/pos/events', 'https://a.example/api/pos/events'],
  ['https://a.example/base', '/api/pos/commands?limit=5', 'https://a.example/base/api/pos/commands?limit=5'],
  ['https://a.example', '//pos//heartbeat', 'https://a.example/api/pos/heartbeat'],
])('joins %s and %s', (base, path, expected) => {
  expect(endpoint(base, path).href).toBe(expected);
});

it('does not fold a base path for the relay', () => {
  expect(relayEndpoint('https://a.example/api')).toBe('wss://a.example/api/api/pos/relay');
});
