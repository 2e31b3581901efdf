/*
 * Drives the support snapshot sender end to end: calls to the shop's API change consent and data,
 * a loopback HTTP peer plays the cloud, and the tests compare what was posted with the state the
 * sender keeps. That state, with the next due time, the revision and the last error, lies in a
 * JSON file in the data folder and is removed after each test so that nothing carries over.
 * startCloud alone leaves the sender to start by itself, whereas cloudByHand calls runByHand
 * first, so that the test decides when a run happens. Due times are measured against a clock that
 * the tests move. The last two tables check contact masking and bonus notes as plain functions.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { setSupportConsent } from '../../src/links/support/snapshot/consent.ts';
import { maskContacts } from '../../src/links/support/snapshot/masking.ts';
import { bonusNoteFor } from '../../src/links/support/snapshot/pay.ts';
import { supportSnapshotSender } from '../../src/links/support/snapshot/sender.ts';
import { readState } from '../../src/links/support/snapshot/state.ts';
import { backUp, restore, useBackupShop } from '../support/backup.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { addExpense } from '../support/expenses.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { addProduct } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { runByHand } from '../telegram/bot-api.ts';

const shop = useBackupShop();
const API = '/api/support-snapshot';

const stateFile = () => join(shop.dataDir, 'support-snapshot.json');
const consent = (granted: boolean) => shop.owner.put(`${API}/consent`, { granted }).ok();
const status = () => shop.owner.get(API).ok();
/**
 * Zero or less means that a delivery is already due.
 */
const secondsToWait = () => (readState().next_attempt_at - Date.now()) / 1000;

afterEach(() => {
  vi.unstubAllEnvs();
  // One test puts a directory at this path, hence recursive; force covers a test that leaves
  // nothing there.
  rmSync(stateFile(), { force: true, recursive: true });
});

/**
 * Each request takes one entry from both queues. A function in duringDelivery finishes before the
 * reply goes out, so the sender is still waiting for its answer while it runs. An empty refusals
 * queue means status 200, so a test lists only the failures it wants.
 */
async function startCloud() {
  const refusals: [status: number, error?: string][] = [];
  const duringDelivery: (() => Promise<unknown>)[] = [];
  const { origin, requests } = await startHttpPeer(async (_, res) => {
    await duringDelivery.shift()?.();
    const [status, error] = refusals.shift() ?? [200];
    res.statusCode = status;
    return { error };
  });
  vi.stubEnv('PELLIC_CLOUD_URL', origin);
  /** One run of the sender, and what it posted. */
  async function run(): Promise<Json> {
    // The count taken before the run picks out the first request the run makes. If it makes none,
    // the missing body becomes the text "null" and parses to null, so a null result means that
    // nothing was posted.
    const from = requests.length;
    await supportSnapshotSender.runOnce();
    return JSON.parse(String(requests[from]?.body ?? null));
  }
  return { refusals, duringDelivery, requests, run };
}

async function cloudByHand() {
  await runByHand(supportSnapshotSender);
  return startCloud();
}

it('sends the shop at once on consent, without its customers, contacts or notes', async () => {
  const { owner } = shop;
  await owner.put(`/api/payroll/rates/${owner.id}`, { hourly_rate_cents: 1200, sales_bps: 0 }).ok();
  // One sale against a minimum of three bills leads to the too_few_bills note expected below.
  await owner.put('/api/payroll/bonus-rule', { min_bills: 3, tiers: [{ min_avg_cents: 100, bonus_cents: 50 }] }).ok();
  const shift = await openShift(owner);
  const customer = await addCustomer(owner, { name: 'SECRET Guest' });
  await sell(owner, [line(await addProduct(owner, { name: 'Bun', price: 4 }))], { customer_id: customer.id });
  // The phone number and the mail address must be masked, while the room number, also digits, must
  // survive.
  const description = 'Call +1 (212) 555-0199 or SECRET@mail.test in room 12345';
  await addExpense(owner, 900, 'Rent', { description, payee: 'SECRET payee', notes: 'SECRET note' });
  clock.advance({ minutes: 30 });
  await closeShift(owner, undefined, { notes: 'SECRET shift' });
  // Sixty paid minutes at 1200 cents an hour make the 1200 cents expected in payroll, although the
  // clock moves only 30 minutes during the shift.
  await owner.put(`/api/payroll/shifts/${shift.id}/adjustment`, { paid_minutes: 60, note: 'SECRET why' }).ok();
  await closeDay(owner, 400, { notes: 'SECRET day' });

  const cloud = await startCloud();
  // Nothing here calls runOnce: the consent itself has to set off the delivery, which is why the
  // status is polled.
  await consent(true);
  await expect
    .poll(status, { timeout: 10_000 })
    .toMatchObject({ pending: false, last_sent_at: '2026-03-10T12:30:00.000Z' });
  const [request] = cloud.requests;
  // The planted names and notes all contain SECRET, so one word finds them. The rest looks for a
  // mail address, the end of the phone number, the prefix of a bcrypt hash and the word jwt.
  expect(String(request?.body)).not.toMatch(/SECRET|@|0199|\$2b\$|jwt/);
  expect(readFileSync(stateFile(), 'utf8')).not.toContain(request?.headers['x-pellic-device-key']);
  const bonus_note = { code: 'too_few_bills', bills: 1, min_bills: 3 };
  // toMatchObject ignores extra object fields but compares array lengths, so there must be exactly
  // two closures, one shift and one product. The payroll window starts 30 days before today.
  expect(JSON.parse(String(request?.body)).snapshot).toMatchObject({
    reasons: ['consent'],
    store: { today: '2026-03-10', settings: { business_name: 'Corner Café' } },
    staff: [{ name: 'Olive Owner', hourly_rate_cents: 1200, rate_history: [{ hourly_rate_cents: 1200 }] }],
    payroll: { start_date: '2026-02-08', employees: [{ total_cents: 1200, shifts: [{ bonus_note }] }] },
    shifts: [{ status: 'closed' }],
    closures: [
      { scope: 'session', day_profit: null },
      { scope: 'day', net_collected_cents: 400, day_profit: { expenses_cents: 900 } },
    ],
    catalog: { products: [{ name: 'Bun', price: 4 }], product_count: 1 },
    expenses: [{ description: 'Call [номер скрыт] or [почта скрыта] in room 12345', amount_minor: 900 }],
    diagnostics: { orders_total: 1, support_tickets_waiting: 0 },
  });
});

