import { MemoryStore, type Options, rateLimit } from 'express-rate-limit';
import { MINUTE_MS } from '../../rules/durations.ts';
import type { Guard } from './router.ts';

const stores: MemoryStore[] = [];

/** The clients' budgets. One with more than a whole window left was begun before the clock was set back, and ends. */
class Budgets extends MemoryStore {
  override increment(key: string) {
    const budget = this.current.get(key) ?? this.previous.get(key);
    if (budget && Number(budget.resetTime) - Date.now() > this.windowMs) void this.resetKey(key);
    return super.increment(key);
  }
}

/** Limits requests per client address, by default per minute. Routes that share the guard share its count. */
export function requestLimit(options: Partial<Options> & Pick<Options, 'limit'>): Guard {
  const store = new Budgets();
  stores.push(store);
  return rateLimit({
    windowMs: MINUTE_MS,
    standardHeaders: true,
    legacyHeaders: false,
    validate: false,
    ...options,
    store,
  });
}

/** Empties every budget, as a restart does. Exported for tests. */
export function forgetRequestCounts(): void {
  for (const store of stores) void store.resetAll();
}
