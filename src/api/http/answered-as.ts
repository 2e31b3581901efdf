import { log } from '../../platform/log.ts';
import { Refusal } from '../../rules/refusal.ts';
import type { FailurePolicy } from './failures.ts';

/** Answers every error that is not a refusal with one status and the route's own message. */
export function answeredAs(
  status: number,
  message: string | ((error: unknown) => string),
  logAs?: string,
): FailurePolicy {
  return {
    translate(error) {
      if (error instanceof Refusal) return undefined;
      if (logAs) log.error(logAs, error);
      return new Refusal(status, typeof message === 'string' ? message : message(error));
    },
  };
}
