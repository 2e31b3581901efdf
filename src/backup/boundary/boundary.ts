import {
  abortDatabaseReplacementJournal,
  finalizeDatabaseReplacementJournal,
  getDatabaseReplacementJournal,
  type ReplacementJournalHandle,
} from '../../db/replacement/journal.ts';
import { clearGoogleDriveRestoreBinding } from '../../db/settings/settings-store.ts';
import { log } from '../../platform/log.ts';
import { CodedError } from '../../rules/errors.ts';
import { ignoringFailure } from '../failures.ts';
import { databaseRestoreRecoveryDecision, type RecoveryDecision } from './decision.ts';
import { type DriveLink, driveLink } from './drive-link.ts';
import { removeRestoreIntent, restoreIntentExists, writeRestoreIntent } from './intent.ts';

export interface BoundaryOptions {
  /** Gives up an earlier boundary that can never settle. Only for a wipe, which drops the Drive link in any case. */
  readonly discardUnresolvedBoundary?: boolean;
}

const RESTORE_RECOVERY_RETRY_DELAYS_MS = [1000, 5000, 30_000];
const STILL_PREPARED = 'Prepared database replacement recovery remains pending';

/**
 * Every replacement of the database passes here, with Google Drive connected or not. Opening stops all Drive work and
 * records the intent on disk. After a commit the Drive sign-in is dropped and the journal finalized; without one the
 * sign-in stays and the journal is aborted. What cannot be settled is retried, and at the latest by the next start.
 */
export class ReplacementBoundary {
  /** Drive work is refused. */
  #databaseRestorePending = false;
  /** A prepared replacement has been neither completed nor released. */
  #databaseRestoreInProcess = false;
  /** The outcome is not settled, or the clean-up failed. The retries own the boundary. */
  #cleanupPending = false;
  #restoreRecoveryRetryTimer: NodeJS.Timeout | undefined;
  #restoreRecoveryRetryCount = 0;

  constructor(private readonly drive: () => DriveLink) {}

  get restoreInvalidationCleanupPending(): boolean {
    return this.#cleanupPending;
  }

  /** Whether the boundary is open. An intent that is found on disk opens it. */
  restoreInvalidationActive(): boolean {
    if (restoreIntentExists()) this.#databaseRestorePending = true;
    return this.#databaseRestorePending || this.#cleanupPending;
  }

