/*
 * Tests how counted failures leave the shop as diagnostics reports and what stays behind when they
 * cannot. Captures count into hourly aggregates, a flush turns those into outbox reports, and a
 * local receiver answers them; the checks compare what arrived with the outbox, the aggregates and
 * the losses kept as gaps. Tests that need several waiting hours capture them before starting the
 * receiver, because a capture over a working link sends at once. Retry times count from a test
 * clock that starts at 12:00:00.
 */
import { randomUUID } from 'node:crypto';
import fc from 'fast-check';
import { describe, expect, it, vi } from 'vitest';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { sumOf } from '../../src/rules/lists.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import { flushDiagnosticsOutbox as flush } from '../../src/shop/diagnostics/flush.ts';
import { addDiagnosticsDeliveryGap } from '../../src/shop/diagnostics/gaps.ts';
import { clock, holdTimers, until } from '../support/clock.ts';
import { aggregates, capture, gaps, outbox } from '../support/diagnostics.ts';
import { useShop } from '../support/shop.ts';
import { type Answer, ack, startReceiver } from './receiver.ts';

const shop = useShop();

const health = () => shop.owner.get('/api/diagnostics/health').ok();
/**
 * Ends the response itself, so there is no body to return. The header takes seconds or an HTTP
 * date.
 */
const busy =
  (status: number, retryAfter: string): Answer =>
  (_, res) =>
    void res.writeHead(status, { 'retry-after': retryAfter }).end();
const hangUp: Answer = (_, res) => void res.destroy();

/** Failures of as many different hours, counted before anything can be sent. */
async function captureHours(hours: number) {
  for (let hour = 0; hour < hours; hour++) await capture(hour, randomUUID());
}

/**
 * Writes outbox rows with no capture behind them, dated 2020 so that they are older than whatever
 * a test captures.
 */
function storeSignedReports(count: number, status = 'pending') {
  for (let n = 0; n < count; n++) {
    const payload = '{"schema_version":2,"count":1}';
    insertRow('store_diagnostics_outbox', {
      event_id: randomUUID(),
      payload,
      status,
      created_at: '2020-01-01 00:00:00',
      updated_at: now(),
    });
  }
}

it.each(['signed', 'anonymous'] as const)(
  'keeps no backup waiting for an answer over the %s link',
  async (transport) => {
    await captureHours(1);
    const receiver = await startReceiver(transport);
    // Takes the maintenance lock while the shop is still waiting for its answer. If a flush kept
    // the database occupied during the request, the lock would wait for the answer and the answer
    // for the lock, and the test would time out.
    receiver.onReport = async (report, res) => {
      await withDatabaseMaintenanceLock(() => {});
      return ack()(report, res);
    };
    await flush();
    expect(outbox()).toMatchObject([{ status: 'delivered' }]);
  },
);

