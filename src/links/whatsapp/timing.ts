import { toDbTimestamp } from '../../db/timestamps.ts';
import { seam } from '../../platform/seam.ts';

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

export type StopTimer = () => void;

/** The service's waits and its chance. The time of day is `Date.now()`, as everywhere else. */
export interface Timing {
  after(ms: number, action: () => void): StopTimer;
  /** From 0 up to but not including 1. */
  random(): number;
}

export const SYSTEM_TIMING: Timing = {
  after(ms, action) {
    const timer = setTimeout(action, ms).unref();
    return () => clearTimeout(timer);
  },
  random: Math.random,
};

export const timing = seam<Timing>('the timing of WhatsApp');

export function after(ms: number, action: () => void): StopTimer {
  return timing.get().after(ms, action);
}

/** A whole number from `min` up to but not including `max`. */
export function randomBetween(min: number, max: number): number {
  return min + Math.floor(timing.get().random() * (max - min));
}

/** The start of a window that ends now, in the stored form. */
export function ago(ms: number): string {
  return toDbTimestamp(Date.now() - ms);
}
