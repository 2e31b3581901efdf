import { fieldsOf, toText } from './fields.ts';

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : toText(error);
}

/** The `code` of a system, SQLite or coded error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  const { code } = fieldsOf(error);
  return typeof code === 'string' ? code : undefined;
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
