/*
 * Tests how failures are recorded, through the shop's HTTP API and by direct captures. A failure
 * becomes an entry in the recent list, and captures are also counted per hour with a few example
 * ids. Recording goes on in the background after a reply, so tests wait for it before they read.
 * Several tests drop a table to force an error or compare exact times against a clock that they
 * set.
 */
import { randomUUID } from 'node:crypto';
import { expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import { clock } from '../support/clock.ts';
import { aggregates, capture, gaps } from '../support/diagnostics.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();

const TRANSPORT = {
  capture_point: 'hb.frontend.pos.order.create.transport',
  outcome: 'unknown',
  operation_id: randomUUID(),
};
const EVENT = { event_code: 'print.kot.failed', severity: 'error' };

/**
 * Waits for background recording first, because a reply can arrive before its failure has been
 * written.
 */
async function recent(query = '') {
  await waitForDiagnostics();
  return (await shop.owner.get(`/api/diagnostics/recent${query}`).ok()).failures;
}

it('logs a refusal and a server error once each', async () => {
  const failed = randomUUID();
  // The empty body lacks a name and is refused as invalid. Dropping the table then makes a valid
  // request fail with 500. The health request succeeds and adds nothing, so two entries remain,
  // newest first.
  await shop.owner.post('/api/categories', {});
  getDatabase().exec('DROP TABLE payroll_bonus_rules');
  expect((await shop.owner.get('/api/payroll/bonus-rule', { 'x-operation-id': failed })).status).toBe(500);
  await shop.owner.get('/api/diagnostics/health').ok();

  expect(await recent()).toMatchObject([
    { event_code: 'server.unhandled_error', severity: 'error', metadata: { correlation_id: failed } },
    {
      severity: 'warn',
      error_class: 'expected_rejection',
      signature: 'category.manage:validation:category.input_rejected',
      summary: 'category.manage failed during validation (category.input_rejected).',
      metadata: { validation_code: 'name_required' },
      occurred_at: '2026-03-10T12:00:00Z',
    },
  ]);
});

it('logs a refused order under its operation id', async () => {
  const id = randomUUID();
  expect((await shop.owner.post('/api/orders', { type: 'takeaway', items: [] }, { 'x-operation-id': id })).status).toBe(
    400,
  );
  expect(await recent()).toMatchObject([{ metadata: { operation: 'order.create', correlation_id: id } }]);
});

it('answers the same when the failure cannot be recorded, and records no half of it', async () => {
  const before = await shop.owner.post('/api/categories', {});
  // With the table for counts gone, the second failure can be stored only in part. Its entry must
  // be undone too, which leaves the one from before, and the client still gets the same 400.
  getDatabase().exec('DROP TABLE diagnostics_hourly_aggregates');
  expect(await shop.owner.post('/api/categories', {})).toMatchObject({ status: 400, body: before.body });
  expect(await recent()).toHaveLength(1);
});

it('counts equal failures by the hour, with three distinct examples', async () => {
  const ids = Array.from({ length: 4 }, () => randomUUID());
  clock.set('2026-03-10T13:59:59.900Z');
  // Six captures here and one dated half an hour back make 7. The repeated id is listed once and a
  // capture without an id adds no example, so the first three ids remain.
  for (const id of [ids[0], undefined, ...ids]) await capture(0, id);
  await capture(0.5);
  clock.set('2026-03-10T14:00:00Z');
  // A capture dated 48 hours ahead is counted in the current hour, not in a future one.
  await capture(-48);

  expect(aggregates()).toMatchObject([
    {
      count: 7,
      window_start: '2026-03-10T13:00:00Z',
      first_occurred_at: '2026-03-10T13:29:59Z',
      last_occurred_at: '2026-03-10T13:59:59Z',
      examples_json: JSON.stringify(ids.slice(0, 3)),
    },
    { count: 1, window_start: '2026-03-10T14:00:00Z' },
  ]);
});

it('keeps 200 entries and 200 counts, and counts what falls out of either', async () => {
  // Hours 0 to 200 make 201 captures, each in an hour of its own. One entry and one count fall
  // out, and together they give the 2 in the gaps.
  for (let hour = 0; hour <= 200; hour++) await capture(hour);
  expect(aggregates()).toHaveLength(200);
  expect(gaps()).toEqual({ local_retention: 2 });
  // A limit above 200 still returns no more than is kept, and one that is not a number falls back
  // to 50.
  expect(await recent('?limit=500')).toHaveLength(200);
  expect(await recent('?limit=abc')).toHaveLength(50);

  expect((await (await shop.as('cashier')).delete('/api/diagnostics/recent')).status).toBe(403);
  // Clearing the entries leaves the hourly counts alone, so 200 occurrences are still pending.
  expect(await shop.owner.delete('/api/diagnostics/recent').ok()).toEqual({ removed: 200 });
  expect(await shop.owner.get('/api/diagnostics/health').ok()).toMatchObject({
    delayed: true,
    transport: 'disabled',
    pending_aggregate_occurrences: 200,
  });
});

it('holds a capture back until maintenance has ended', async () => {
  await withDatabaseMaintenanceLock(async () => {
    // Not awaited, because the capture waits for the lock and the lock waits for this callback.
    // The turn of the event loop after it gives a capture that ignored the lock time to write.
    void capture();
    await new Promise(setImmediate);
    expect(aggregates()).toEqual([]);
  });
  expect(await recent()).toHaveLength(1);
});

it("stores nothing personal of a client's event", async () => {
  const message = 'Zebediah Quill 4417.25 till.example.invalid';
  // Only failure_class survives from this metadata. The spaces around the event code are trimmed,
  // and the summary is a fixed sentence and not the client's message.
  const metadata = { failure_class: 'timeout', job_id: '7', guest: message };
  const reply = await shop.owner.post('/api/diagnostics/event', {
    ...EVENT,
    event_code: ' print.kot.failed ',
    message,
    metadata,
  });
  expect(reply).toMatchObject({ status: 202, body: { queued: true } });
  await waitForDiagnostics();

  expect((await shop.owner.get('/api/diagnostics/support-bundle').ok()).bundle.recent_failures).toEqual([
    {
      ...EVENT,
      occurred_at: '2026-03-10T12:00:00.000Z',
      signature: 'Error: <url> <url>',
      summary: 'The printer did not respond in time.',
      metadata: { failure_class: 'timeout' },
    },
  ]);
  // Searches the raw bytes of the whole database, so a trace in any table would be found. Latin-1
  // maps each byte to one character, which keeps plain text searchable.
  expect(getDatabase().serialize().toString('latin1')).not.toMatch(/Zebediah|4417\.25|till\.example/);
  expect(aggregates()).toEqual([]);
});

it("takes the till's own captures, and refuses any other", async () => {
  // Twenty values of 300 characters come to 6000, too much even though each key is harmless.
  const oversized = Object.fromEntries(Array.from({ length: 20 }, (_, n) => [n, 'x'.repeat(300)]));
  const refused = {
    capture: [
      { extra: 1 },
      { operation_id: undefined },
      { outcome: 'applied' },
      { facts: null },
      { capture_point: 'hb.backend.http.unhandled' },
    ].map((change) => ({ ...TRANSPORT, ...change })),
    event: [{ severity: 'WARN' }, { metadata: [] }, { metadata: oversized }, { event_code: 'constructor' }].map(
      (change) => ({ ...EVENT, ...change }),
    ),
  };
  for (const [kind, bodies] of Object.entries(refused)) {
    for (const body of bodies) {
      expect(await shop.owner.post(`/api/diagnostics/${kind}`, body)).toMatchObject({
        status: 400,
        body: { error: `Invalid diagnostic ${kind}` },
      });
    }
  }
  expect(
    await shop.owner.post('/api/diagnostics/capture', { ...TRANSPORT, facts: { failure_class: 'dns' } }),
  ).toMatchObject({
    status: 202,
    body: { captured: true, reason_code: 'request.transport_failed', correlation_id: TRANSPORT.operation_id },
  });
  // A single entry shows that none of the refused bodies was recorded.
  expect(await recent()).toMatchObject([{ metadata: { failure_class: 'dns' } }]);
});

it('limits the writes of a public address only', async () => {
  const write = async (headers = {}) => (await shop.owner.post('/api/diagnostics/capture', TRANSPORT, headers)).status;
  const outside = { 'x-forwarded-for': '203.0.113.9' };
  // The two callers take turns, so both have made 30 writes when the loop ends. The next one from
  // outside is refused with 429, while the local one still gets 202.
  for (let n = 0; n < 30; n++) expect([await write(outside), await write()]).toEqual([202, 202]);
  expect([await write(outside), await write()]).toEqual([429, 202]);
});
