import { setTimeout as pause } from 'node:timers/promises';
import { onTestFinished, vi } from 'vitest';

/** Where every test of the running register begins: a Tuesday, 08:00 in New York. */
export const TEST_START = '2026-03-10T12:00:00Z';

/** The time of day is frozen until a test moves it. Timers stay real, because sockets need them. */
export const clock = {
  set(instant: string | number | Date): void {
    vi.setSystemTime(instant);
  },
  advance({ days = 0, hours = 0, minutes = 0, seconds = 0 }): void {
    vi.setSystemTime(Date.now() + (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000);
  },
};

/** For the rest of the test, new timers fire only when it advances them, and that moves the time of day too. */
export function holdTimers(): void {
  vi.useRealTimers();
  vi.useFakeTimers({
    now: new Date(TEST_START),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  onTestFinished(() => void vi.useRealTimers());
}

/** Polls in real time, also while a test holds the timers. */
export async function until<T>(probe: () => T): Promise<NonNullable<T>> {
  for (;;) {
    const value = probe();
    if (value) return value;
    await pause(5);
  }
}