describe('over the signed link', () => {
  const lost = (reason: string) =>
    [{ status: 'failed', permanent_failure: 1, last_error: reason }, { [reason]: 1 }] as const;
  const retried = (last_error: string, time: string) =>
    [
      { status: 'failed', permanent_failure: 0, attempt_count: 1, last_error, next_attempt_at: `2026-03-10 ${time}` },
      {},
    ] as const;

  // Each row holds the answer, the expected outbox row and the expected losses. A foreign report
  // id outranks an extra field, as the row with both shows. The requested wait is bounded on both
  // sides: 7200 seconds are cut to one hour, giving 13:00:00, and 1 second is raised to the
  // two-second back-off of a first attempt, giving 12:00:02.
  it.each<[string, Answer, object, object]>([
    ['accepted', ack(), { status: 'delivered', delivered_at: '2026-03-10 12:00:00' }, {}],
    ['a duplicate', ack({ disposition: 'duplicate' }), { status: 'delivered' }, {}],
    ['rejected', ack({ disposition: 'rejected' }, 422), ...lost('permanent_rejection')],
    ['an extra field', ack({ extra: 1 }), ...lost('invalid_ack')],
    ['accepted with status 400', ack({}, 400), ...lost('invalid_ack')],
    ['another report', ack({ report_id: randomUUID(), extra: 1 }), ...lost('report_id_mismatch')],
    ['a wait of two minutes', busy(503, '120'), ...retried('http_503', '12:02:00')],
    ['a wait of two hours', busy(503, '7200'), ...retried('http_503', '13:00:00')],
    ['a wait until a date', busy(408, 'Tue, 10 Mar 2026 12:10:00 GMT'), ...retried('http_408', '12:10:00')],
    ['a wait shorter than the back-off', busy(429, '1'), ...retried('http_429', '12:00:02')],
    ['a dropped connection', hangUp, ...retried('network_error', '12:00:02')],
  ])('settles a report answered with %s', async (_, answer, row, losses) => {
    const receiver = await startReceiver('signed');
    // Must be set before the capture, which sends the report without a separate flush.
    receiver.onReport = answer;
    const id = randomUUID();
    await capture(0, id);
    expect(receiver.reports).toMatchObject([{ schema_version: 2, count: 1, examples: [{ correlation_id: id }] }]);
    expect(outbox()).toMatchObject([row]);
    expect(gaps()).toEqual(losses);
  });

  it('stops at the first failure, backs off, and sends an interrupted report again under its id', async () => {
    await captureHours(3);
    const receiver = await startReceiver('signed');
    receiver.onReport = hangUp;
    // Two flushes at once produce a single request; its failure ends the run and leaves the other
    // two reports pending.
    await Promise.all([flush(), flush()]);
    expect(outbox().map((row) => row.status)).toEqual(['failed', 'pending', 'pending']);

    // Imitates a send that was interrupted after eleven attempts. The next flush takes the row up
    // again, and its twelfth failure puts the retry 256 seconds ahead, at 12:04:16.
    sql("UPDATE store_diagnostics_outbox SET status = 'sending', attempt_count = 11 WHERE status = 'failed'").run();
    await flush();
    expect(outbox()[0]).toMatchObject({ attempt_count: 12, next_attempt_at: '2026-03-10 12:04:16' });

    receiver.onReport = ack();
    // The first report is still backing off, so this flush delivers the second and third. The
    // first follows once the clock has moved 256 seconds.
    await flush();
    clock.advance({ seconds: 256 });
    await flush();
    const [first, second, third] = outbox().map((row) => row.event_id);
    expect(receiver.reports.map((report) => report.report_id)).toEqual([first, first, second, third, first]);
    expect(await health()).toMatchObject({ transport: 'signed', delayed: false });
  });

  it('keeps the report and sends no more when the receiver holds no consent', async () => {
    await captureHours(2);
    const receiver = await startReceiver('signed');
    receiver.onReport = ack({ disposition: 'consent_disabled' });
    await flush();
    await flush();
    expect(receiver.reports).toHaveLength(1);
    expect(await health()).toMatchObject({ effective_consent: false, transport: 'disabled', pending_reports: 2 });
  });
});

