import { replacementBoundary } from '../../backup/boundary/boundary.ts';
import type { DriveLink } from '../../backup/boundary/drive-link.ts';
import { deleteTokens, forgetTokenReadIssue, readTokenState } from './account/token-store.ts';
import { clearRestoreJobResult } from './backups/job-record.ts';
import { reconcilePersistedJob } from './backups/jobs.ts';
import { CHECK_INTERVAL_MS, maybeRunScheduled } from './backups/schedule.ts';
import { cleanupStaging, removeAllStagingFiles } from './backups/staging.ts';
import { driveQueue } from './queue.ts';

/** Resumes the work that the last run left unfinished, and then checks the schedule every hour. */
class GoogleDriveService {
  #timers: NodeJS.Timeout[] = [];
  /** A restore from the command line uses the boundary without starting this service, and must not start an upload. */
  #started = false;

  start(): void {
    if (!driveQueue.reopen()) return;
    this.#clearTimers();
    this.#started = true;
    reconcilePersistedJob();
    replacementBoundary.recoverDatabaseRestoreInvalidation();
    if (!replacementBoundary.restoreInvalidationActive()) this.armScheduling();
  }

  stop(): Promise<void> {
    this.#clearTimers();
    return driveQueue.stop();
  }

  armScheduling(): void {
    if (!this.#started || driveQueue.stopping || this.#timers.length > 0) return;
    // A run records its own outcome.
    const check = () => void maybeRunScheduled().catch(() => {});
    this.#timers = [setInterval(check, CHECK_INTERVAL_MS).unref(), setTimeout(check, 0).unref()];
    cleanupStaging();
  }

  /** The timers keep running: the first check after offline mode ends resumes the work. */
  suspendForOfflineMode(): void {
    driveQueue.abortQueuedDriveOperations();
  }

  #clearTimers(): void {
    for (const timer of this.#timers.splice(0)) clearTimeout(timer);
    replacementBoundary.cancelRecoveryRetry();
  }
}

export const googleDrive = new GoogleDriveService();

export const googleDriveLink: DriveLink = {
  isBusy: () => driveQueue.isBusy,
  isStopping: () => driveQueue.stopping,
  async stopWork() {
    driveQueue.abortQueuedDriveOperations();
    await driveQueue.drained();
  },
  readTokenState,
  removeStagingFiles: removeAllStagingFiles,
  deleteTokens() {
    deleteTokens();
    forgetTokenReadIssue();
  },
  removeRestoreResult: clearRestoreJobResult,
  armScheduling: () => googleDrive.armScheduling(),
  start: () => googleDrive.start(),
};
