import { type Fields, textOrUndefined } from '../../rules/fields.ts';
import { admittedUntilFirstWait } from './background.ts';
import { assertAccepted, CloudRequestError, readAnswer, refusalText, throwIfRequestAborted } from './network.ts';
import { noteSettings } from './settings.ts';
import { type SignedRequest, signedFetch, signedPost } from './signed-request.ts';
import { assertNoDeletionRunning } from './state.ts';

const PREFERENCES_PATH = '/api/pos/email-preferences';

type AccountCall = Pick<SignedRequest, 'signal' | 'serverUrlOverride'>;

/** Asks what the service knows of the owner's address, and keeps a copy. */
export async function getEmailPreferences(call: AccountCall): Promise<Fields> {
  const answer = await accountAnswer(await signedFetch(PREFERENCES_PATH, call), 'Email status failed', call);
  noteSettings({
    ...verificationState(answer),
    email_product_updates: Boolean(answer.product_updates),
    email_marketing: Boolean(answer.marketing),
  });
  return answer;
}

export async function updateEmailPreferences(preferences: Fields, signal?: AbortSignal): Promise<Fields> {
  const response = await signedFetch(PREFERENCES_PATH, { method: 'PUT', body: JSON.stringify(preferences), signal });
  const answer = await readAnswer(response, signal);
  assertNoDeletionRunning();
  assertAccepted(response, 'Preference update failed', answer.error);
  await admittedUntilFirstWait(() => getEmailPreferences({ signal }), signal);
  return answer;
}

export async function requestEmailVerification(preferences: Fields, call: AccountCall): Promise<Fields> {
  throwIfRequestAborted(call.signal);
  const response = await signedPost('/api/pos/email/verification', preferences, call);
  const answer = await accountAnswer(response, 'Verification request failed', call);
  noteSettings(verificationState(answer));
  return answer;
}

async function accountAnswer(response: Response, what: string, { signal }: AccountCall): Promise<Fields> {
  const answer = await readAnswer(response, signal);
  assertNoDeletionRunning();
  if (!response.ok) throw new CloudRequestError(refusalText(answer.error, what, response), response.status);
  return answer;
}

function verificationState({ verified, verification_sent_at }: Fields) {
  return {
    cloud_email_verified: verified === true,
    cloud_email_verification_sent_at: textOrUndefined(verification_sent_at) ?? '',
  };
}
