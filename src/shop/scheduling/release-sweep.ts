/** Releases the orders whose time has come, and the pay-first orders whose own release after payment did not happen. */
import { setTimeout as pause } from 'node:timers/promises';
import { replacementSignal } from '../../db/connection.ts';
import { isDatabaseMaintenanceActive, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { findOrder } from '../orders/records.ts';
import {
  blockOrder,
  printReleased,
  type Release,
  releaseWithoutTicket,
  type SweepTrigger,
  ticketDeadline,
  ticketsUnderWay,
} from './release.ts';

const SCHEDULED_SWEEP_INTERVAL_MS = 10_000;
/** Half of what a step of the shutdown may take. */
const LAST_TICKETS_MS = 5000;
const CANCELLING_MS = 1000;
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
/** Settles when the last ticket of the sweeps has been printed. */
let tickets: Promise<unknown> = Promise.resolve();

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
 * For the shutdown: gives the tickets that still wait a moment to reach the kitchen, and cancels the rest. A cancelled one
 * names its order in the log, and is not printed after that.
 */
export async function finishTickets(limitMs = LAST_TICKETS_MS): Promise<void> {
  const printed = (patienceMs: number) =>
    Promise.race([Promise.all([tickets, ticketsUnderWay.idle()]), pause(patienceMs, undefined, { ref: false })]);
  await printed(limitMs);
  ticketDeadline.abort();
  await printed(CANCELLING_MS);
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

function sweepDueScheduledOrders(trigger: SweepTrigger, nowMs: number): SweepSummary {
  const due = sqlValue<number>(DUE_ORDERS_SQL).all(new Date(nowMs).toISOString());
  const summary = { ...emptySummary(), checkedCount: due.length };
  for (const id of due) {
    const outcome = releaseDueOrder(id, trigger, nowMs);
    if (outcome === 'released') summary.releasedIds.push(id);
    else if (outcome === 'blocked') summary.blockedIds.push(id);
    else summary.skippedIds.push(id);
  }
  return summary;
}

function releaseDueOrder(id: number, trigger: SweepTrigger, nowMs: number): Release['outcome'] {
  try {
    const release = releaseWithoutTicket(id, { trigger, nowMs });
    if (release.outcome === 'released') printInTurn(release);
    return release.outcome;
  } catch (error) {
    if (isDatabaseUnavailable(error) || isDatabaseMaintenanceActive()) throw error;
    log.error(`[Scheduled Orders] Unexpected sweep release error for order ${id} (${trigger}):`, error);
    return blockAfterFailure(id);
  }
}

/**
 * The tickets go out one after another, when all due orders are released. So a printer that is off keeps neither another
 * order from the kitchen's screens, nor a backup from its turn.
 */
function printInTurn(release: Release): void {
  const replaced = replacementSignal();
  tickets = tickets
    .then(() =>
      // The object keeps the promise from being awaited inside: only the layout of the ticket needs the database.
      withDatabaseRequest(() => ({ printing: replaced.aborted ? undefined : printReleased(release) })),
    )
    .then(({ printing }) => printing)
    .catch((error) =>
      log.error(`[Scheduled Orders] No kitchen ticket for order ${release.order.order_number}:`, error),
    );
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
