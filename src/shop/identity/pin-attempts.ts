export const PIN_MAX_ATTEMPTS = 5;
export const PIN_WINDOW_MS = 15 * 60_000;
const LOGIN_PIN_MAX_FAILURES = 5;
const SWEEP_ABOVE_KEYS = 500;

/** A window opens with the first counted attempt and does not slide. */
interface AttemptWindow {
  count: number;
  readonly resetAt: number;
}

type AttemptTable = Map<string, AttemptWindow>;

/** Keyed "pin:<address>:<action>", so that every approval has a budget of its own. */
const approvalAttempts: AttemptTable = new Map();
const loginFailures: AttemptTable = new Map();
const lastVerifications = new Map<string, Promise<unknown>>();

export function isPinRateLimited(key: string): boolean {
  return countOf(approvalAttempts, key) >= PIN_MAX_ATTEMPTS;
}

/** Counts one approval attempt. False when the window's attempts had been used already. */
export function checkPinRateLimit(key: string): boolean {
  if (approvalAttempts.size > SWEEP_ABOVE_KEYS) {
    for (const known of approvalAttempts.keys()) liveWindow(approvalAttempts, known);
  }
  if (isPinRateLimited(key)) return false;
  countAttempt(approvalAttempts, key);
  return true;
}

export function clearPinRateLimit(key: string): void {
  approvalAttempts.delete(key);
}

/**
 * Runs the verifications of one key one after another. Comparing a PIN is slow and asynchronous, so guesses sent
 * together would otherwise all pass the budget test before the first had been counted.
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
  return countOf(loginFailures, key) >= LOGIN_PIN_MAX_FAILURES;
}

/** Call it before the comparison, so that guesses sent together are all counted. */
export function recordLoginPinFailure(key: string): void {
  countAttempt(loginFailures, key);
}

/** Gives back the one attempt that turned out right. Earlier failures stay, so a known PIN washes out no guess. */
export function forgiveLoginPinAttempt(key: string): void {
  const window = loginFailures.get(key);
  if (window && window.count > 0) window.count -= 1;
}

/** Lifts every PIN lock, as a restart does. */
export function forgetPinAttempts(): void {
  approvalAttempts.clear();
  loginFailures.clear();
  lastVerifications.clear();
}

function liveWindow(table: AttemptTable, key: string): AttemptWindow | undefined {
  const window = table.get(key);
  if (window && window.resetAt >= Date.now()) return window;
  table.delete(key);
  return undefined;
}

function countOf(table: AttemptTable, key: string): number {
  return liveWindow(table, key)?.count ?? 0;
}

function countAttempt(table: AttemptTable, key: string): void {
  const window = liveWindow(table, key);
  if (window) window.count += 1;
  else table.set(key, { count: 1, resetAt: Date.now() + PIN_WINDOW_MS });
}
