import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { removeReplacementArtifactsDurably, restoreReplacementCleanupEvidence } from './cleanup.ts';
import { isHealthyDatabaseFile, isUsableSnapshot } from './file-health.ts';
import { installSnapshot, isRegularFile, pathEntryExists } from './files.ts';
import {
  type DatabaseReplacementJournal,
  isRestoreJournal,
  listJournals,
  namesOwnFiles,
  parseJournalFile,
  readOwnJournal,
  writeReplacementJournal,
} from './journal-file.ts';
import { retainMissedSafetyCopy } from './safety-copy.ts';

const INVALID_SNAPSHOT = 'Interrupted database replacement recovery snapshot could not be validated';

/**
 * Finishes or undoes a replacement that a crash interrupted, before the database is opened. If neither is possible, the
 * start fails and the files are left as they are: a replacement is never silently dropped.
 */
export function recoverInterruptedDatabaseReplacement(dbPath: string, backupDir: string): void {
  restoreReplacementCleanupEvidence(backupDir, dbPath);
  const journals = inspectJournals(backupDir);
  for (const [index, journalPath] of journals.entries()) {
    if (isRegularFile(journalPath)) {
      settle(journalPath, journals.slice(index + 1), dbPath);
      return;
    }
    removeReplacementArtifactsDurably(journalPath);
  }
}

function inspectJournals(backupDir: string): string[] {
  try {
    return listJournals(backupDir);
  } catch (cause) {
    throw new Error(`Could not inspect database replacement journals: ${errorMessage(cause)}`, { cause });
  }
}

function settle(journalPath: string, olderJournals: string[], dbPath: string): void {
  const journal = requireJournal(journalPath, dbPath);
  const stands = journal.phase === 'committed' && !callsForSnapshot(journal);
  if (!stands) reinstallSnapshot(journal);
  else if (isRestoreJournal(journalPath)) retainMissedSafetyCopy(journal.recoveryPath, dbPath);

  // Remove the older journals first. If a crash left only one of them, the next start would follow it.
  removeOlderReplacementJournals(olderJournals, dbPath);

  if (!stands) {
    removeReplacementArtifactsDurably(journalPath);
    log.warn(`[DB] Recovered database from interrupted replacement snapshot: ${journal.recoveryPath}`);
  } else if (journal.driveInvalidationRequired === false) {
    removeReplacementArtifactsDurably(journalPath);
    log.info(`[DB] Finalized committed database replacement journal: ${journalPath}`);
  } else {
    if (journal.driveInvalidationRequired !== true) {
      writeReplacementJournal(journalPath, { ...journal, driveInvalidationRequired: true });
    }
    log.info(`[DB] Preserved committed replacement journal for Drive invalidation: ${journalPath}`);
  }
}

function requireJournal(journalPath: string, dbPath: string): DatabaseReplacementJournal {
  let journal: DatabaseReplacementJournal;
  try {
    journal = parseJournalFile(journalPath);
  } catch (cause) {
    throw new Error(`Interrupted database replacement journal is invalid: ${errorMessage(cause)}`, { cause });
  }
  if (!namesOwnFiles(journal, journalPath, dbPath)) throw new Error(INVALID_SNAPSHOT);
  return journal;
}

/**
 * Whether to give up a committed database: yes if it is missing or unhealthy. The exception is an unhealthy one whose
 * snapshot is usable but also unhealthy.
 */
function callsForSnapshot({ recoveryPath, dbPath, baselineForeignKeyViolations }: DatabaseReplacementJournal): boolean {
  const allowed = baselineForeignKeyViolations ? new Set(baselineForeignKeyViolations) : 'all';
  const isHealthy = (path: string) => isHealthyDatabaseFile(path, allowed, false);
  if (isHealthy(dbPath)) return false;
  return !pathEntryExists(dbPath) || !isUsableSnapshot(recoveryPath) || isHealthy(recoveryPath);
}

function reinstallSnapshot({ recoveryPath, dbPath }: DatabaseReplacementJournal): void {
  if (!pathEntryExists(recoveryPath)) throw new Error('Interrupted database replacement snapshot is missing');
  if (!isUsableSnapshot(recoveryPath)) throw new Error(INVALID_SNAPSHOT);
  installSnapshot(recoveryPath, dbPath, {
    filesRemain: 'Could not clear interrupted database replacement',
    notDurable: 'Could not durably install recovered database',
  });
}

function removeOlderReplacementJournals(journalPaths: string[], dbPath: string): void {
  for (const journalPath of journalPaths) {
    const isValid = isRegularFile(journalPath) && readOwnJournal(journalPath, dbPath) !== undefined;
    removeReplacementArtifactsDurably(journalPath);
    if (!isValid) log.warn(`[DB] Removed stale invalid replacement journal: ${journalPath}`);
  }
}