  /** Once this has resolved, `releaseDatabaseRestore` is due on every way out. */
  async prepareForDatabaseRestore({ discardUnresolvedBoundary = false }: BoundaryOptions = {}): Promise<void> {
    if (this.#databaseRestoreInProcess) throw conflict();
    const wasOpen = this.#databaseRestorePending || this.#cleanupPending;
    if (this.restoreInvalidationActive()) {
      if (this.drive().isBusy() || (wasOpen && !discardUnresolvedBoundary)) throw conflict();
      this.#settleEarlierBoundary(discardUnresolvedBoundary);
    }
    this.#databaseRestoreInProcess = true;
    try {
      await this.#open();
    } catch (error) {
      this.#databaseRestoreInProcess = false;
      throw error;
    }
  }

  /** Opens the boundary for a restore from Drive, which is itself the work that is running. */
  async beginDatabaseRestoreInvalidation(jobId: string): Promise<void> {
    if (this.restoreInvalidationActive()) throw conflict();
    await this.#open(jobId);
  }

  /** Closes the boundary after a commit. Never throws: the replacement stands. */
  completeDatabaseRestore(): { committed: true; cleanupPending: boolean } {
    this.#databaseRestoreInProcess = false;
    let deferred = '[Google Drive] Post-restore cleanup deferred:';
    try {
      const journal = getDatabaseReplacementJournal();
      const decision = journal ? 'committed' : this.#decide(null);
      if (decision === 'ambiguous') {
        return { committed: true, cleanupPending: this.#cleanupPending || restoreIntentExists() };
      }
      if (decision === 'committed') {
        this.#invalidateAfterDatabaseRestore(journal);
      } else {
        deferred = '[Google Drive] Post-restore boundary cleanup deferred:';
        this.clearDatabaseRestoreInvalidation();
      }
      return { committed: true, cleanupPending: false };
    } catch (error) {
      log.warn(deferred, error);
      return { committed: true, cleanupPending: true };
    }
  }

  /** Never throws. */
  releaseDatabaseRestore(): void {
    this.#databaseRestoreInProcess = false;
    if (this.#cleanupPending) return;
    try {
      if (restoreIntentExists() || getDatabaseReplacementJournal()?.phase === 'prepared') {
        this.clearDatabaseRestoreInvalidation();
      } else {
        this.#databaseRestorePending = false;
      }
    } catch (error) {
      log.warn('[Google Drive] Restore cancellation cleanup deferred:', error);
      this.#deferCleanup();
    }
  }

  /** Closes the boundary by what the disk shows. When that fails it throws, and the retries take over. */
  clearDatabaseRestoreInvalidation(): void {
    try {
      const journal = getDatabaseReplacementJournal();
      const decision = journal?.phase === 'committed' ? 'committed' : this.#decide(journal);
      if (decision === 'ambiguous') throw new Error('Database replacement outcome is ambiguous');
      if (decision === 'committed') {
        this.#invalidateAfterDatabaseRestore(journal);
      } else {
        if (journal) abortDatabaseReplacementJournal(journal);
        this.closeBoundary();
      }
    } catch (error) {
      this.#deferCleanup();
      throw error;
    }
  }

  /** Settles what a crash or a failed clean-up has left. Never throws. */
  recoverDatabaseRestoreInvalidation(): void {
    try {
      const journal = getDatabaseReplacementJournal();
      const isCommitted = journal?.phase === 'committed';
      if (!isCommitted && !restoreIntentExists() && !this.#cleanupPending) return;
      this.#databaseRestorePending = true;
      if (!isCommitted && this.#decide(journal) === 'ambiguous') this.#deferCleanup();
      else this.clearDatabaseRestoreInvalidation();
    } catch (error) {
      log.error('[Google Drive] Restore invalidation recovery failed:', error);
      this.#deferCleanup();
    }
  }

  /** A new sign-in can settle a boundary that nothing else could, unless the old database is still to be put back. */
  finalizeJournalBeforeReconnect(): void {
    const journal = getDatabaseReplacementJournal();
    if (journal?.phase === 'prepared') throw new Error(STILL_PREPARED);
    if (journal) finalizeDatabaseReplacementJournal(journal);
  }

  /** Removes the intent and lets Drive work again, without asking whether it may: a new sign-in ends with this. */
  closeBoundary(): void {
    this.#clearRestoreInvalidationIntent();
    this.#resumeDrive();
  }

  cancelRecoveryRetry(): void {
    clearTimeout(this.#restoreRecoveryRetryTimer);
    this.#restoreRecoveryRetryTimer = undefined;
  }

  /** A job has the queue to itself and no request outlives its operation, so with one there is no work to stop. */
  async #open(jobId?: string): Promise<void> {
    this.#databaseRestorePending = true;
    try {
      if (!jobId) await this.drive().stopWork();
      this.#databaseRestorePending = true;
      this.#cleanupPending = false;
      writeRestoreIntent(jobId);
    } catch (error) {
      if (restoreIntentExists()) this.#deferCleanup();
      else this.#databaseRestorePending = false;
      throw error;
    }
  }

  #settleEarlierBoundary(mayDiscard: boolean): void {
    try {
      this.clearDatabaseRestoreInvalidation();
    } catch (error) {
      if (!mayDiscard) throw conflict(error);
      this.#discardIfAmbiguous(error);
    }
    if (this.restoreInvalidationActive()) throw conflict();
  }

  #discardIfAmbiguous(reason: unknown): void {
    try {
      const journal = getDatabaseReplacementJournal();
      if (this.#decide(journal) !== 'ambiguous') return;
      log.warn('[Google Drive] Discarding unresolvable restore boundary:', reason);
      this.#invalidateAfterDatabaseRestore(journal, { discardUnresolvedBoundary: true });
    } catch (error) {
      throw conflict(error);
    }
  }

  /** Drops all that bound this installation to a Google account. The intent goes last, so that a crash repeats the rest. */
  #invalidateAfterDatabaseRestore(journal: ReplacementJournalHandle | null, options: BoundaryOptions = {}): void {
    if (journal?.phase === 'prepared') {
      this.#deferCleanup();
      throw new Error(STILL_PREPARED);
    }
    if (!journal && !options.discardUnresolvedBoundary && this.#decide(null) !== 'committed') {
      throw new Error('Database replacement is not committed');
    }
    const drive = this.drive();
    ignoringFailure(() => drive.removeStagingFiles());
    drive.deleteTokens();
    clearGoogleDriveRestoreBinding();
    if (journal) finalizeDatabaseReplacementJournal(journal);
    this.#clearRestoreInvalidationIntent();
    ignoringFailure(() => drive.removeRestoreResult());
    this.#resumeDrive();
  }

  #clearRestoreInvalidationIntent(): void {
    try {
      removeRestoreIntent();
    } catch (error) {
      this.#deferCleanup();
      throw error;
    }
    this.#cleanupPending = false;
    this.#restoreRecoveryRetryCount = 0;
    this.cancelRecoveryRetry();
  }

  #resumeDrive(): void {
    this.#databaseRestorePending = false;
    this.drive().armScheduling();
  }

  #decide(journal: ReplacementJournalHandle | null): RecoveryDecision {
    return databaseRestoreRecoveryDecision(journal, this.drive().readTokenState());
  }

  #deferCleanup(): void {
    this.#cleanupPending = true;
    this.#scheduleRestoreRecoveryRetry();
  }

  #scheduleRestoreRecoveryRetry(): void {
    const delay = RESTORE_RECOVERY_RETRY_DELAYS_MS[this.#restoreRecoveryRetryCount];
    if (this.#restoreRecoveryRetryTimer || delay === undefined || this.drive().isStopping()) return;
    this.#restoreRecoveryRetryCount += 1;
    this.#restoreRecoveryRetryTimer = setTimeout(() => {
      this.#restoreRecoveryRetryTimer = undefined;
      this.recoverDatabaseRestoreInvalidation();
      if (this.restoreInvalidationActive()) this.#scheduleRestoreRecoveryRetry();
      else this.drive().start();
    }, delay).unref();
  }
}

export const replacementBoundary = new ReplacementBoundary(driveLink.get);

function conflict(cause?: unknown): CodedError {
  return new CodedError('conflict', 'conflict', { cause });
}
