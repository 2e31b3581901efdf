import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, it, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { restoreBackup } from '../../src/backup/restore/restore.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { sql } from '../../src/db/sql.ts';
import { runScheduledAutomationSweep } from '../../src/links/whatsapp/automation/sweep.ts';
import { runRead, stopReaders } from '../../src/reads/pool.ts';
import type { Json } from '../support/client.ts';
import { clock, until } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { addProduct } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { AIDA, BEK, idle, useWhatsApp } from './stand-in.ts';

vi.mock('../../src/reads/pool.ts', { spy: true });

const pool = await vi.importActual<typeof import('../../src/reads/pool.ts')>('../../src/reads/pool.ts');

const CLEO = '+12125550103';
const DORA = '+12125550104';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

let guests: Json[];

beforeEach(async () => {
  await whatsApp.link();
  await whatsApp.automate({ id: 'winback' });
  const tea = await addProduct(shop.owner);
  guests = [];
  for (const phone of [AIDA, BEK, CLEO]) {
    clock.advance({ minutes: 1 });
    const guest = await addCustomer(shop.owner, { phone });
    await sell(shop.owner, [line(tea)], { customer_id: guest.id });
    whatsApp.receive(phone, 'Hello');
    guests.push(guest);
  }
  await idle();
  // Past the quiet hours.
  clock.advance({ days: 15, hours: 2 });
});

const sweep = () => shop.owner.post('/api/whatsapp/automation/run-sweep');
const broadcast = (fields = {}) =>
  shop.owner.post('/api/whatsapp/automation/broadcast', { template_id: 'winback', ...fields });
const backupPath = () => join(shop.dataDir, 'earlier.db');
const recipients = () => whatsApp.sent.map(({ to }) => to);

/** Lets the next long read take its snapshot, and gives what waits for that and what lets the read go on. */
function holdNextRead() {
  let resume = () => {};
  const begun = new Promise<void>((begin) => {
    vi.mocked(runRead).mockImplementationOnce((prepare, signal) => {
      const prepareLater = async () => {
        begin();
        await new Promise<void>((resolve) => {
          resume = resolve;
        });
        return prepare();
      };
      return pool.runRead(prepareLater, signal);
    });
  });
  return { begun, resume: () => resume() };
}

it('reminds the latest visitor first, as the customers and the rule are once they have been found', async () => {
  const { begun, resume } = holdNextRead();
  const replies = [sweep(), sweep()];
  await begun;
  whatsApp.receive(BEK, 'stop');
  await shop.owner.put(`/api/customers/${guests[2]?.id}`, { phone: DORA }).ok();
  resume();
  for (const reply of replies) expect((await reply.ok()).winbackSent).toBe(2);
  expect(recipients()).toEqual([DORA, AIDA]);

  clock.advance({ days: 15 });
  const next = holdNextRead();
  const reply = sweep();
  await next.begun;
  await whatsApp.automate({ id: 'winback', enabled: false });
  next.resume();
  expect((await reply.ok()).winbackSent).toBe(0);
});

it('lets the tills in between customers who cannot be written to', async () => {
  sql("UPDATE customers SET phone = '12' || rowid").run();
  vi.mocked(runRead).mockResolvedValueOnce(guests.map(({ id }) => id));
  const over = vi.fn();
  const running = runScheduledAutomationSweep().then(over);
  await nextTurn();
  expect(over).not.toHaveBeenCalled();
  await running;
  expect(over).toHaveBeenCalledWith(expect.objectContaining({ winbackSent: 0 }));
});

it('starts no second broadcast while the first is looking for its audience', async () => {
  const { begun, resume } = holdNextRead();
  const first = broadcast();
  await begun;
  expect(await broadcast()).toMatchObject({ status: 409, body: { reason: 'broadcast_running' } });
  expect((await broadcast({ dry_run: true, min_visits: 1, inactive_days: 15 }).ok()).queued).toBe(3);
  await createBackup(backupPath());
  await shop.owner.delete(`/api/customers/${guests[2]?.id}`).ok();
  resume();
  expect(await first.ok()).toMatchObject({ matched: 2, queued: 2 });
  await idle();
  expect(recipients()).toEqual([BEK, AIDA]);
});

it('gives up for a restore, and can be started again afterwards', async () => {
  await createBackup(backupPath());
  for (const start of [sweep, broadcast]) {
    // A new one takes long enough to start.
    await stopReaders();
    vi.mocked(runRead).mockClear();
    const reply = start();
    await until(() => vi.mocked(runRead).mock.calls.length > 0);
    await withDatabaseMaintenanceLock((signal) => restoreBackup(backupPath(), true, signal));
    expect(await reply).toMatchObject({ status: 503, body: { error: 'Database maintenance in progress' } });
    expect(whatsApp.sent).toEqual([]);
  }
  expect((await sweep().ok()).winbackSent).toBe(3);
  expect((await broadcast().ok()).queued).toBe(3);
});
