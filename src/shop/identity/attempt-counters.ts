/** The two ways to limit wrong guesses. Both are kept in memory, so a restart clears every lock. */
import { MINUTE_MS } from '../../rules/durations.ts';

const SWEEP_ABOVE_KEYS = 500;

/** A period with more than its full length left has ended: the clock has been set back since it began. */
function isUnderWay(end: number, lengthMs: number): boolean {
  const left = end - Date.now();
  return left >= 0 && left <= lengthMs;
}

/** Allows each key a number of attempts in a fixed window, which starts at the first counted attempt. */
export class AttemptWindows {
  private readonly windows = new Map<string, { count: number; readonly resetAt: number }>();

  constructor(
    private readonly maxAttempts: number,
    private readonly windowMs: number,
  ) {}

  isSpent(key: string): boolean {
    return (this.live(key)?.count ?? 0) >= this.maxAttempts;
  }

  count(key: string): void {
    if (this.windows.size > SWEEP_ABOVE_KEYS) {
      for (const known of this.windows.keys()) this.live(known);
    }
    const window = this.live(key);
    if (window) window.count += 1;
    else this.windows.set(key, { count: 1, resetAt: Date.now() + this.windowMs });
  }

  /** Gives one attempt back. The window still ends when it would have. */
  forgive(key: string): void {
    const window = this.live(key);
    if (window && window.count > 0) window.count -= 1;
  }

  forget(key: string): void {
    this.windows.delete(key);
  }

  forgetAll(): void {
    this.windows.clear();
  }

  private live(key: string) {
    const window = this.windows.get(key);
    if (window && isUnderWay(window.resetAt, this.windowMs)) return window;
    this.forget(key);
    return undefined;
  }
}

/** Locks a key after a number of failures in a row. Only a success or the end of the lock resets the count. */
export class Lockouts {
  private readonly failures = new Map<string, { count: number; lockedUntil?: number }>();

  constructor(
    private readonly maxFailures: number,
    private readonly lockMinutes: number,
  ) {}

  /** The rest of the key's lock, rounded up; 0 when it is not locked. */
  minutesLeft(key: string): number {
    const lockedUntil = this.failures.get(key)?.lockedUntil;
    if (lockedUntil === undefined) return 0;
    const left = lockedUntil - Date.now();
    if (left > 0 && isUnderWay(lockedUntil, this.lockMinutes * MINUTE_MS)) return Math.ceil(left / MINUTE_MS);
    this.forget(key);
    return 0;
  }

  /** Counts a failure and gives the attempts that remain. */
  count(key: string): number {
    const count = (this.failures.get(key)?.count ?? 0) + 1;
    const remaining = Math.max(0, this.maxFailures - count);
    this.failures.set(key, { count, lockedUntil: remaining ? undefined : Date.now() + this.lockMinutes * MINUTE_MS });
    return remaining;
  }

  forget(key: string): void {
    this.failures.delete(key);
  }

  forgetAll(): void {
    this.failures.clear();
  }
}
