import { MemoryStore, type Options, rateLimit } from 'express-rate-limit';
import { MINUTE_MS } from '../../rules/durations.ts';
import type { Guard } from './router.ts';

const stores: MemoryStore[] = [];

/** A budget of requests a client address and minute, unless told otherwise. All routes that share the guard share it. */
export function requestLimit(options: Partial<Options> & Pick<Options, 'limit'>): Guard {
  const store = new MemoryStore();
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

/** Empties every budget, as a restart does. */
export function forgetRequestCounts(): void {
  for (const store of stores) void store.resetAll();
}
