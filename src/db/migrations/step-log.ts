import { log } from '../../platform/log.ts';

let muted = false;

/** The log of the migration steps. It is silent while they build a reference schema, which is not the shop's data. */
export const stepLog = {
  /** For lines with a guest's number. It stays out of the log file, which support tickets take along. */
  debug(line: string): void {
    if (!muted) log.debug(line);
  },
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
