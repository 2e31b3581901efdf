/** Releases the orders whose time has come, and the pay-first orders whose own release after payment did not happen. */
import { isDatabaseMaintenanceActive, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { findOrder } from '../orders/records.ts';
import { blockOrder, type ReleaseResult, releaseScheduledOrder, type SweepTrigger } from './release.ts';

const SCHEDULED_SWEEP_INTERVAL_MS = 10_000;
const UNEXPECTED_FAILURE = 'Automatic release failed due to an unexpected error. Staff can retry release manually.';

/**
 * SQLite uses the partial index of waiting orders only when the query repeats that index's own condition.
 * Exported for tests.
 */
export const DUE_ORDERS_SQL = `
  SELECT id FROM orders
  WHERE release_status IN ('scheduled', 'blocked') AND release_status = 'scheduled'
    AND status NOT IN ('cancelled', 'completed')
    AND (scheduled_for <= ? OR (scheduled_for IS NULL AND dispatch_policy = 'on_payment' AND checkout_stage = 'paid'))
  ORDER BY COALESCE(scheduled_for, created_at), id`;

interface SweepSummary {
  checkedCount: number;
  releasedIds: number[];
  blockedIds: number[];
  skippedIds: number[];
}

type Clock = () => number;

const systemClock: Clock = () => Date.now();

let timer: NodeJS.Timeout | undefined;
let sweepInFlight: Promise<SweepSummary> | undefined;

/** Sweeps at once, for what fell due while the register was off, and then at every interval. */
export function startScheduledOrderSweep(intervalMs = SCHEDULED_SWEEP_INTERVAL_MS, clock = systemClock): void {
  stopScheduledOrderSweep();
  void triggerScheduledOrderSweep('startup', clock);
  timer = setInterval(() => void triggerScheduledOrderSweep('sweep', clock), intervalMs).unref();
}

/** A sweep that is under way finishes. */
export function stopScheduledOrderSweep(): void {
  clearInterval(timer);
  timer = undefined;
}

/**
 * Never fails. A trigger during a sweep shares that sweep, except "resume": the running one read the time before the
 * computer slept.
 */
export async function triggerScheduledOrderSweep(
  trigger: SweepTrigger = 'sweep',
  clock = systemClock,
): Promise<SweepSummary> {
  if (isDatabaseMaintenanceActive()) return emptySummary();
  if (sweepInFlight) {
    if (trigger !== 'resume') return sweepInFlight;
    await sweepInFlight;
  }
  const run = withDatabaseRequest(() => sweepDueScheduledOrders(trigger, clock()))
    .catch((error) => {
      if (!isDatabaseUnavailable(error)) log.error(`[Scheduled Orders] ${trigger} sweep failed:`, error);
      return emptySummary();
    })
    .finally(() => {
      if (sweepInFlight === run) sweepInFlight = undefined;
    });
  sweepInFlight = run;
  return run;
}

async function sweepDueScheduledOrders(trigger: SweepTrigger, nowMs: number): Promise<SweepSummary> {
  const due = sqlValue<number>(DUE_ORDERS_SQL).all(new Date(nowMs).toISOString());
  const summary = { ...emptySummary(), checkedCount: due.length };
  for (const id of due) {
    const outcome = await releaseDueOrder(id, trigger, nowMs);
    if (outcome === 'released') summary.releasedIds.push(id);
    else if (outcome === 'blocked') summary.blockedIds.push(id);
    else summary.skippedIds.push(id);
  }
  return summary;
}

async function releaseDueOrder(id: number, trigger: SweepTrigger, nowMs: number): Promise<ReleaseResult['outcome']> {
  try {
    return (await releaseScheduledOrder(id, { trigger, nowMs })).outcome;
  } catch (error) {
    if (isDatabaseUnavailable(error) || isDatabaseMaintenanceActive()) throw error;
    log.error(`[Scheduled Orders] Unexpected sweep release error for order ${id} (${trigger}):`, error);
    return blockAfterFailure(id);
  }
}

/** Shows the order to staff, where it would otherwise fail unseen at every sweep. */
function blockAfterFailure(id: number): 'blocked' | 'skipped' {
  try {
    if (findOrder(id)?.release_status !== 'scheduled') return 'skipped';
    blockOrder(id, UNEXPECTED_FAILURE, now());
    return 'blocked';
  } catch (error) {
    log.error(`[Scheduled Orders] Failed to mark order ${id} as blocked after sweep failure:`, error);
    return 'skipped';
  }
}

function isDatabaseUnavailable(error: unknown): boolean {
  return /shutting down|during shutdown|maintenance|not initialized/.test(errorMessage(error));
}

function emptySummary(): SweepSummary {
  return { checkedCount: 0, releasedIds: [], blockedIds: [], skippedIds: [] };
}