it("sends 250 old closes over three periodic deliveries, and the last week's each time", async () => {
  const cloud = await cloudByHand();
  await closeDay(shop.owner);
  // One list serves both INSERT and SELECT, so the columns line up. The copies take even
  // created_at from row 1, which leaves business_date to make them old.
  const copied = `scope, period_start, period_end, opening_float_cents, expected_cash_cents, counted_cash_cents, variance_cents,
    gross_collected_cents, refunded_cents, net_collected_cents, bill_count, refund_count, closed_by, created_at, day_profit_json`;
  // n runs from 1 to 249, which gives z_number 2 to 250 and dates from 2025-01-02 to 2025-09-07.
  for (let n = 1; n < 250; n++) {
    sql(`INSERT INTO cash_closures (business_date, z_number, ${copied})
      SELECT date('2025-01-01', ?), ?, ${copied} FROM cash_closures WHERE id = 1`).run(`+${n} days`, n + 1);
  }
  await consent(true);
  const deliveries = [];
  for (let n = 0; n < 3; n++) {
    const { closures, reasons } = (await cloud.run()).snapshot;
    deliveries.push([reasons[0], closures.length, closures[0].id, closures.at(-1).id]);
    // The period is six hours: a run one minute short of it posts nothing.
    clock.advance({ hours: 5, minutes: 59 });
    expect(await cloud.run()).toBeNull();
    clock.advance({ minutes: 1 });
  }
  // Each delivery takes up to 120 unsent closes and adds the recent one, row 1. The first batch
  // already contains row 1, the second is rows 121 to 240 plus row 1, which makes 121, and the
  // third is the last 10 plus row 1.
  expect(deliveries).toEqual([
    ['consent', 120, 1, 120],
    ['periodic', 121, 1, 240],
    ['periodic', 11, 1, 250],
  ]);
});

it('erases on withdrawal and sends nothing after, even when an older backup is restored', async () => {
  const cloud = await cloudByHand();
  expect((await consent(false)).erase_pending).toBe(false);
  await consent(true);
  await cloud.run();
  // Taken while consent was granted, so the restore below puts back a database from before the
  // withdrawal.
  const backup = await backUp(shop);
  expect(await consent(false)).toMatchObject({ erase_pending: true, last_sent_at: null });
  expect(await cloud.run()).toEqual({ kind: 'erase' });

  expect((await restore(shop, backup)).status).toBe(200);
  // A day is well past the six-hour period, so the empty run cannot be put down to waiting.
  clock.advance({ days: 1 });
  expect(await cloud.run()).toBeNull();
  expect(await status()).toMatchObject({ consent: 'declined', erase_pending: false });
  // An unreadable state cannot tell whether the erase went out, so it is posted once more.
  writeFileSync(stateFile(), '{broken');
  expect(await cloud.run()).toEqual({ kind: 'erase' });
});

it('stores no withdrawal whose erase could not be noted', async () => {
  await cloudByHand();
  await consent(true);
  rmSync(stateFile());
  // A directory at this path makes writing the state fail. The withdrawal must then fail as a
  // whole, or consent would read as declined with no erase due.
  mkdirSync(stateFile());
  expect((await shop.owner.put(`${API}/consent`, { granted: false })).status).toBe(500);
  expect((await status()).consent).toBe('granted');
});

it('does not post a snapshot whose consent was withdrawn while it was being built', async () => {
  const cloud = await cloudByHand();
  await consent(true);
  const building = cloud.run();
  // The run has been started but not awaited. Calling the function directly, not through the API,
  // places the withdrawal before the run can resume.
  setSupportConsent(false, shop.owner.id);
  expect(await building).toBeNull();
  expect(await cloud.run()).toEqual({ kind: 'erase' });
});

