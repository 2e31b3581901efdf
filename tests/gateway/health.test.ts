import { expect, it } from 'vitest';
import { useRegister } from '../support/register.ts';

// npm tells what it runs the version in package.json.
const register = useRegister({ env: { npm_package_version: '' } });

it.each([
  ['server', { db: 'ok', service: 'Mirel Local API', version: '2.4.7' }],
  ['kds', { service: 'Mirel KDS Server', version: '1.0.0' }],
  ['serverApp', { service: 'Mirel Server App', version: '1.0.0' }],
] as const)('the %s listener reports its health without a token', async (listener, expected) => {
  const health = await register.on(listener).get('/api/health').ok();
  expect(health).toEqual({ status: 'ok', ...expected, timestamp: '2026-03-10T12:00:00.000Z' });
});
