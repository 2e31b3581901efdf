import { MINUTE_MS } from '../../../rules/durations.ts';
import { isUnder } from '../path-prefixes.ts';
import { supportSnapshotSender } from './sender.ts';
import { readConsent, updateState } from './state.ts';

const CHANGE_DELAY_MS = 2 * MINUTE_MS;
const DAY_CLOSE_DELAY_MS = 20_000;
const MAX_REASONS = 10;

/** A timer may fire a little early, and the run would then find nothing due. */
const TIMER_MARGIN_MS = 50;

const CHANGE_REASONS = [
  ['/api/cash-closures', 'day_close'],
  ['/api/cash-sessions', 'shift'],
  ['/api/payroll', 'payroll'],
  ['/api/staff', 'staff'],
  ['/api/settings', 'settings'],
  ['/api/expenses', 'expenses'],
  ['/api/products', 'catalog'],
  ['/api/categories', 'catalog'],
] as const;

/** Called after every successful write. */
export function noteSupportSnapshotWrite(requestPath: string): void {
  const path = requestPath.toLowerCase();
  const reason = CHANGE_REASONS.find(([prefix]) => isUnder(path, [prefix]))?.[1];
  if (reason) markSupportSnapshotChanged(reason);
}

/** Each change restarts the delay, so that a burst of changes sends one snapshot. It never shortens a back-off. */
function markSupportSnapshotChanged(reason: string): void {
  if (readConsent() !== 'granted') return;
  const delayMs = reason === 'day_close' ? DAY_CLOSE_DELAY_MS : CHANGE_DELAY_MS;
  updateState(({ revision, reasons, attempts, next_attempt_at }) => ({
    revision: revision + 1,
    pending: true,
    reasons: [...new Set([...reasons, reason])].slice(-MAX_REASONS),
    next_attempt_at: Math.max(attempts > 0 ? next_attempt_at : 0, Date.now() + delayMs),
  }));
  supportSnapshotSender.kickAfter(delayMs + TIMER_MARGIN_MS);
}
