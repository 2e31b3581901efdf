/*
 * Turns the stored tokens into a signed-in Drive client. An operation waits for its turn in the
 * shared queue, then the local conditions are checked, and only after that are the OAuth client
 * and the Drive client built around the turn's signal. Tokens that are refreshed during the work
 * are written back to the store.
 */
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { createDriveShutdownError, fail } from '../errors.ts';
import { createDriveClient, createOAuthClient, type DriveClient } from '../google/client.ts';
import { ensureInstallationMarker } from '../installation-marker.ts';
import { driveQueue } from '../queue.ts';
import { isReauthLatched, isRevocationUnconfirmed } from '../settings.ts';
import { clientIdFingerprint, requirePrerequisites } from './prerequisites.ts';
import {
  matchesInstallation,
  readTokenEnvelope,
  type TokenEnvelope,
  tokenReadIssue,
  writeTokens,
} from './token-store.ts';

/** Runs the operation in its turn, signed in. */
export function withAuthorizedClient<T>(operation: (drive: DriveClient) => Promise<T>): Promise<T> {
  // The client is made inside the turn, so it uses the tokens as earlier operations left them.
  return driveQueue.queueOperation(async (signal) => operation(await getAuthorizedClient(signal)));
}

/** Every Drive operation starts here. Fails unless the tokens match this installation, account and OAuth client. */
export async function getAuthorizedClient(signal: AbortSignal): Promise<DriveClient> {
  if (signal.aborted) throw createDriveShutdownError('Google Drive operation');
  if (isOfflineMode()) fail('offline');
  const credentials = requirePrerequisites();
  let envelope = readTokenEnvelope() ?? fail('not_connected');
  const marker = ensureInstallationMarker();
  if (tokenReadIssue() || !envelope.refresh_token) fail('reauth_required');
  if (isRevocationUnconfirmed()) fail('not_connected');
  if (isReauthLatched() || !isBoundHere(envelope, marker)) fail('reauth_required');

  const oauth = await createOAuthClient(credentials, signal);
  oauth.setCredentials({ ...envelope });
  // A refresh answer may lack the refresh token, so it is laid over the old envelope instead of
  // replacing it. The three binding fields come last and keep their values. Updating the variable
  // lets a second refresh build on the first.
  oauth.on('tokens', (refreshed) => {
    // A late refresh must not write tokens once the turn is cancelled or the queue is stopping.
    if (signal.aborted || driveQueue.stopping) return;
    const { installation_id, account_subject, client_id_fingerprint } = envelope;
    envelope = { ...envelope, ...refreshed, installation_id, account_subject, client_id_fingerprint };
    writeTokens(envelope);
  });
  return createDriveClient(oauth, marker, signal);
}

export function isBoundHere(envelope: TokenEnvelope, marker: string): boolean {
  return matchesInstallation(envelope, marker) && envelope.client_id_fingerprint === clientIdFingerprint();
}
