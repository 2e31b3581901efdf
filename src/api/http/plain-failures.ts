import { log } from '../../platform/log.ts';
import { Refusal } from '../../rules/refusal.ts';
import { RegionalNotConfiguredError } from '../../rules/regional/regional-snapshot.ts';
import type { FailurePolicy } from './failures.ts';

/** For the routes to which a store without a country is a failure like any other, and not a 409. */
export function plainFailures(logAs = '[API] Internal error:', message = 'Internal server error'): FailurePolicy {
  const translate = (error: unknown) => {
    if (!(error instanceof RegionalNotConfiguredError)) return undefined;
    log.error(logAs, error);
    return new Refusal(500, message);
  };
  return { logAs, message, translate };
}

/** For the routes that answer a store without a country with the error code instead of the message. */
export function missingCountryAsCode(error: unknown): Refusal | undefined {
  return error instanceof RegionalNotConfiguredError ? new Refusal(409, 'regional_not_configured') : undefined;
}
