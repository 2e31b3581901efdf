/*
 * Signs the owner in to Google and binds the resulting tokens to this installation, account and
 * OAuth client. The work runs as one turn of the Drive queue: local checks, consent in the
 * browser, exchange of the code, identity of the account, choice of the folder, and only then the
 * writes. During a recovery the same turn also settles the replacement boundary, around those
 * writes.
 */
import { replacementBoundary } from '../../../backup/boundary/boundary.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { fieldsOf } from '../../../rules/fields.ts';
import { chooseDestination, destinationSettings } from '../destinations.ts';
import { createDriveShutdownError, fail, ProviderError } from '../errors.ts';
import { createDriveClient, createOAuthClient, type OAuthClient } from '../google/client.ts';
import { googleEndpoints } from '../google/endpoints.ts';
import { boundedFetch } from '../google/transport.ts';
import { ensureInstallationMarker } from '../installation-marker.ts';
import { isWarningAcknowledged } from '../preferences.ts';
import { driveQueue } from '../queue.ts';
import { isReauthLatched, isRevocationUnconfirmed, store, stored } from '../settings.ts';
import { isBoundHere } from './authorization.ts';
import { runLoopbackFlow } from './loopback-flow.ts';
import { clientIdFingerprint, requirePrerequisites } from './prerequisites.ts';
import { readTokenEnvelope, tokenReadIssue, writeTokens } from './token-store.ts';

export interface ConnectRequest {
  readonly signal?: AbortSignal;
  /** Without it, a sign-in may only renew the account that is bound. */
  readonly allowSwitch: boolean;
  /**
   * Required until an acknowledgement is on record; a completed sign-in records it.
   */
  readonly warningAcknowledged: boolean;
}

/** Links the owner's Google account. It is also the way out of a replacement boundary that cannot settle. */
export async function connect(request: ConnectRequest): Promise<void> {
  if (request.signal?.aborted) throw createDriveShutdownError('Google Drive connection');
  if (isOfflineMode()) fail('offline');
  // Read once before queueing, so that the admission to the queue and the steps inside the turn
  // agree on whether this is a recovery.
  const isRecovery = replacementBoundary.restoreInvalidationCleanupPending;
  await driveQueue.queueOperation(
    (turn) => connectInternal(request, isRecovery, request.signal ? AbortSignal.any([turn, request.signal]) : turn),
    { allowDuringRestore: isRecovery },
  );
}

/** A failure ahead of the token write leaves the previous tokens and settings as they were. */
async function connectInternal(request: ConnectRequest, isRecovery: boolean, signal: AbortSignal): Promise<void> {
  const credentials = requirePrerequisites();
  if (!request.warningAcknowledged && !isWarningAcknowledged()) fail('warning_acknowledgement_required');
  const previous = readTokenEnvelope();
  if (isRevocationUnconfirmed()) fail('not_connected');
  const marker = ensureInstallationMarker();
  // Whenever the status asks for a new sign-in, the owner must be able to give one.
  const isConnected = previous && isBoundHere(previous, marker) && !isReauthLatched() && !tokenReadIssue();
  // A working link is left alone unless a switch was allowed or a restore has to be settled.
  if (isConnected && !isRecovery && !request.allowSwitch) fail('conflict');

  const oauth = await createOAuthClient(credentials, signal);
  const consent = await runLoopbackFlow(oauth, signal);
  // The owner may take minutes to consent, and a stop may have begun meanwhile.
  driveQueue.throwIfStopping(signal);
  const { tokens } = await oauth.getToken(consent);
  // Without a refresh token the link would end with its first access token, so the sign-in fails
  // before anything is stored.
  if (!tokens.refresh_token) fail('reauth_required');
  oauth.setCredentials({ ...tokens });
  const { subject, email } = await fetchAccountIdentity(oauth, signal);
  // The setting outlives a disconnect, which deletes the tokens, so the account is still compared
  // afterwards. With A bound and B signing in, B is refused unless a switch is allowed. When
  // neither place names an account, any account passes.
  const boundSubjects = [previous?.account_subject, stored('google_drive_account_subject')];
  if (!request.allowSwitch && boundSubjects.some((bound) => bound && bound !== subject)) fail('reauth_required');
  const folder = await chooseDestination(await createDriveClient(oauth, marker, signal));

  // The journal is finalized ahead of the new tokens, and the boundary is closed only after tokens
  // and settings are stored, so a failed write never reaches the closing.
  if (isRecovery) replacementBoundary.finalizeJournalBeforeReconnect();
  driveQueue.throwIfStopping(signal);
  writeTokens({
    ...tokens,
    installation_id: marker,
    account_subject: subject,
    client_id_fingerprint: clientIdFingerprint(credentials),
  });
  store({
    ...destinationSettings(folder),
    google_drive_warning_acknowledged: 'true',
    google_drive_account_subject: subject,
    google_drive_account_email: email,
    google_drive_revoke_status: '',
  });
  if (isRecovery) replacementBoundary.closeBoundary();
}

async function fetchAccountIdentity(oauth: OAuthClient, signal: AbortSignal) {
  const token = (await oauth.getAccessToken()).token || fail('reauth_required');
  const response = await boundedFetch(signal)(`${googleEndpoints.get().identity}/v1/userinfo`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  if (!response.ok) throw new ProviderError('Google account identity request failed', { status: response.status });
  const { sub, email } = fieldsOf(await response.json());
  // The subject ties the tokens to an account, so a missing one fails. A missing email is merely
  // stored as empty.
  if (typeof sub !== 'string' || !sub) fail('reauth_required');
  return { subject: sub, email: typeof email === 'string' ? email : '' };
}
