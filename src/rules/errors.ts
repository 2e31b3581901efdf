import { fieldsOf, textOrUndefined, toText } from './fields.ts';

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : toText(error);
}

/** The `code` of a system, SQLite or coded error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  return textOrUndefined(fieldsOf(error).code);
}

/** An error that callers tell apart by its `code`. */
export class CodedError extends Error {
  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** What was read, or undefined when reading throws: for sources whose absence or damage is no fault. */
export function unlessUnreadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** A test that throws has failed. */
export function holds(test: () => boolean): boolean {
  return unlessUnreadable(test) ?? false;
}
