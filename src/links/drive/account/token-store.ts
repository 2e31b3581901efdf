import type { DriveTokenState } from '../../../backup/boundary/drive-link.ts';
import { ignoringFailure } from '../../../backup/failures.ts';
import { host } from '../../../platform/host.ts';
import { fieldsOf, parseJson } from '../../../rules/fields.ts';
import type { OAuthClient } from '../google/client.ts';
import { ensureInstallationMarker } from '../installation-marker.ts';
import { isReauthLatched, store, stored } from '../settings.ts';
import {
  AmbiguousTokenWrite,
  deleteTokenFile,
  readTokenFile,
  recoverTokenRollbackArtifacts,
  replaceTokenFile,
} from './token-file.ts';

const TOKEN_ENVELOPE_VERSION = 2;

/** Google's tokens, with what they are bound to. Older tokens lack these fields and always fail the binding check. */
export type TokenEnvelope = OAuthClient['credentials'] & {
  installation_id?: string;
  account_subject?: string;
  client_id_fingerprint?: string;
};

/** A read does not clear "persistence_ambiguous"; only a completed write or recovery does. */
let issue: 'corrupt' | 'persistence_ambiguous' | undefined;

/** As of the last read or write. */
export function tokenReadIssue() {
  return issue;
}

export function forgetTokenReadIssue(): void {
  issue = undefined;
}

export function readTokenEnvelope(): TokenEnvelope | undefined {
  replayEvidence();
  if (issue === 'corrupt') issue = undefined;
  try {
    return decryptTokenFile();
  } catch {
    issue ??= 'corrupt';
    return undefined;
  }
}

export function writeTokens(envelope: TokenEnvelope): void {
  const text = JSON.stringify({ ...envelope, version: TOKEN_ENVELOPE_VERSION });
  try {
    replaceTokenFile(host().secureStorage.encryptString(text));
    issue = undefined;
  } catch (error) {
    if (error instanceof AmbiguousTokenWrite) {
      issue = 'persistence_ambiguous';
      ignoringFailure(() => store({ google_drive_last_error_code: 'reauth_required' }));
    }
    throw error;
  }
}

/** Evidence is replayed first, or the next read would bring the credential back from it. */
export function deleteTokens(): void {
  replayEvidence();
  deleteTokenFile();
}

export function readTokenState(): DriveTokenState {
  const envelope = readTokenEnvelope();
  if (issue) return { kind: 'unreadable' };
  if (!envelope) return { kind: 'absent' };
  return { kind: 'stored', boundSubject: (envelope.installation_id && envelope.account_subject) || null };
}

/** Whether the envelope can be refreshed, and belongs to this installation and to the account that the database names. */
export function matchesInstallation(envelope: TokenEnvelope, marker: string): boolean {
  const { refresh_token, installation_id, account_subject } = envelope;
  if (!refresh_token || !account_subject) return false;
  return installation_id === marker && account_subject === stored('google_drive_account_subject');
}

function decryptTokenFile(): TokenEnvelope | undefined {
  const encrypted = readTokenFile();
  if (!encrypted) return undefined;
  const envelope = parseJson(host().secureStorage.decryptString(encrypted));
  if (!holdsToken(envelope)) throw new Error('The token file holds no token');
  return envelope;
}

function holdsToken(value: unknown): value is TokenEnvelope {
  const { access_token, refresh_token } = fieldsOf(value);
  return [access_token, refresh_token].some((token) => typeof token === 'string' && token !== '');
}

function replayEvidence(): void {
  try {
    if (!recoverTokenRollbackArtifacts()) return;
    issue = undefined;
    ignoringFailure(clearStaleReauthAfterTokenRollback);
  } catch {
    issue = 'persistence_ambiguous';
  }
}

/** The ambiguous write asked for a new sign-in. With a good credential back, none is needed. */
function clearStaleReauthAfterTokenRollback(): void {
  const restored = decryptTokenFile();
  if (restored && isReauthLatched() && matchesInstallation(restored, ensureInstallationMarker())) {
    store({ google_drive_last_error_code: '' });
  }
}
