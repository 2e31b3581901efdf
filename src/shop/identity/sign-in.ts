import bcrypt from 'bcrypt';
import type { UserRow } from '../../db/rows/staff.ts';
import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { normalizeEmail } from '../../rules/access/credentials.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { findActiveAccountByEmail, parseCategoryIds, userRecord } from './accounts.ts';
import { buildLocalTenant } from './local-tenant.ts';
import {
  checkLoginRateLimit,
  FAILED_LOGIN_LOCKOUT_MINUTES,
  incrementFailedLogin,
  resetSuccessfulLogin,
} from './login-lockout.ts';
import { withPinVerificationLock } from './pin-attempts.ts';
import { issueRegisterDeviceToken } from './register-trust.ts';
import { grantSession } from './sessions.ts';

/** Throws a refusal for an account that may not sign in here. */
type Admission = (account: UserRow) => void;

/** Signs someone in at the till by e-mail and password. */
export async function signIn(body: Fields, address: string) {
  const account = await authenticateByPassword(body, address);
  return {
    ...grantSession(account, { remember: Boolean(body.rememberMe) }),
    user: signedInUser(account),
    tenants: [buildLocalTenant(account.id, account.role)],
    device_token: body.trustDevice === true ? issueRegisterDeviceToken(account) : undefined,
  };
}

export function signedInUser(account: UserRow) {
  return { ...userRecord(account), category_ids: parseCategoryIds(account.category_ids) };
}

/**
 * The active account with the body's `email` and `password`, subject to the lockout of the client's address. When
 * `admit` refuses the account, the failure count does not change. Attempts from one address run one at a time, so that
 * each sees the count that the previous one left.
 */
export function authenticateByPassword(body: Fields, address: string, admit?: Admission): Promise<UserRow> {
  return withPinVerificationLock(`sign-in:${normalizeIpForRateLimit(address)}`, () => attempt(body, address, admit));
}

async function attempt(body: Fields, address: string, admit?: Admission): Promise<UserRow> {
  const lockout = checkLoginRateLimit(address);
  if (!lockout.allowed) {
    const minutes = lockout.waitMinutes;
    throw new Refusal(429, `Too many failed attempts. Try again in ${minutes} minutes.`, { lockout_minutes: minutes });
  }
  const email = normalizeEmail(body.email);
  if (!email || !body.password) throw new Refusal(400, 'Email and password required');

  const account = await findAccountByPassword(email, body.password);
  if (!account) {
    const remaining = incrementFailedLogin(address);
    throw new Refusal(401, 'Invalid credentials', {
      attempts_remaining: remaining,
      lockout_minutes: remaining === 0 ? FAILED_LOGIN_LOCKOUT_MINUTES : undefined,
    });
  }
  admit?.(account);
  resetSuccessfulLogin(address);
  return account;
}

/** The account is read again after the slow comparison, so that a password or an account withdrawn meanwhile fails. */
async function findAccountByPassword(email: string, password: unknown): Promise<UserRow | undefined> {
  const hash = findActiveAccountByEmail(email)?.password;
  if (!hash || typeof password !== 'string') return undefined;
  const matches = await bcrypt.compare(password, hash).catch(() => false);
  const account = findActiveAccountByEmail(email);
  return matches && account?.password === hash ? account : undefined;
}
