import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { Lockouts } from './attempt-counters.ts';

const FAILED_LOGIN_MAX_ATTEMPTS = 5;
export const FAILED_LOGIN_LOCKOUT_MINUTES = 15;

/** Counted by client address, and shared by all three listeners. */
const failedLogins = new Lockouts(FAILED_LOGIN_MAX_ATTEMPTS, FAILED_LOGIN_LOCKOUT_MINUTES);

export function checkLoginRateLimit(address: string): { allowed: true } | { allowed: false; waitMinutes: number } {
  const waitMinutes = failedLogins.minutesLeft(normalizeIpForRateLimit(address));
  return waitMinutes > 0 ? { allowed: false, waitMinutes } : { allowed: true };
}

/** Counts a wrong e-mail or password and gives the attempts that remain. */
export function incrementFailedLogin(address: string): number {
  return failedLogins.count(normalizeIpForRateLimit(address));
}

export function resetSuccessfulLogin(address: string): void {
  failedLogins.forget(normalizeIpForRateLimit(address));
}

/** Exported for tests. */
export function clearLoginRateLimits(): void {
  failedLogins.forgetAll();
}
