/*
 * Plays the remote side of diagnostics delivery for tests. A loopback server sorts what is posted
 * into reports and choices and lets replaceable handlers answer, while the shop's links are
 * pointed at it for one transport. The links are shared by the whole process, so they are put back
 * when the test finishes.
 */
import type { ServerResponse } from 'node:http';
import { onTestFinished } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import { pauseDiagnosticsDelivery } from '../../src/shop/diagnostics/delivery.ts';
import { cloudLink, telemetryLink } from '../../src/shop/diagnostics/links.ts';
import type { Json } from '../support/client.ts';
import { startHttpPeer } from '../support/loopback.ts';

export type Answer = (body: Json, res: ServerResponse) => unknown;

/** Acknowledges a report, with these changes to the acknowledgement. */
export const ack =
  (changes: object = {}, status = 200): Answer =>
  ({ report_id }, res) => {
    res.statusCode = status;
    return { schema_version: 2, report_id, disposition: 'accepted', ...changes };
  };

/**
 * Echoes the choice with revision 5, one above the revision 4 that a GET reports.
 */
const acceptChoice: Answer = ({ enabled }) => ({ schema_version: 2, disposition: 'accepted', enabled, revision: 5 });

/** The maker's service on loopback, reached over one transport, by a shop that has agreed to send reports. */
export async function startReceiver(transport: 'signed' | 'anonymous') {
  const reports: Json[] = [];
  const choices: Json[] = [];
  const receiver = {
    reports,
    choices,
    record: { enabled: true, initialized: true },
    onReport: ack(),
    onChoice: acceptChoice,
  };
  // Handlers and record are looked up on each request, so a test can replace them at any time. A
  // body is stored before it is answered, which keeps a report on the list even when the
  // connection is then dropped.
  const { origin } = await startHttpPeer(({ method, url, body }, res) => {
    if (method === 'GET') return { schema_version: 2, revision: 4, ...receiver.record };
    const sent = JSON.parse(body.toString());
    const isChoice = url.pathname === '/api/pos/diagnostics-consent';
    (isChoice ? receiver.choices : receiver.reports).push(sent);
    return (isChoice ? receiver.onChoice : receiver.onReport)(sent, res);
  });

  const before = { cloud: cloudLink.get(), telemetry: telemetryLink.get() };
  onTestFinished(async () => {
    // Background work has to finish and delivery has to pause before the old links return, or a
    // late report could go out over them.
    await waitForDiagnostics();
    pauseDiagnosticsDelivery();
    cloudLink.provide(before.cloud);
    telemetryLink.provide(before.telemetry);
  });
  if (transport === 'signed') {
    telemetryLink.provide({ ...before.telemetry, isTelemetrySuppressed: () => false });
    cloudLink.provide({
      loadSettings: () => ({ sync_enabled: true, api_key: 'key', cloud_deletion_status: null }),
      isDeletionInProgress: () => false,
      signedFetch: (path, request) => fetch(origin + path, request),
    });
  } else {
    telemetryLink.provide({
      isTelemetrySuppressed: () => false,
      async sendAnonymousDiagnosticReport(report) {
        // Posts to the bare origin, whose path is not the consent path, so it is filed as a
        // report.
        const response = await fetch(origin, { method: 'POST', body: JSON.stringify(report) });
        return JSON.parse(await response.text());
      },
    });
  }
  // Telemetry is on for the anonymous transport alone. Tests that need other values must write
  // them after this.
  upsertSettings({
    diagnostics_consent: true,
    diagnostics_transmission_enabled: true,
    diagnostics_settings_explicit: false,
    diagnostics_consent_sync_pending: false,
    telemetry_enabled: transport === 'anonymous',
  });
  return receiver;
}
