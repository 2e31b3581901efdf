import { isOfflineMode } from '../../platform/offline-mode.ts';
import type { Fields } from '../../rules/fields.ts';
import type { EmailRecoveryLink } from '../../shop/identity/email-recovery.ts';
import { findRegisteredOwnerId } from '../../shop/identity/owner-email.ts';
import { getEmailPreferences, requestEmailVerification } from './account.ts';
import { CloudRequestError, readAnswer, refusalText, throwIfRequestAborted } from './network.ts';
import { isCloudAccountAvailable } from './settings.ts';
import { signedFetch } from './signed-request.ts';
import { isTrustedRecoveryServerUrl, resolveTrustedRecoveryServerUrl } from './trusted-server.ts';

/** The service grants one approval by mail. The new password is chosen on the till and never leaves it. */
export const cloudRecovery: EmailRecoveryLink = {
  isEmailRecoveryAvailable: () =>
    !isOfflineMode() && isCloudAccountAvailable() && isTrustedRecoveryServerUrl() && hasMatchingActiveOwnerEmail(),
  isOwnerEmailVerified,
  ensureOwnerEmailVerification,
  requestPasswordReset: (signal) => resetCall('POST', 'request', signal),
  getPasswordResetStatus: (resetId, signal) => resetCall('GET', encodeURIComponent(resetId), signal),
  redeemPasswordReset: (resetId, signal) => resetCall('POST', `${encodeURIComponent(resetId)}/redeem`, signal),
};

function hasMatchingActiveOwnerEmail(): boolean {
  try {
    return findRegisteredOwnerId() !== undefined;
  } catch {
    return false;
  }
}

async function isOwnerEmailVerified(signal?: AbortSignal): Promise<boolean> {
  const { verified } = await getEmailPreferences({ signal, serverUrlOverride: resolveTrustedRecoveryServerUrl() });
  return verified === true;
}

async function ensureOwnerEmailVerification(signal?: AbortSignal): Promise<boolean> {
  const serverUrlOverride = resolveTrustedRecoveryServerUrl();
  if (await isOwnerEmailVerified(signal)) return true;
  const { verified } = await requestEmailVerification({ source: 'password-recovery' }, { signal, serverUrlOverride });
  return verified === true;
}

async function resetCall(method: 'GET' | 'POST', path: string, signal?: AbortSignal): Promise<Fields> {
  const serverUrlOverride = resolveTrustedRecoveryServerUrl();
  throwIfRequestAborted(signal);
  const body = method === 'POST' ? '{}' : undefined;
  const response = await signedFetch(`/api/pos/password-reset/${path}`, { method, body, signal, serverUrlOverride });
  const answer = await readAnswer(response, signal);
  if (response.ok) return answer;
  const message = refusalText(answer.error || answer.status, 'Password reset request failed', response);
  throw new CloudRequestError(message, response.status);
}