describe('anonymously', () => {
  it('splits a large count, names no operation, and is not held up by reports for the signed link', async () => {
    await captureHours(1);
    sql('UPDATE diagnostics_hourly_aggregates SET count = 250000').run();
    storeSignedReports(20);
    const receiver = await startReceiver('anonymous');
    await flush();
    // One report carries at most 100000 occurrences, so 250000 leave as three. The twenty older
    // rows belong to the other link and stay pending.
    expect(receiver.reports).toMatchObject([100_000, 100_000, 50_000].map((count) => ({ count, examples: [] })));
    expect(Object.keys(receiver.reports[0])).toHaveLength(17);
    expect(await health()).toMatchObject({ transport: 'anonymous', pending_reports: 20, pending_aggregates: 0 });
  });

  it.each([
    'diagnostics_consent=false',
    'diagnostics_transmission_enabled=false',
    'telemetry_enabled=false',
    'offline_mode=true',
  ])('sends nothing with %s', async (setting) => {
    const receiver = await startReceiver('anonymous');
    // Has to follow the start of the receiver, which itself writes consent, transmission and
    // telemetry as enabled.
    upsertSettings(Object.fromEntries([setting.split('=')]));
    await capture();
    await flush();
    expect(receiver.reports).toEqual([]);
  });

  it('keeps one report of a flush for the losses, and gives a rejected one its count back', async () => {
    await captureHours(25);
    addDiagnosticsDeliveryGap('invalid_ack', 7);
    const receiver = await startReceiver('anonymous');
    receiver.onReport = (report) => ({ disposition: report.facts.gap_count ? 'rejected' : 'accepted' });
    await flush();
    // The flush sends twenty reports: nineteen carry aggregates, leaving 25 - 19 = 6, and the
    // last, at index 19, carries the seven losses. Its rejection puts those seven back under their
    // old reason.
    expect(receiver.reports.at(19)).toMatchObject({ count: 7, facts: { gap_count: 7, gap_reason: 'invalid_ack' } });
    expect(aggregates()).toHaveLength(6);
    expect(gaps()).toEqual({ invalid_ack: 7 });
  });

  it('evicts only settled reports, and counts what the registry no longer describes as lost', async () => {
    await captureHours(5);
    // Changes the oldest of the five hours, 08, to an unknown reason code; its nine occurrences
    // end up as local_retention.
    sql(
      "UPDATE diagnostics_hourly_aggregates SET reason_code = 'renamed', count = 9 WHERE window_start LIKE '%T08%'",
    ).run();
    // Fills the outbox to 200 rows, two of them settled. Only those two give way to new reports,
    // so of the five hours two are sent, one is lost and two keep waiting.
    storeSignedReports(198);
    storeSignedReports(2, 'delivered');
    const receiver = await startReceiver('anonymous');
    await flush();
    expect([receiver.reports.length, outbox().length, aggregates().length]).toEqual([2, 200, 2]);
    expect(gaps()).toEqual({ local_retention: 9 });
  });

  it('loses no occurrence, whatever the receiver answers', async () => {
    const receiver = await startReceiver('anonymous');
    const steps = fc.tuple(
      fc.nat(3),
      fc.constantFrom('accepted', 'rejected', 'invalid_ack', 'report_id_mismatch', 'network_error'),
    );
    let captured = 0;
    for (const [hoursAgo, disposition] of fc.sample(steps, { seed: 7, numRuns: 60 })) {
      receiver.onReport = () => ({ disposition });
      await capture(hoursAgo);
      captured += 1;
      clock.advance({ seconds: 3 });
      // A permanently failed report counts as zero, because its occurrences have moved to the gaps
      // and would be counted twice.
      const inReports = sumOf(outbox(), (row) => (row.permanent_failure ? 0 : row.report.count));
      expect(sumOf(aggregates(), (row) => row.count) + inReports + sumOf(Object.values(gaps()), Number)).toBe(captured);
    }
  });
});

