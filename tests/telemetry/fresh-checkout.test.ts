import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';
import { line, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { setupRequest } from '../support/shop.ts';

/**
 * Notes every request and connection that the process begins, and lets no request out. The test switch is taken away
 * at the first listener: mDNS has been ruled out by then, and the links have not started yet.
 */
const recorder = (file: string) => `
  import { appendFileSync } from 'node:fs';
  import { Server, Socket } from 'node:net';
  const note = (line) => appendFileSync(${JSON.stringify(file)}, line + '\\n');
  appendFileSync(${JSON.stringify(file)}, '');
  globalThis.fetch = async (url) => { note(url); throw new Error('No network'); };
  const connect = Socket.prototype.connect;
  Socket.prototype.connect = function (...args) {
    const { host, port } = args.flat()[0];
    if (port) note(host + ':' + port);
    return connect.apply(this, args);
  };
  const listen = Server.prototype.listen;
  Server.prototype.listen = function (...args) {
    delete process.env.MIREL_E2E_SKIP_OPTIONAL_NETWORK;
    return listen.apply(this, args);
  };
`;

it('contacts none of the maker’s services, however much the owner shares', { timeout: 120_000 }, async () => {
  const folder = emptyFolder();
  const record = join(folder, 'contacts.txt');
  const options = ['--import', `data:text/javascript,${encodeURIComponent(recorder(record))}`];
  const env = { NODE_ENV: '', CI: '', MIREL_TELEMETRY_DEV: '1', MIREL_POSTHOG_DEV: '1' };
  const register = launch(folder, env, options);
  const { main } = await register.ready();
  await main.post('/api/auth/setup/initialize', setupRequest({ product_analytics_level: 'full' })).ok();
  const owner = await signInOwner(register);
  for (const key of ['diagnostics_consent', 'diagnostics_transmission_enabled', 'split_checks_enabled']) {
    await owner.put(`/api/settings/${key}`, { value: true }).ok();
  }
  await openShift(owner);
  await sell(owner, [line(await addProduct(owner))]);
  await owner.post('/api/settings/cloud/test');
  await owner.post('/api/support-ticket', { subject: 'Printer', message: 'It is silent' }).ok();
  await owner.put('/api/support-snapshot/consent', { granted: true }).ok();
  expect((await owner.post('/api/support-remote/pair', { code: 'ABCD2345' })).status).toBe(409);
  register.child.kill('SIGTERM');
  expect(await register.exitCode).toBe(0);

  // Only a start finds the consents given, and so has a launch, a ping and a waiting ticket to send.
  const restarted = launch(folder, env, options);
  const again = await signInOwner(restarted);
  expect((await again.get('/api/settings/product-analytics').ok()).level).toBe('full');
  restarted.child.kill('SIGTERM');
  expect(await restarted.exitCode).toBe(0);
  expect(readFileSync(record, 'utf8')).toBe('');
});
