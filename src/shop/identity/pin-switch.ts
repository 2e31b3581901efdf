import type { UserRow } from '../../db/rows/staff.ts';
import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { verifyPinAsync } from '../../platform/pin-hash.ts';
import { isStaffPin, pinText } from '../../rules/access/credentials.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { listLoginPinHolders } from './accounts.ts';
import { findLiveSession, type LiveSession } from './live-session.ts';
import { buildLocalTenant, LOCAL_TENANT_ID } from './local-tenant.ts';
import { forgiveLoginPinAttempt, isLoginPinLocked, recordLoginPinFailure } from './pin-attempts.ts';
import { trustedRegisterDeviceId } from './register-trust.ts';
import { signInTimeOf, verifyDeviceToken } from './session-tokens.ts';
import { endSession, grantSession } from './sessions.ts';
import { signedInUser } from './sign-in.ts';

/** Signs in the user with this login PIN. The register must have a live session or a trusted device token. */
export async function switchUserByPin(body: Fields, token: string | undefined, address: string) {
  const session = findLiveSession(token);
  const register = session ? `session:${session.user.userId}` : `device:${requireTrustedDevice(body.device_token)}`;
  const account = await identify(pinText(body.pin), [
    `pin-switch:${normalizeIpForRateLimit(address)}`,
    `pin-switch:${register}`,
  ]);

  const remember = session ? session.claims.remember === true : true;
  const auth_time = earlierSignInOf(account.id, session, body.device_token);
  const grant = grantSession(account, { tenantId: LOCAL_TENANT_ID, remember, auth_time });
  if (session) endSession(token);
  return { ...grant, user: signedInUser(account), tenant: buildLocalTenant(account.id, account.role) };
}

/**
 * If the session or device token is this user's own, the new token keeps its sign-in time. Otherwise a thief who knows
 * the PIN could stay signed in after a password change by switching again and again.
 */
function earlierSignInOf(userId: string, session: LiveSession | undefined, deviceToken: unknown): number | undefined {
  if (session) return session.user.userId === userId ? signInTimeOf(session.claims) : undefined;
  const device = verifyDeviceToken(toText(deviceToken));
  return device?.issuerId === userId ? signInTimeOf(device) : undefined;
}

function requireTrustedDevice(deviceToken: unknown): string {
  return trustedRegisterDeviceId(deviceToken) ?? refuse(401, 'This device is not trusted for PIN sign-in');
}

/** Wrong PINs answer 403, because a 401 would end the session of the register that asked. */
async function identify(pin: string, counterKeys: string[]): Promise<UserRow> {
  if (counterKeys.some((key) => isLoginPinLocked(key))) throw new Refusal(429, 'Too many wrong PINs. Try again later.');
  if (!isStaffPin(pin)) throw new Refusal(400, 'PIN must be between 4 and 6 numeric digits');

  // Counted before the slow comparisons, so that guesses sent together cannot avoid the lock.
  for (const key of counterKeys) recordLoginPinFailure(key);
  const [match, second] = await holdersOf(pin);
  if (second) throw new Refusal(403, 'This PIN is shared by several staff members', { code: 'login_pin_ambiguous' });
  if (!match) throw new Refusal(403, 'Wrong PIN', { code: 'login_pin_wrong' });
  for (const key of counterKeys) forgiveLoginPinAttempt(key);
  return match;
}

/** The accounts are read again after the slow comparisons, so that a PIN withdrawn meanwhile does not count. */
async function holdersOf(pin: string): Promise<UserRow[]> {
  const matchedHashes = new Map<string, UserRow['login_pin_hash']>();
  for (const { id, login_pin_hash } of listLoginPinHolders()) {
    if (await verifyPinAsync(login_pin_hash, pin)) matchedHashes.set(id, login_pin_hash);
  }
  return listLoginPinHolders().filter(({ id, login_pin_hash }) => matchedHashes.get(id) === login_pin_hash);
}
