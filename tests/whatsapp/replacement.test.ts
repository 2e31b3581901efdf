import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { initializeDatabase } from '../../src/backup/reset/commands.ts';
import { restoreBackup } from '../../src/backup/restore/restore.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { insertRow, sqlValue } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { runScheduledAutomationSweep } from '../../src/links/whatsapp/automation/sweep.ts';
import { recordMessageRow } from '../../src/links/whatsapp/messages.ts';
import { ignore } from '../../src/links/whatsapp/work.ts';
import { clock } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { addProduct } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { AIDA, BEK, idle, useWhatsApp } from './stand-in.ts';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

let runs = 0;

const backupPath = () => join(shop.dataDir, 'earlier.db');
const rowsWritten = () => sqlValue<number>('SELECT total_changes()').get();

async function addGuests() {
  const guests = [];
  for (const phone of [AIDA, BEK]) {
    guests.push(await addCustomer(shop.owner, { phone, birthday: '1990-03-10' }));
    whatsApp.receive(phone, 'Hello');
  }
  await idle();
  return guests;
}

async function sendReceipt() {
  await whatsApp.automate({ id: 'after_payment' }, { id: 'nth_visit', nthVisit: 1 });
  const [guest] = await addGuests();
  await sell(shop.owner, [line(await addProduct(shop.owner))], { customer_id: guest.id });
}

async function sendBroadcast() {
  await addGuests();
  await shop.owner.post('/api/whatsapp/automation/broadcast', { template_id: 'winback' }).ok();
}

async function sendGreetings() {
  await whatsApp.automate({ id: 'birthday' });
  await addGuests();
  runScheduledAutomationSweep().catch(ignore);
}

async function sendHeldMessages() {
  const held = { rule_key: 'stamp_progress', body: 'One more', not_before: now(), created_at: now() };
  for (const phone_e164 of [AIDA, BEK]) insertRow('whatsapp_deferred_sends', { ...held, phone_e164 });
  runScheduledAutomationSweep().catch(ignore);
}

async function sendZReport() {
  await whatsApp.automate({ id: 'z_report_day_close', recipientPhone: AIDA });
  await closeDay(shop.owner);
}

describe.each([
  ['the messages for a paid bill', sendReceipt, 2],
  ['a broadcast', sendBroadcast, 2],
  ['a sweep', sendGreetings, 2],
  ['the messages held over night', sendHeldMessages, 2],
  ['a Z report', sendZReport, 1],
])('%s under way', (_work, start, messages) => {
  /** Runs the maintenance while the first message is with the socket, and gives what lets the socket return. */
  async function interruptWith(maintain: () => Promise<unknown>): Promise<() => Promise<void>> {
    await whatsApp.link();
    // Past the quiet hours, and never the same instant twice: a wipe names a file after it.
    clock.advance({ hours: 2, seconds: ++runs });
    await createBackup(backupPath());
    const paused = new Promise<() => void>((reached) => {
      whatsApp.beforeSend = () => new Promise<void>((resume) => reached(resume));
    });
    await start();
    const resume = await paused;
    whatsApp.beforeSend = ignore;
    await maintain();
    return () => {
      resume();
      return idle();
    };
  }

  it.each([
    ['wiped', () => initializeDatabase()],
    ['restored', () => withDatabaseMaintenanceLock((signal) => restoreBackup(backupPath(), true, signal))],
  ])('writes nothing into a database that was %s meanwhile', async (_how, replace) => {
    const finish = await interruptWith(replace);
    // These take the ids that the work still knows.
    for (let i = 0; i < 3; i++)
      recordMessageRow({ phone_e164: BEK, direction: 'outbound', kind: 'manual_reply', status: 'queued', body: 'New' });
    const before = rowsWritten();
    await finish();
    expect([rowsWritten(), whatsApp.sent.length]).toEqual([before, 1]);
  });

  it('goes on after a backup', async () => {
    const finish = await interruptWith(() => createBackup(backupPath()));
    await finish();
    const handedOver = "SELECT COUNT(*) FROM whatsapp_messages WHERE external_message_id LIKE 'sent-%'";
    expect(sqlValue(handedOver).get()).toBe(messages);
  });
});