it('puts a delivery off after each change, and keeps one that is marked in flight', async () => {
  const cloud = await cloudByHand();
  await addProduct(shop.owner, { name: 'Before consent' });
  expect(readState().revision).toBe(0);
  await consent(true);
  // This change arrives while the first delivery awaits its reply, so success must not clear it.
  // The next run posts without any wait and still names the consent reason beside the new one.
  cloud.duringDelivery.push(() => addProduct(shop.owner, { name: 'In flight' }));
  await cloud.run();
  expect((await cloud.run()).snapshot.reasons).toEqual(['consent', 'catalog']);

  await addCustomer(shop.owner);
  expect((await status()).pending).toBe(false);
  await closeDay(shop.owner);
  expect(secondsToWait()).toBe(20);
  await shop.set({ business_name: 'Renamed' });
  // The later change moves the due time from 20 seconds to 120, and both reasons then travel in
  // one delivery.
  expect(secondsToWait()).toBe(120);
  expect(await cloud.run()).toBeNull();
  clock.advance({ minutes: 2 });
  expect((await cloud.run()).snapshot.reasons).toEqual(['day_close', 'settings']);
});

it('names each failure, backs off to an hour, and replaces a key that the cloud does not know', async () => {
  const cloud = await cloudByHand();
  await consent(true);
  cloud.refusals.push([403, 'key revoked'], [413], [429], [404], [500], [401, 'no'], [401, 'unknown device']);
  const seen = [];
  while (cloud.refusals.length > 0) {
    // The due time may already have passed, and the maximum keeps the clock from going backwards.
    // Every round has to post, since only a request shortens the queue that ends the loop.
    clock.set(Math.max(Date.now(), readState().next_attempt_at));
    await cloud.run();
    seen.push(`${readState().last_error_code} ${secondsToWait() / 60}`);
  }
  // The wait doubles from one minute with each failure in a row; the seventh would be 64 minutes
  // and is held at 60.
  expect(seen).toEqual(['revoked 1', 'too_large 2', 'other 4', 'refused 8', 'other 16', 'refused 32', 'refused 60']);
  expect((await status()).last_error).toBe('Pellic cloud answered 401: unknown device');
  await addProduct(shop.owner, { name: 'No sooner' });
  // A new change must not cut the back-off short.
  expect(secondsToWait()).toBe(3600);

  clock.advance({ hours: 1 });
  await cloud.run();
  const keys = cloud.requests.map((request) => request.headers['x-pellic-device-key']);
  // Seven requests share the first key, even after the 403 and the plain 401. Only the answer
  // "unknown device" makes the eighth use another.
  expect(keys.map((key) => key === keys[0])).toEqual([...Array(7).fill(true), false]);
  expect(await status()).toMatchObject({ last_error: null, pending: false });

  await consent(true);
  // Without this setting the snapshot cannot be built, and that failure has to be recorded
  // although no request is made.
  sql("DELETE FROM settings WHERE key = 'country'").run();
  expect(await cloud.run()).toBeNull();
  expect(readState()).toMatchObject({
    last_error: expect.stringMatching(/^snapshot not built: /),
    last_error_code: 'other',
  });
});

// In the second case the number straddles the cut. Masking first means the cut splits the
// placeholder; cutting first could leave digits too few to be recognised.
it.each([
  [' ', null],
  [`${'a'.repeat(110)} 8 912 345-67-89 more`, `${'a'.repeat(110)} [номер …`],
  [`${'a'.repeat(119)} tail`, `${'a'.repeat(119)} …`],
])('masks before it cuts: case %#', (text, masked) => expect(maskContacts(text)).toBe(masked));

it.each([
  [{ check_bonus_cents: 5, attendance_id: 1 }, { code: 'paid' }],
  [{ attendance_id: 1 }, { code: 'joined_shift' }],
  [{ opened_at: '2026-01-01' }, { code: 'no_rule' }],
  [{ opened_at: '2026-03-01' }, { code: 'rule_off' }],
  [{ avg_check_cents: 499 }, { code: 'avg_below', avg_check_cents: 499, needed_cents: 500 }],
  [{ is_open: true }, { code: 'open' }],
  [{}, { code: 'unexplained' }],
])('explains the bonus of %o', (changes, note) => {
  // The opening date picks the rule: January precedes both and gives no_rule, February falls under
  // the first, and March under the second, whose empty tiers mean rule_off.
  const rules = [
    { effective_from: '2026-02-01', rule: { min_bills: 2, tiers: [{ min_avg_cents: 500, bonus_cents: 50 }] } },
    { effective_from: '2026-03-01', rule: { min_bills: 2, tiers: [] } },
  ];
  // Unchanged, this shift just meets the February rule with 2 bills averaging 500 cents, yet has
  // no bonus, hence "unexplained". Each row changes what it needs to reach another answer; the
  // first shows that a paid bonus outranks a joined shift.
  const shift = { opened_at: '2026-02-10', is_open: false, attendance_id: null, check_bonus_cents: 0 };
  expect(bonusNoteFor({ ...shift, bill_count: 2, avg_check_cents: 500, ...changes }, rules)).toEqual(note);
});
