import { log } from '../../platform/log.ts';

/** Reads a figure that is only for information. A failure is logged and stops neither the close nor the report. */
export function optionalSection<Value, Fallback>(logAs: string, fallback: Fallback, read: () => Value) {
  try {
    return read();
  } catch (error) {
    log.error(logAs, error);
    return fallback;
  }
}
