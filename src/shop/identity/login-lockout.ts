import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';

export const FAILED_LOGIN_MAX_ATTEMPTS = 5;
export const FAILED_LOGIN_LOCKOUT_MINUTES = 15;

const MINUTE_MS = 60_000;

/** One table for all three listeners. Failures do not age: only a correct sign-in or a served lock forgets them. */
const failures = new Map<string, { count: number; lockedUntil: number }>();

export function checkLoginRateLimit(address: string): { allowed: true } | { allowed: false; waitMinutes: number } {
  const lockedUntil = failures.get(normalizeIpForRateLimit(address))?.lockedUntil;
  if (!lockedUntil) return { allowed: true };
  const remainingMs = lockedUntil - Date.now();
  if (remainingMs > 0) return { allowed: false, waitMinutes: Math.ceil(remainingMs / MINUTE_MS) };
  resetSuccessfulLogin(address);
  return { allowed: true };
}

/** Counts a wrong e-mail or password and gives the attempts that remain. */
export function incrementFailedLogin(address: string): number {
  const key = normalizeIpForRateLimit(address);
  const count = (failures.get(key)?.count ?? 0) + 1;
  const locks = count >= FAILED_LOGIN_MAX_ATTEMPTS;
  failures.set(key, { count, lockedUntil: locks ? Date.now() + FAILED_LOGIN_LOCKOUT_MINUTES * MINUTE_MS : 0 });
  return Math.max(0, FAILED_LOGIN_MAX_ATTEMPTS - count);
}

export function resetSuccessfulLogin(address: string): void {
  failures.delete(normalizeIpForRateLimit(address));
}

export function clearLoginRateLimits(): void {
  failures.clear();
}
