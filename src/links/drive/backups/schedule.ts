import { replacementBoundary } from '../../../backup/boundary/boundary.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { DAY_MS, HOUR_MS } from '../../../rules/durations.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { isGoogleDriveConfigured } from '../account/prerequisites.ts';
import { readTokenEnvelope, tokenReadIssue } from '../account/token-store.ts';
import { backupFrequency, type Frequency } from '../preferences.ts';
import { driveQueue } from '../queue.ts';
import { isRevocationUnconfirmed, stored } from '../settings.ts';
import { runBackup } from './backup-run.ts';
import type { BackupKind } from './job-record.ts';
import { isTime, PAUSING_CODES, type PendingUpload, readPendingUpload, storePendingUpload } from './pending-upload.ts';
import { isRetentionPending, retryPendingRetention } from './retention.ts';

export const CHECK_INTERVAL_MS = HOUR_MS;
const WEEK_MS = 7 * DAY_MS;
/** No failure makes the link wait longer than this. */
const LONGEST_WAIT_MS = HOUR_MS;

/** Runs the first of these that is needed: a pending upload, a pending retention, or a backup that is due. */
export async function maybeRunScheduled(): Promise<void> {
  if (mustStandBack() || !isSignedIn()) return;
  const pending = readPendingUpload();
  if (pending) return retryUpload(pending);
  if (isRetentionPending() && !isAhead(stored('google_drive_next_retry_at'))) return retryPendingRetention();
  // A manual backup does not delay the next automatic one.
  if (isBackupDue(stored('google_drive_last_automatic_backup_at'), backupFrequency())) return backupNow('automatic');
}

/**
 * At the check that is nearest to a day or a week later: after the full time, each backup would come an hour later than
 * the last. One that is dated in the future was made while the clock ran ahead, and counts for nothing.
 */
function isBackupDue(lastAt: string, frequency: Frequency): boolean {
  const age = Date.now() - Date.parse(lastAt);
  const isRecent = age >= 0 && age < (frequency === 'weekly' ? WEEK_MS : DAY_MS) - CHECK_INTERVAL_MS / 2;
  return !isRecent;
}

function mustStandBack(): boolean {
  return (
    driveQueue.stopping || !driveQueue.isIdle || replacementBoundary.restoreInvalidationActive() || isOfflineMode()
  );
}

function isSignedIn(): boolean {
  if (!stored('google_drive_account_subject') || isRevocationUnconfirmed() || !isGoogleDriveConfigured()) return false;
  return Boolean(readTokenEnvelope()?.refresh_token) && !tokenReadIssue();
}

async function retryUpload(pending: PendingUpload): Promise<void> {
  if (isRetentionPending()) return backupNow(pending.kind);
  if (isOneOf(PAUSING_CODES, stored('google_drive_last_error_code'))) return;
  const retryAt = stored('google_drive_next_retry_at') || pending.next_retry_at;
  if (!isTime(retryAt)) return storePendingUpload(pending);
  if (!isAhead(retryAt)) return backupNow(pending.kind);
}

function backupNow(kind: BackupKind): Promise<void> {
  return driveQueue.queueOperation((signal) => runBackup(signal, kind));
}

/** Not when the clock has been set back since, or the retry would wait until it catches up. */
function isAhead(retryAt: string): boolean {
  const wait = Date.parse(retryAt) - Date.now();
  return wait > 0 && wait <= LONGEST_WAIT_MS;
}
