import { isDatabaseAccessClosed } from '../../db/connection.ts';
import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { HOUR_MS } from '../../rules/durations.ts';
import { errorMessage } from '../../rules/errors.ts';
import { beginWork, type DatabaseStep, isAbandoned } from './background-work.ts';
import { BATCH_SIZE, runWalletCardSync } from './balance-push.ts';
import { pullWalletCardSignups } from './counter-cards.ts';
import { queueAllWalletCardCustomers } from './queue.ts';
import { walletCardConfig, writeState } from './settings.ts';

const SWEEP_INTERVAL_MS = 15_000;
const FULL_REQUEUE_MS = HOUR_MS;
const MAX_BATCHES_PER_RUN = 10;

let inFlight: Promise<void> | undefined;
let timer: NodeJS.Timeout | undefined;
let lastFullRequeueAt = 0;

export function startWalletCardSync(periodMs = SWEEP_INTERVAL_MS): void {
  stopWalletCardSync();
  sweep();
  timer = setInterval(sweep, periodMs).unref();
}

/** A run in flight finishes by itself. */
export function stopWalletCardSync(): void {
  clearInterval(timer);
}

function sweep(): void {
  if (!isDatabaseMaintenanceActive() && !isDatabaseAccessClosed()) void triggerWalletCardSync();
}

/** Joins the run in flight, or starts one. Never rejects. */
export function triggerWalletCardSync(): Promise<void> {
  inFlight ??= run(beginWork()).finally(() => {
    inFlight = undefined;
  });
  return inFlight;
}

async function run(inDatabase: DatabaseStep): Promise<void> {
  try {
    if (!(await inDatabase(walletCardConfig))) return;
    await inDatabase(requeueHourly);
    // A failed pull never holds back the balances of the cards that are out already.
    await pullWalletCardSignups(inDatabase).catch((error: unknown) => {
      if (!isAbandoned(error)) log.warn('[WalletCard] pull failed:', errorMessage(error));
    });
    for (let batch = 0; batch < MAX_BATCHES_PER_RUN; batch++) {
      if ((await runWalletCardSync(inDatabase)) < BATCH_SIZE) return;
    }
  } catch (error) {
    if (isAbandoned(error)) return;
    log.error('[WalletCard] sync failed:', errorMessage(error));
    // If even this cannot be written, the next sweep tries again.
    await inDatabase(() => writeState('lastError', 'internal')).catch(() => {});
  }
}

/** A balance can move without any row changing, as when an unpaid gift lapses or the owner changes the programme. */
function requeueHourly(): void {
  // Either way, as the clock may have been set back.
  if (Math.abs(Date.now() - lastFullRequeueAt) <= FULL_REQUEUE_MS) return;
  lastFullRequeueAt = Date.now();
  queueAllWalletCardCustomers();
}
