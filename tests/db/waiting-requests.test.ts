import { setTimeout as delay } from 'node:timers/promises';
import bcrypt from 'bcrypt';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { PUBLIC_INTERNET } from '../../src/platform/pinned-https.ts';
import { addProduct } from '../support/menu.ts';
import { rowsOf } from '../support/rows.ts';
import { line, sell } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';

vi.mock('../../src/shop/tax/feed/release-feed.ts', async (original) => ({
  ...(await original<object>()),
  RELEASES_API_URL: 'https://feed.example.invalid/repos/maker/packs/releases',
}));

const shop = useShop({ env: { MIREL_MATRIX_OFFLINE: '0', PELLIC_CLOUD_URL: 'https://cloud.example.invalid' } });

/** Resolves, once the register waits for a host outside, to the function that ends the wait with a failure. */
function loseTheInternet(): Promise<() => void> {
  const platformFetch = fetch;
  const lost = new AbortController();
  return new Promise((asked) => {
    const hang = () =>
      new Promise<never>((_, reject) => {
        lost.signal.addEventListener('abort', () => reject(new TypeError('fetch failed')));
        asked(() => lost.abort());
      });
    const fetched = vi
      .spyOn(globalThis, 'fetch')
      .mockImplementation((url, init) =>
        String(url).startsWith(shop.owner.origin) ? platformFetch(url, init) : hang(),
      );
    const resolver = { resolve4: hang, resolve6: hang, cancel() {} };
    const lookedUp = vi.spyOn(PUBLIC_INTERNET, 'createResolver').mockReturnValue(resolver);
    onTestFinished(() => {
      lost.abort();
      fetched.mockRestore();
      lookedUp.mockRestore();
    });
  });
}

it.each([
  ['POST', '/api/products/fetch-url', { url: 'https://pictures.example.invalid/soup.png' }],
  ['PUT', '/api/wallet-card', { url: 'https://cards.example.invalid', key: 'key' }],
  ['POST', '/api/support-remote/pair', { code: 'ABCD1234' }],
  ['GET', '/api/tax-packs/catalog', undefined],
  ['GET', '/api/tax-packs/updates', undefined],
  ['POST', '/api/tax-packs/ensure-country', { country: 'DE' }],
  ['POST', '/api/tax-packs/catalog/install', { pack_id: 'official-sample', version: '1.0.0' }],
])('keeps neither a backup nor a till waiting while no host answers %s %s', async (method, path, body) => {
  const waiting = loseTheInternet();
  const reply = shop.owner.call(method, path, body);
  const giveUp = await waiting;
  await createBackup();
  await shop.owner.get('/api/tables').ok();
  giveUp();
  expect((await reply).status).toBeGreaterThanOrEqual(400);
});

it('writes a refund before an import begins, though its till hung up while the PIN was compared', async () => {
  const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner))]);
  const refund = { bill_id: bill.id, amount: 1, method: 'cash' };
  const approval = { approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${await shop.owner.token()}` };
  const till = new AbortController();
  let refundsFound: Promise<number> | undefined;
  const compared = vi.spyOn(bcrypt, 'compare').mockImplementationOnce(async () => {
    till.abort();
    refundsFound = withDatabaseMaintenanceLock(() => rowsOf('refunds').length);
    // By now the register knows that the till has gone.
    await delay(100);
    return true;
  });
  onTestFinished(() => void compared.mockRestore());
  const body = JSON.stringify({ ...refund, ...approval });
  const reply = fetch(`${shop.owner.origin}/api/refunds`, { method: 'POST', headers, body, signal: till.signal });
  await expect(reply).rejects.toThrow('aborted');
  expect(await refundsFound).toBe(1);
});
