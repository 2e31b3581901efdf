import { seam } from '../../platform/seam.ts';

export type StopTimer = () => void;

/** The service's timers and random numbers. The time of day is `Date.now()`, as everywhere else. */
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