describe('consent', () => {
  const stored = (...names: string[]) => names.map((name) => getSettingValue(`diagnostics_${name}`));

  async function choose(enabled: boolean) {
    await shop.set({ diagnostics_transmission_enabled: enabled });
    await waitForDiagnostics();
  }

  it('starts anonymous delivery at once, although no cloud service acknowledges the choice', async () => {
    await captureHours(1);
    const receiver = await startReceiver('anonymous');
    await choose(true);
    expect(receiver.reports).toHaveLength(1);
    expect(await health()).toMatchObject({ consent_sync_pending: true, transport: 'anonymous' });
  });

  it('tries again every fifteen seconds, also when an older "off" is answered after the "on"', async () => {
    holdTimers();
    const receiver = await startReceiver('signed');
    const accept = receiver.onChoice;
    // Resolves when the "off" request has arrived, with a function that answers it, so the test
    // can let the "on" finish first. The default handler was saved beforehand because onChoice is
    // replaced here.
    const offPosted = new Promise<() => void>((arrived) => {
      receiver.onChoice = (choice, res) =>
        choice.enabled ? accept(choice, res) : new Promise((answer) => arrived(() => answer(accept(choice, res))));
    });
    await shop.set({ diagnostics_transmission_enabled: false });
    const answerOff = await offPosted;
    await shop.set({ diagnostics_transmission_enabled: true });
    await until(() => stored('consent_sync_pending')[0] === 'false');
    answerOff();
    await waitForDiagnostics();

    receiver.onReport = hangUp;
    await capture();
    const triesAfter = async (ms: number) => {
      vi.advanceTimersByTime(ms);
      await waitForDiagnostics();
      return receiver.reports.length;
    };
    // The capture makes the first try. At 14999 ms there is still one, the next millisecond
    // completes fifteen seconds and makes two, and fifteen more seconds make three. The elements
    // are awaited in order, so the waits add up.
    expect([await triesAfter(14_999), await triesAfter(1), await triesAfter(15_000)]).toEqual([1, 2, 3]);
  });

  // A single deviation voids the acknowledgement: the sync stays pending and no revision is
  // stored. The changes are spread last, so they override the valid fields.
  it.each([
    [{}, ['false', '5']],
    [{ extra: 1 }, ['true', null]],
    [{ enabled: true }, ['true', null]],
    [{ revision: -1 }, ['true', null]],
  ])('takes only an exact acknowledgement: %o', async (changes, expected) => {
    const receiver = await startReceiver('signed');
    receiver.onChoice = () => ({ schema_version: 2, disposition: 'accepted', enabled: false, revision: 5, ...changes });
    await choose(false);
    expect(receiver.choices).toEqual([
      { schema_version: 2, enabled: false, change_id: stored('consent_change_id')[0] },
    ]);
    expect(stored('consent_sync_pending', 'consent_revision')).toEqual(expected);
  });

  it('is withdrawn by a pending deletion, unless a newer choice was made meanwhile', async () => {
    const receiver = await startReceiver('signed');
    let overtaken = true;
    receiver.onChoice = (_, res) => {
      // Replaces the change id while the request is open, as a newer choice would. The refusal
      // then concerns an outdated choice and alters nothing; the second round leaves the id alone,
      // and consent is withdrawn.
      if (overtaken) upsertSettings({ diagnostics_consent_change_id: randomUUID() });
      res.statusCode = 409;
      return {
        schema_version: 2,
        disposition: 'rejected',
        enabled: false,
        reason_code: 'deletion_pending',
        revision: 6,
      };
    };
    await choose(true);
    expect(stored('consent', 'transmission_enabled', 'consent_sync_pending')).toEqual(['true', 'true', 'true']);
    overtaken = false;
    await flush();
    expect(stored('consent', 'transmission_enabled', 'consent_sync_pending')).toEqual(['false', 'false', 'false']);
  });

  // A refusal on either side ends with consent false and no report sent. The remote one is adopted
  // without a post, while a local one marked explicit is posted even though the remote record says
  // enabled.
  it.each([
    { name: 'takes over a remote refusal', record: { enabled: false }, posted: [], consent: 'false', sent: 0 },
    {
      name: 'starts an empty remote record',
      record: { initialized: false },
      posted: [{ enabled: true, initialize_if_unconfigured: true }],
      consent: 'true',
      sent: 1,
    },
    {
      name: "holds to the owner's refusal",
      local: { diagnostics_consent: false, diagnostics_settings_explicit: true },
      posted: [{ enabled: false }],
      consent: 'false',
      sent: 0,
    },
  ])('$name before a signed flush', async ({ record, local = {}, posted, consent, sent }) => {
    await captureHours(1);
    const receiver = await startReceiver('signed');
    // The receiver answers GET requests from this object. For the row without a record,
    // Object.assign ignores undefined and the record stays enabled.
    Object.assign(receiver.record, record);
    upsertSettings(local);
    await flush();
    expect(receiver.choices).toMatchObject(posted);
    expect(receiver.reports).toHaveLength(sent);
    expect(stored('consent', 'consent_sync_pending')).toEqual([consent, 'false']);
  });
});
