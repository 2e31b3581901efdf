import { replacementSignal } from '../../db/connection.ts';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { CodedError, errorCode } from '../../rules/errors.ts';

const CONNECTION_REPLACED = 'ERR_WALLET_CARD_CONNECTION_REPLACED';

let connectionNumber = 0;

/** Runs one synchronous step on the database. It waits out a maintenance, and fails once the work is obsolete. */
export type DatabaseStep = <T>(step: () => T) => Promise<T>;

/**
 * Work that waits for the service must use the database only through the returned function. A late answer for an
 * earlier connection or database then cannot mark the new key invalid, move the new cursor or bring rows back.
 */
export function beginWork(): DatabaseStep {
  const begunUnder = connectionNumber;
  const replaced = replacementSignal();
  return (step) =>
    withDatabaseRequest(() => {
      const isObsolete = begunUnder !== connectionNumber || replaced.aborted;
      if (isObsolete) throw new CodedError(CONNECTION_REPLACED, 'The connection was replaced');
      return step();
    });
}

/** Makes all work that has begun so far obsolete. */
export function abandonWork(): void {
  connectionNumber += 1;
}

/** Work that a connect, a disconnect, a replaced database or the shutdown has cut short has not failed; it just ends. */
export function isAbandoned(error: unknown): boolean {
  const code = errorCode(error);
  return code === CONNECTION_REPLACED || code === 'ERR_SHUTDOWN_ABORTED';
}
