import { Server } from 'node:net';
import { expect, it, vi } from 'vitest';
import { checkTaxPackUpdatesOnStartup } from '../../src/shop/tax/updates.ts';
import { addCustomer } from '../support/customers.ts';
import { createMenu } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { fenceNetwork } from './network-fence.ts';

const TWO_DAYS_MS = 48 * 3_600_000;

const attempts = fenceNetwork();

// The services arm their timers at start-up, so the timers are taken over before it.
vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });

// The test switch would silence the links. At the first listener it has ruled out mDNS, and no link has started yet.
const { listen } = Server.prototype;
vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server, ...args: unknown[]) {
  vi.stubEnv('MIREL_E2E_SKIP_OPTIONAL_NETWORK', undefined);
  return Reflect.apply(listen, this, args);
});

const shop = useShop({ env: { NODE_ENV: '', CI: '' } });

it('contacts nothing outside the machine while it is set up, sells, closes and idles for two days', async () => {
  await checkTaxPackUpdatesOnStartup();
  const menu = await createMenu(shop.owner);
  const customer = await addCustomer(shop.owner, { phone: '+12125550123' });
  await openShift(shop.owner);
  await sell(shop.owner, [line(menu.cake, 18)], { customer_id: customer.id });
  await shop.owner.post('/api/orders', { type: 'takeaway', items: [] });
  await closeShift(shop.owner);
  await closeDay(shop.owner, 9000);

  expect(vi.getTimerCount()).toBeGreaterThan(0);
  await vi.advanceTimersByTimeAsync(TWO_DAYS_MS);
  expect(attempts).toEqual([]);

  // The fence does see what tries to leave.
  await expect(fetch('https://outside.invalid/')).rejects.toThrow();
  expect(attempts).toEqual(['outside.invalid']);
}, 120_000);
