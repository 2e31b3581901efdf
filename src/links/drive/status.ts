import { replacementBoundary } from '../../backup/boundary/boundary.ts';
import { hasProtectedKeyStore } from '../../platform/secure-file.ts';
import { isOneOf } from '../../rules/fields.ts';
import { isBoundHere } from './account/authorization.ts';
import { isGoogleDriveConfigured } from './account/prerequisites.ts';
import { readTokenEnvelope, tokenReadIssue } from './account/token-store.ts';
import { BACKUP_KINDS, readJob, readRestoreOutcome } from './backups/job-record.ts';
import { ensureInstallationMarker } from './installation-marker.ts';
import { resolveBackupFolderName } from './names.ts';
import { backupFrequency, isWarningAcknowledged, retentionFromSettings } from './preferences.ts';
import { currentDestinationId, isReauthLatched, isRevocationUnconfirmed, stored } from './settings.ts';

/** What the screens may know: no token, no client id, and no folder but the current one. */
export function getStatus() {
  const signIn = getSignInStatus();
  const lastStatus = oneOrNull(['success', 'error'], stored('google_drive_last_backup_status'));
  const lastAttempt = stored('google_drive_last_attempt_at') || null;
  const lastSuccess = stored('google_drive_last_success_at') || null;
  const retention = oneOrNull(['pending', 'error'], stored('google_drive_retention_status'));
  return {
    ...signIn,
    account_email: stored('google_drive_account_email') || null,
    frequency: backupFrequency(),
    retention_count: retentionFromSettings(),
    destination_folder_id: currentDestinationId() || null,
    destination_folder_name:
      stored('google_drive_destination_folder_name') || (signIn.connected ? resolveBackupFolderName() : null),
    last_backup_at:
      (lastStatus === 'error' && lastAttempt) || lastSuccess || stored('google_drive_last_backup_at') || null,
    last_backup_status: lastStatus,
    last_error: stored('google_drive_last_error_code') || null,
    last_attempt_at: lastAttempt,
    last_success_at: lastSuccess,
    last_success_kind: oneOrNull(BACKUP_KINDS, stored('google_drive_last_success_kind')),
    next_retry_at: stored('google_drive_next_retry_at') || null,
    retention_status: retention ?? (lastSuccess ? 'ok' : null),
    revoke_status: oneOrNull(['confirmed', 'unconfirmed'], stored('google_drive_revoke_status')),
    warning_acknowledged: isWarningAcknowledged(),
    warning_required: !isWarningAcknowledged(),
    job: readJob() ?? readRestoreOutcome() ?? null,
  };
}

export function getSignInStatus() {
  const configured = isGoogleDriveConfigured();
  const secure_storage_available = hasProtectedKeyStore();
  const marker = ensureInstallationMarker();
  const envelope = readTokenEnvelope();
  const isBound = envelope !== undefined && isBoundHere(envelope, marker);
  const isLocked = isReauthLatched() || replacementBoundary.restoreInvalidationCleanupPending;
  const connected = isBound && !isLocked && !isRevocationUnconfirmed();

  function authState() {
    if (!configured) return 'configuration_unavailable';
    if (!secure_storage_available) return 'storage_unavailable';
    if (isLocked || tokenReadIssue() || (envelope && !isBound)) return 'reauth_required';
    return connected ? 'connected' : 'disconnected';
  }
  return { configured, secure_storage_available, connected, auth_state: authState() };
}

function oneOrNull<const T>(allowed: readonly T[], value: string): T | null {
  return isOneOf(allowed, value) ? value : null;
}
