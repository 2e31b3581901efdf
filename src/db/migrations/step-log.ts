import { log } from '../../platform/log.ts';

let muted = false;

/** The log of the migration steps. It is silent while they build a reference schema, which is not the shop's data. */
export const stepLog = {
  info(line: string): void {
    if (!muted) log.info(line);
  },
  warn(line: string): void {
    if (!muted) log.warn(line);
  },
};

export function withoutStepLog(work: () => void): void {
  muted = true;
  try {
    work();
  } finally {
    muted = false;
  }
}
