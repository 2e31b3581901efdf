/** What the settings screens see of the account. Only named fields of the service's answers pass; a token never does. */
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { type Fields, fieldsOf, textOrUndefined } from '../../rules/fields.ts';
import { getEmailPreferences } from './account.ts';
import { admitted, admittedUntilFirstWait } from './background.ts';
import { getDeletionRequestStatus } from './deletion.ts';
import { CloudRequestError } from './network.ts';
import { isCloudAccountAvailable } from './settings.ts';

export async function readCloudAccount(signal?: AbortSignal) {
  const request = await getDeletionRequestStatus({ allowRemote: isCloudAccountAvailable(), signal });
  const available = request?.status !== 'approved' && (await admitted(isCloudAccountAvailable, signal));
  const preferences = available && (await admittedUntilFirstWait(() => getEmailPreferences({ signal }), signal));
  return {
    ...publicEmailPreferences(preferences || {}),
    cloud_account_available: available,
    deletion_request: publicDeletionRequest(request),
  };
}

export async function readDeletionProgress(signal?: AbortSignal) {
  const request = await getDeletionRequestStatus({ signal });
  const available = await admitted(isCloudAccountAvailable, signal);
  return { cloud_account_available: available, deletion_request: publicDeletionRequest(request) };
}

export function publicEmailPreferences(answer: Fields) {
  return {
    email: textOrUndefined(answer.email) ?? null,
    verified: answer.verified === true,
    verified_at: textOrUndefined(answer.verified_at) ?? null,
    verification_sent_at: textOrUndefined(answer.verification_sent_at) ?? null,
    product_updates: answer.product_updates === true,
    marketing: answer.marketing === true,
  };
}

function publicDeletionRequest(request: Fields | null) {
  return (
    request && {
      id: textOrUndefined(request.request_id) || textOrUndefined(request.id) || undefined,
      status: textOrUndefined(request.status),
      requested_at: textOrUndefined(request.requested_at),
      reviewed_at: request.reviewed_at === null ? null : textOrUndefined(request.reviewed_at),
      decision_note: textOrUndefined(request.decision_note),
    }
  );
}

/** Why no verification mail was sent, as a message that the owner can act on. */
export function describeVerificationFailure(error: unknown): string {
  if (error instanceof CloudRequestError)
    return `Dunmere rejected the request (HTTP ${error.status}): ${error.message}`;
  const { name } = fieldsOf(error);
  if (name === 'TimeoutError' || name === 'AbortError') return 'Dunmere did not respond in time';
  if (!(error instanceof TypeError)) return errorMessage(error);
  const code = errorCode(error.cause);
  return code ? `Could not reach Dunmere (${code})` : 'Could not reach Dunmere';
}
