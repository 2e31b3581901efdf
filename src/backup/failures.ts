import { log } from '../platform/log.ts';
import { errorMessage } from '../rules/errors.ts';
import { Refusal } from '../rules/refusal.ts';

export function reasonOf(error: unknown, fallback = 'unknown error'): string {
  return errorMessage(error) || fallback;
}

/** Logs why an operation failed. The caller learns only that it failed. */
export function reportFailure(logLine: string, error: unknown, message: string): Refusal {
  log.error(logLine, error);
  return new Refusal(500, message);
}

/** For tidying up, where the outcome that matters has been decided already. */
export function ignoringFailure(tidy: () => unknown): void {
  try {
    tidy();
  } catch {
    // What is left behind does no harm.
  }
}

export function requireTypedPhrase(typed: unknown, phrase: string): void {
  if (typed !== phrase) throw new Refusal(400, `Type "${phrase}" to confirm`);
}
