import { log } from '../../../platform/log.ts';
import { isOfflineMode, wasInterrupted } from '../../../platform/offline-mode.ts';
import { backoffMs } from '../../../rules/backoff.ts';
import { HOUR_MS, MINUTE_MS } from '../../../rules/durations.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { BackgroundSender } from '../../background-sender.ts';
import { Outage } from '../../outage.ts';
import { resolveSnapshotChannel, type SnapshotChannel } from '../channels.ts';
import { buildSupportSnapshotInParts } from './build.ts';
import { nextAcknowledgementMark } from './closures.ts';
import { errorCodeFor, NOT_BUILT, postToSupport } from './posting.ts';
import { NO_FAILURE, readConsent, readState, type SupportSnapshotState, updateState } from './state.ts';

const TICK_MS = MINUTE_MS;
const FIRST_RUN_MS = 30_000;
const PERIODIC_MS = 6 * HOUR_MS;
const BASE_BACKOFF_MS = MINUTE_MS;
const MAX_BACKOFF_MS = HOUR_MS;
const MAX_ERROR_LENGTH = 300;

const outage = new Outage();

/** Sends snapshots while the owner consents, and the request to erase them once the owner no longer does. */
export const supportSnapshotSender = new BackgroundSender({
  tickMs: TICK_MS,
  firstRunMs: FIRST_RUN_MS,
  flush,
  onRunFailed(error) {
    log.error('[SupportSnapshot] Run failed:', errorMessage(error));
    try {
      recordFailure(errorMessage(error));
    } catch {
      // The next tick tries again.
    }
  },
});

async function flush(stopping: AbortSignal): Promise<void> {
  const channel = isOfflineMode() ? null : resolveSnapshotChannel();
  if (!channel) return;
  const state = readState();
  const waitMs = state.next_attempt_at - Date.now();
  // A longer wait was stored while the clock ran ahead.
  if (waitMs > 0 && waitMs <= MAX_BACKOFF_MS) return;
  const due = state.erase_pending || (readConsent() === 'granted' && isSnapshotDue(state));
  try {
    if (due) await (state.erase_pending ? sendErase(channel, stopping) : sendSnapshot(state, channel, stopping));
  } catch (error) {
    if (!wasInterrupted(error, stopping)) recordFailure(errorMessage(error));
  }
}

function isSnapshotDue({ pending, last_sent_at }: SupportSnapshotState): boolean {
  const age = Date.now() - (Date.parse(last_sent_at ?? '') || 0);
  return pending || age < 0 || age >= PERIODIC_MS;
}

async function sendErase(channel: SnapshotChannel, stopping: AbortSignal): Promise<void> {
  await post(channel, { kind: 'erase' }, stopping);
  updateState(() => ({ erase_pending: false, ...NO_FAILURE }));
}

/** The mark and revision are read before the snapshot is built, because it may miss changes made during the build. */
async function sendSnapshot(
  before: SupportSnapshotState,
  channel: SnapshotChannel,
  stopping: AbortSignal,
): Promise<void> {
  const mark = nextAcknowledgementMark(before.closures_acked_through);
  const snapshot = await buildSupportSnapshotInParts({
    reasons: before.reasons.length > 0 ? before.reasons : [before.last_sent_at ? 'periodic' : 'first'],
    closuresAfterId: before.closures_acked_through,
    channel: channel.kind,
  }).catch((error) => {
    throw new Error(`${NOT_BUILT}: ${errorMessage(error)}`);
  });
  // Other requests run during the build, so the owner may have withdrawn consent.
  if (readConsent() !== 'granted') return;

  await post(channel, { kind: 'snapshot', snapshot }, stopping);
  updateState(({ erase_pending, revision }) => {
    if (erase_pending || readConsent() !== 'granted') return NO_FAILURE;
    return {
      ...NO_FAILURE,
      last_sent_at: new Date().toISOString(),
      closures_acked_through: mark,
      ...(revision === before.revision && { pending: false, reasons: [] }),
    };
  });
}

async function post(...request: Parameters<typeof postToSupport>): Promise<void> {
  await postToSupport(...request);
  if (outage.end()) log.info('[SupportSnapshot] Sent again');
}

function recordFailure(message: string): void {
  const attempts = readState().attempts + 1;
  updateState(() => ({
    attempts,
    next_attempt_at: Date.now() + backoffMs({ firstMs: BASE_BACKOFF_MS, maxMs: MAX_BACKOFF_MS }, attempts),
    last_error: message.slice(0, MAX_ERROR_LENGTH),
    last_error_code: errorCodeFor(message),
  }));
  log[outage.noteFailure(message)](`[SupportSnapshot] Not sent (attempt ${attempts}): ${message}`);
}
