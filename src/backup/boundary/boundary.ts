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
import { RecoveryRetries } from './retries.ts';

export interface BoundaryOptions {
  /** Discards an earlier boundary whose outcome cannot be known. Only for a wipe, which drops the Drive link anyway. */
  readonly discardUnresolvedBoundary?: boolean;
}

/**
 * - "closed": nothing is being replaced, and Drive works.
 * - "open": a replacement is under way, or its intent file was found on disk. Drive work is refused.
 * - "unsettled": nobody can tell how a replacement ended, or the clean-up after it failed. Drive work is refused until a
 *   retry, a new sign-in, a wipe or the next start settles it.
 */
type BoundaryState = 'closed' | 'open' | 'unsettled';

const STILL_PREPARED = 'Prepared database replacement recovery remains pending';

/**
 * Every replacement of the database passes here, with Google Drive connected or not. Opening stops all Drive work and
 * records the intent on disk. After a commit the Drive sign-in is dropped and the journal finalized; without one the
 * sign-in stays and the journal is aborted. The intent file is how the state outlives a crash.
 * Exported for tests.
 */
export class ReplacementBoundary {
  #state: BoundaryState = 'closed';
  /**
   * True from a caller's prepare until its complete or release. No other caller may take the boundary, even to wipe.
   */
  #isHeld = false;
  readonly #retries = new RecoveryRetries();

  constructor(private readonly drive: () => DriveLink) {}

  get restoreInvalidationCleanupPending(): boolean {
    return this.#state === 'unsettled';
  }

  /** Whether Drive work is refused. An intent that is found on disk opens the boundary. */
  restoreInvalidationActive(): boolean {
    if (restoreIntentExists()) this.#move('closed', 'open');
    return this.#state !== 'closed';
  }

  /** Once this has resolved, the caller must call `releaseDatabaseRestore` on every path, including errors. */
  async prepareForDatabaseRestore({ discardUnresolvedBoundary = false }: BoundaryOptions = {}): Promise<void> {
    if (this.#isHeld) throw conflict();
    if (this.#state !== 'closed' && !discardUnresolvedBoundary) throw conflict();
    if (this.restoreInvalidationActive()) this.#settleEarlierBoundary(discardUnresolvedBoundary);
    this.#isHeld = true;
    try {
      await this.#open();
    } catch (error) {
      this.#isHeld = false;
      throw error;
    }
  }

  /** Opens the boundary for a restore from Drive. That restore is the running Drive job, so no work is stopped. */
  async beginDatabaseRestoreInvalidation(jobId: string): Promise<void> {
    if (this.restoreInvalidationActive()) throw conflict();
    await this.#open(jobId);
  }

  /** Closes the boundary after a commit. Never throws, because the replacement has already succeeded. */
  completeDatabaseRestore(): { committed: true; cleanupPending: boolean } {
    this.#isHeld = false;
    let deferred = '[Google Drive] Post-restore cleanup deferred:';
    try {
      const journal = getDatabaseReplacementJournal();
      const decision = journal ? 'committed' : this.#decide(null);
      if (decision === 'ambiguous') {
        return { committed: true, cleanupPending: this.#state === 'unsettled' || restoreIntentExists() };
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
    this.#isHeld = false;
    if (this.#state === 'unsettled') return;
    try {
      if (restoreIntentExists() || getDatabaseReplacementJournal()?.phase === 'prepared') {
        this.clearDatabaseRestoreInvalidation();
      } else {
        this.#state = 'closed';
      }
    } catch (error) {
      log.warn('[Google Drive] Restore cancellation cleanup deferred:', error);
      this.#markUnsettled();
    }
  }

  /** Closes the boundary according to the journal and intent on disk. On failure it schedules a retry and throws. */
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
      this.#markUnsettled();
      throw error;
    }
  }

  /** Settles what a crash or a failed clean-up has left. Never throws. */
  recoverDatabaseRestoreInvalidation(): void {
    try {
      const journal = getDatabaseReplacementJournal();
      const isCommitted = journal?.phase === 'committed';
      if (!isCommitted && !restoreIntentExists() && this.#state !== 'unsettled') return;
      this.#move('closed', 'open');
      if (!isCommitted && this.#decide(journal) === 'ambiguous') this.#markUnsettled();
      else this.clearDatabaseRestoreInvalidation();
    } catch (error) {
      log.error('[Google Drive] Restore invalidation recovery failed:', error);
      this.#markUnsettled();
    }
  }

  /** A new sign-in can settle a boundary that nothing else could, unless the old database is still to be put back. */
  finalizeJournalBeforeReconnect(): void {
    const journal = getDatabaseReplacementJournal();
    if (journal?.phase === 'prepared') throw new Error(STILL_PREPARED);
    if (journal) finalizeDatabaseReplacementJournal(journal);
  }

  /** Removes the intent and lets Drive work again, without any checks. A new sign-in calls this last. */
  closeBoundary(): void {
    this.#close();
    this.drive().armScheduling();
  }

  cancelRecoveryRetry(): void {
    this.#retries.cancel();
  }

  /** With a `jobId`, that job is the only Drive work that is running, so there is nothing to stop. */
  async #open(jobId?: string): Promise<void> {
    this.#state = 'open';
    try {
      if (!jobId) await this.drive().stopWork();
      // A sign-in or a recovery that ended meanwhile may have changed the state.
      this.#state = 'open';
      writeRestoreIntent(jobId);
    } catch (error) {
      if (restoreIntentExists()) this.#markUnsettled();
      else this.#move('open', 'closed');
      throw error;
    }
  }

  #settleEarlierBoundary(mayDiscard: boolean): void {
    if (this.drive().isBusy()) throw conflict();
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

  /** Removes this installation's link to a Google account. The intent is removed last, so a crash repeats the steps. */
  #invalidateAfterDatabaseRestore(journal: ReplacementJournalHandle | null, options: BoundaryOptions = {}): void {
    if (journal?.phase === 'prepared') {
      this.#markUnsettled();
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
    this.#close();
    ignoringFailure(() => drive.removeRestoreResult());
    drive.armScheduling();
  }

  #close(): void {
    try {
      removeRestoreIntent();
    } catch (error) {
      this.#markUnsettled();
      throw error;
    }
    this.#state = 'closed';
    this.#retries.reset();
  }

  /** Any state other than `from` stays as it is. */
  #move(from: BoundaryState, to: BoundaryState): void {
    if (this.#state === from) this.#state = to;
  }

  #decide(journal: ReplacementJournalHandle | null): RecoveryDecision {
    return databaseRestoreRecoveryDecision(journal, this.drive().readTokenState());
  }

  #markUnsettled(): void {
    this.#state = 'unsettled';
    this.#scheduleRetry();
  }

  #scheduleRetry(): void {
    if (this.drive().isStopping()) return;
    this.#retries.schedule(() => {
      this.recoverDatabaseRestoreInvalidation();
      if (this.restoreInvalidationActive()) this.#scheduleRetry();
      else this.drive().start();
    });
  }
}

export const replacementBoundary = new ReplacementBoundary(driveLink.get);

function conflict(cause?: unknown): CodedError {
  return new CodedError('conflict', 'conflict', { cause });
}
