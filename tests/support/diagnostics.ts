/*
 * Feeds failures to the diagnostics code in this process and reads back the tables behind it, with
 * payloads parsed.
 */
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import { captureOperationFailure } from '../../src/shop/diagnostics/capture.ts';
import { rowsOf } from './rows.ts';

/** Captures a failure that happened `hoursAgo` hours ago, and waits for all the work that this starts. */
export function capture(hoursAgo = 0, correlation_id?: string): Promise<void> {
  // Counted back from the test's clock, so with the clock at 12:00 a value of 2 gives 10:00.
  const occurred_at = new Date(Date.now() - hoursAgo * 3_600_000).toISOString();
  captureOperationFailure({
    capture_point: 'hb.backend.http.unhandled',
    outcome: 'unknown',
    correlation_id,
    occurred_at,
  });
  return waitForDiagnostics();
}

export const aggregates = () => rowsOf('diagnostics_hourly_aggregates');
export const outbox = () =>
  rowsOf('store_diagnostics_outbox').map((row) => ({ ...row, report: JSON.parse(row.payload) }));
/**
 * Keyed by reason code: if two rows shared one, only the later count would remain.
 */
export const gaps = (): Record<string, number> =>
  Object.fromEntries(rowsOf('diagnostics_delivery_gaps').map((row) => [row.reason_code, row.count]));
