import { log } from '../../platform/log.ts';
import { Refusal } from '../../rules/refusal.ts';
import type { FailurePolicy } from './failures.ts';

/** Answers whatever is not a refusal with one status and the route's own words. */
export function answeredAs(
  status: number,
  words: string | ((error: unknown) => string),
  logAs?: string,
): FailurePolicy {
  return {
    translate(error) {
      if (error instanceof Refusal) return undefined;
      if (logAs) log.error(logAs, error);
      return new Refusal(status, typeof words === 'string' ? words : words(error));
    },
  };
}
