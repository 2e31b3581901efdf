import type { UserRow } from '../../db/rows/staff.ts';
import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { verifyPinAsync } from '../../platform/pin-hash.ts';
import { isStaffPin, pinText } from '../../rules/access/credentials.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { listLoginPinHolders } from './accounts.ts';
import { buildLocalTenant, LOCAL_TENANT_ID } from './local-tenant.ts';
import { forgiveLoginPinAttempt, isLoginPinLocked, recordLoginPinFailure } from './pin-attempts.ts';
import { trustedRegisterDeviceId } from './register-trust.ts';
import { endSession, findSession, grantSession } from './sessions.ts';
import { signedInUser } from './sign-in.ts';

/** Hands a register, proven by a live session or by its device token, to whoever holds the login PIN. */
export async function switchUserByPin(body: Fields, token: string | undefined, address: string) {
  const session = findSession(token);
  const register = session ? `session:${session.account.id}` : `device:${requireTrustedDevice(body.device_token)}`;
  const account = await identify(pinText(body.pin), [
    `pin-switch:${normalizeIpForRateLimit(address)}`,
    `pin-switch:${register}`,
  ]);

  const remember = session ? session.claims.remember === true : true;
  const grant = grantSession(account, { tenantId: LOCAL_TENANT_ID, remember });
  endSession(session?.token);
  return { ...grant, user: signedInUser(account), tenant: buildLocalTenant(account.id, account.role) };
}

function requireTrustedDevice(deviceToken: unknown): string {
  return trustedRegisterDeviceId(deviceToken) ?? refuse(401, 'This device is not trusted for PIN sign-in');
}

/** Wrong PINs answer 403, because a 401 would end the session of the register that asked. */
async function identify(pin: string, counterKeys: string[]): Promise<UserRow> {
  if (counterKeys.some((key) => isLoginPinLocked(key))) throw new Refusal(429, 'Too many wrong PINs. Try again later.');
  if (!isStaffPin(pin)) throw new Refusal(400, 'PIN must be between 4 and 6 numeric digits');

  // Counted before the slow comparisons, so that a burst of guesses cannot outrun the lock.
  for (const key of counterKeys) recordLoginPinFailure(key);
  const [match, second] = await holdersOf(pin);
  if (second) throw new Refusal(403, 'This PIN is shared by several staff members', { code: 'login_pin_ambiguous' });
  if (!match) throw new Refusal(403, 'Wrong PIN', { code: 'login_pin_wrong' });
  for (const key of counterKeys) forgiveLoginPinAttempt(key);
  return match;
}

async function holdersOf(pin: string): Promise<UserRow[]> {
  const matches: UserRow[] = [];
  for (const account of listLoginPinHolders()) {
    if (await verifyPinAsync(account.login_pin_hash, pin)) matches.push(account);
  }
  return matches;
}
