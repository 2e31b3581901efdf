import { vi } from 'vitest';

/** Where every test of the running register begins: a Tuesday, 08:00 in New York. */
export const TEST_START = '2026-03-10T12:00:00Z';

/** The time of day stands still until a test moves it. Timers stay real, because sockets need them. */
export const clock = {
  set(instant: string | number | Date): void {
    vi.setSystemTime(instant);
  },
  advance({ days = 0, hours = 0, minutes = 0, seconds = 0 }): void {
    vi.setSystemTime(Date.now() + (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000);
  },
};
