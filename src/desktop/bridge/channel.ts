import type { BrowserWindow } from 'electron';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { errorMessage } from '../../rules/errors.ts';

/**
 * One named message of the page: its name, its handler and, where that differs from `UNAUTHORIZED`, what an untrusted
 * sender is told. The handler runs only for the live main window's own page, and its arguments are unchecked.
 */
export type Channel = readonly [
  name: string,
  handler: (args: unknown[], mainWindow: BrowserWindow) => unknown,
  refusal?: object,
];

export const SUCCESS = { success: true } as const;
export const failure = (error: string) => ({ success: false, error }) as const;

export const UNAUTHORIZED = { error: 'Unauthorized sender' } as const;
export const UNAUTHORIZED_WRITE = failure(UNAUTHORIZED.error);

/** Waits until any maintenance ends, and returns a failure as a result. Rejects only during the shutdown. */
export function usingDatabase(work: () => unknown, answerTo: (error: string) => object = (error) => ({ error })) {
  return withDatabaseRequest(() => {
    try {
      return work();
    } catch (error) {
      return answerTo(errorMessage(error));
    }
  });
}
