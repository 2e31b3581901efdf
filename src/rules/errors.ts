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

/** The result of `read`, or undefined when it throws. For sources that may be missing or damaged. */
export function unlessUnreadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** The result of the test, or false when it throws. */
export function holds(test: () => boolean): boolean {
  return unlessUnreadable(test) ?? false;
}
