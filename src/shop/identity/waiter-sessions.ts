import type { UserRow } from '../../db/rows/staff.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findAccount } from './accounts.ts';
import { hasPermission, publishedPermissions } from './authorization.ts';
import { findLiveSession } from './live-session.ts';
import type { RequestUser } from './request-user.ts';
import { sessionLifetimeSeconds, signSessionToken } from './session-tokens.ts';
import { invalidToken, signInClaims } from './sessions.ts';
import { authenticateByPassword } from './sign-in.ts';

/** Signs a waiter in at a terminal. The token is an ordinary one, so the main listener accepts forwarded calls. */
export async function signInWaiter(body: Fields, address: string) {
  const account = await authenticateByPassword(body, address, ({ id }) => assertMayWait(id));
  return {
    access_token: signSessionToken(signInClaims(account), sessionLifetimeSeconds(Boolean(body.remember_me))),
    user: waiterRecord(account),
  };
}

/** The waiter behind a token. The account and its permission are read again for every request. */
export function requireWaiter(token: string | undefined): RequestUser {
  const user = findLiveSession(token ?? refuse(401, 'No token provided'))?.user;
  if (!user) throw invalidToken();
  assertMayWait(user.userId);
  return user;
}

export function describeWaiter(userId: string) {
  const account = findAccount(userId);
  if (!account) throw invalidToken();
  return waiterRecord(account);
}

function assertMayWait(userId: string): void {
  if (hasPermission(userId, 'server-app.use')) return;
  throw new Refusal(403, 'Access denied. Only server, manager, or owner accounts allowed.', {
    code: 'permission_denied',
  });
}

function waiterRecord({ id, name, email, role }: UserRow) {
  return { id, name, email, role, ...publishedPermissions(id) };
}
