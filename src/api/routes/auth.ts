/*
 * Answers the calls for sign-in, sessions, password recovery and first set-up by handing them to
 * the identity and setup modules. The support guard covers the whole table. Handlers that need a
 * session take the bearer token through `tokenOf` and pass it to `requireSession`, while recovery
 * and store initialisation stand behind `requireLocalSetup` instead. Recovery by mail takes
 * several calls: a request, then polling for verification and status, then completion.
 */
import { isLiveSupportRequest } from '../../links/support/remote/sessions.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import {
  completeEmailRecovery,
  readEmailVerification,
  readResetStatus,
  requestEmailRecovery,
} from '../../shop/identity/email-recovery.ts';
import { recoverByMasterPin, recoverBySetupKey } from '../../shop/identity/owner-recovery.ts';
import { changeOwnPassword } from '../../shop/identity/password-change.ts';
import { switchUserByPin } from '../../shop/identity/pin-switch.ts';
import { bearerToken, unverifiedClaims } from '../../shop/identity/session-tokens.ts';
import {
  describeSession,
  endSession,
  invalidToken,
  refreshSession,
  requireSession,
  selectTenant,
} from '../../shop/identity/sessions.ts';
import { signIn } from '../../shop/identity/sign-in.ts';
import { getSetupStatus, setUpStore } from '../../shop/setup/first-run.ts';
import { Answer } from '../http/answer.ts';
import { clientAddress } from '../http/client-address.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requireConfiguredSetupKey, requireLocalSetup } from '../http/local-setup-guard.ts';
import { authRateLimit, loginAuthRateLimit } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, type Guard, router } from '../http/router.ts';

/** The screens poll while they wait for a mail to be answered. */
const POLLING_LIMIT = 600;

/**
 * Paths are compared whole and written as in the route table, without `/api/auth`. A new route
 * stays closed to support tokens until its path is added here, and even then only GET gets
 * through.
 */
const SUPPORT_READABLE_PATHS = ['/me', '/setup/status'];

const SIGN_IN: FailurePolicy = { logAs: '[Auth] Login error:' };
/**
 * A `Refusal` keeps its own status and message; anything else thrown, even an unexpected error, is
 * answered as an invalid token. A client of these routes therefore cannot tell a broken token from
 * an internal failure.
 */
const SESSION: FailurePolicy = { translate: (error) => (error instanceof Refusal ? error : invalidToken()) };
const RECOVERY: FailurePolicy = { logAs: '[Auth] Password recovery error:' };
const HOSTED_RECOVERY: FailurePolicy = { logAs: '[API] Hosted owner password reset error:' };
const SETUP: FailurePolicy = { logAs: '[Auth] Setup error:', message: 'Setup failed' };

/** Keeps remote support off the routes that ask for no session, such as sign-in and recovery. */
const confineSupportTokens: Guard = (req, _res, next) => {
  // The claims are not verified at this point, so they may only be used to turn a request away.
  // Passing this guard proves nothing about the caller.
  const claims = unverifiedClaims(tokenOf(req) ?? '');
  const readsOnly = req.method === 'GET' && SUPPORT_READABLE_PATHS.includes(req.path);
  // A token without the support claim goes straight on. With it, POST `/login` is refused at once
  // because `readsOnly` is false, while GET `/me` still depends on `isLiveSupportRequest`.
  if (claims.support && !(readsOnly && isLiveSupportRequest(req, claims))) throw invalidToken();
  next();
};

/** `requireAuth` lets all of these through without a session; those that need one check it themselves. */
export const authRoutes = router(
  [
    ['POST', '/login', loginAuthRateLimit(), failing(SIGN_IN, (req) => signIn(bodyOf(req), clientAddress(req)))],
    ['POST', '/tenants/select', failing(SESSION, (req) => selectTenant(requireSession(tokenOf(req))))],
    ['POST', '/logout', postLogout],
    ['POST', '/refresh', failing(SESSION, postRefresh)],
    ['POST', '/pin-switch', (req) => switchUserByPin(bodyOf(req), tokenOf(req), clientAddress(req))],
    ['GET', '/me', failing(SESSION, getMe)],
    ['POST', '/password/change', authRateLimit(), postPasswordChange],

    ['POST', '/recover-password', authRateLimit(), requireLocalSetup, failing(RECOVERY, postRecovery)],
    [
      'POST',
      '/hosted/reset-owner-password',
      authRateLimit(),
      requireConfiguredSetupKey,
      requireLocalSetup,
      failing(HOSTED_RECOVERY, (req) => recoverBySetupKey(bodyOf(req))),
    ],
    ['POST', '/recover-password/cloud/request', authRateLimit(), requireLocalSetup, postResetRequest],
    ['GET', '/recover-password/cloud/verification', authRateLimit(POLLING_LIMIT), requireLocalSetup, getVerification],
    ['GET', '/recover-password/cloud/status', authRateLimit(POLLING_LIMIT), requireLocalSetup, getResetStatus],
    ['POST', '/recover-password/cloud/complete', authRateLimit(), requireLocalSetup, postResetCompletion],

    ['GET', '/setup/status', getSetupStatus],
    ['POST', '/setup/initialize', requireLocalSetup, failing(SETUP, (req) => setUpStore(bodyOf(req)))],
    ['POST', '/setup/seed', () => refuse(410, 'Use /api/auth/setup/initialize with setup_profile and owner details.')],
  ],
  { guards: [confineSupportTokens] },
);

function tokenOf(req: ApiRequest): string | undefined {
  // Gives undefined when there is no bearer token, which each caller has to allow for.
  return bearerToken(req.get('authorization'));
}

function postRefresh(req: ApiRequest) {
  // Supplies its own refusal for an unknown user, where the other callers in this table leave
  // `requireSession` to its default.
  return refreshSession(requireSession(tokenOf(req), { unknownUser: invalidToken }));
}

function getMe(req: ApiRequest) {
  // The one `requireSession` call here that admits support tokens. It repeats the live check of
  // the guard, because `requireSession` decides for itself which tokens it takes.
  const session = requireSession(tokenOf(req), { acceptsSupport: (claims) => isLiveSupportRequest(req, claims) });
  return describeSession(session);
}

function postLogout(req: ApiRequest) {
  // Does not go through `requireSession`, so this handler does not itself demand a valid session;
  // without a token, `endSession` receives undefined.
  endSession(tokenOf(req));
  return { message: 'Logged out successfully' };
}

function postPasswordChange(req: ApiRequest) {
  // The account comes from the session and not from the body, so a caller cannot name someone
  // else's. `requireSession` is evaluated first, and if it throws, no password is touched.
  changeOwnPassword(requireSession(tokenOf(req)).account, bodyOf(req));
  return { message: 'Password changed successfully' };
}

function postRecovery(req: ApiRequest) {
  return recoverByMasterPin(bodyOf(req), clientAddress(req));
}

async function postResetRequest(req: ApiRequest) {
  // 202 says that the request was accepted but is not finished: the mail has yet to be answered,
  // and the two polling routes report on that. The status is sent only once the awaited call has
  // succeeded.
  return new Answer(202, await requestEmailRecovery(getHttpRequestSignal(req)));
}

function getVerification(req: ApiRequest) {
  return readEmailVerification(getHttpRequestSignal(req));
}

function getResetStatus(req: ApiRequest) {
  // `reset_id` is handed on just as the query holds it, so it is undefined when the caller leaves
  // it out.
  return readResetStatus(req.query.reset_id, getHttpRequestSignal(req));
}

function postResetCompletion(req: ApiRequest) {
  return completeEmailRecovery(bodyOf(req), getHttpRequestSignal(req));
}
