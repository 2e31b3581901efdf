import { MINUTE_MS } from '../../rules/durations.ts';
import { AttemptWindows } from './attempt-counters.ts';

const PIN_MAX_ATTEMPTS = 5;
const PIN_WINDOW_MS = 15 * MINUTE_MS;
const LOGIN_PIN_MAX_FAILURES = 5;

/** Keyed "pin:<address>:<action>", so that every approval has a budget of its own. */
const approvalAttempts = new AttemptWindows(PIN_MAX_ATTEMPTS, PIN_WINDOW_MS);
const loginFailures = new AttemptWindows(LOGIN_PIN_MAX_FAILURES, PIN_WINDOW_MS);
const lastVerifications = new Map<string, Promise<unknown>>();

export function isPinRateLimited(key: string): boolean {
  return approvalAttempts.isSpent(key);
}

/** Counts one approval attempt. False when the window's attempts had been used already. */
export function checkPinRateLimit(key: string): boolean {
  if (isPinRateLimited(key)) return false;
  approvalAttempts.count(key);
  return true;
}

export function clearPinRateLimit(key: string): void {
  approvalAttempts.forget(key);
}

/**
 * Runs the verifications of one key one after another. Comparing a PIN or a password is slow and asynchronous, so
 * guesses sent together would otherwise all pass the budget test before the first had been counted.
 */
export async function withPinVerificationLock<T>(key: string, verify: () => Promise<T>): Promise<T> {
  const verification = (lastVerifications.get(key) ?? Promise.resolve()).then(verify, verify);
  lastVerifications.set(key, verification);
  try {
    return await verification;
  } finally {
    if (lastVerifications.get(key) === verification) lastVerifications.delete(key);
  }
}

export function isLoginPinLocked(key: string): boolean {
  return loginFailures.isSpent(key);
}

/** Call it before the comparison, so that guesses sent together are all counted. */
export function recordLoginPinFailure(key: string): void {
  loginFailures.count(key);
}

/** Takes back the one attempt that was right. Earlier failures stay, so a known PIN cannot reset the count. */
export function forgiveLoginPinAttempt(key: string): void {
  loginFailures.forgive(key);
}

/** Lifts every PIN lock, as a restart does. Exported for tests. */
export function forgetPinAttempts(): void {
  approvalAttempts.forgetAll();
  loginFailures.forgetAll();
  lastVerifications.clear();
}
