import { log } from '../../platform/log.ts';

/** Reads a figure that only informs. Its failure is logged and holds up neither the close nor the rest of the report. */
export function optionalSection<Value, Fallback>(logAs: string, fallback: Fallback, read: () => Value) {
  try {
    return read();
  } catch (error) {
    log.error(logAs, error);
    return fallback;
  }
}
