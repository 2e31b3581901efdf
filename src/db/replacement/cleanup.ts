import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { syncDirectory } from '../../platform/atomic-file.ts';
import { errorMessage } from '../../rules/errors.ts';
import { groupBy } from '../../rules/lists.ts';
import {
  companionsOf,
  copyWithTimes,
  isRegularFile,
  listFolder,
  pathEntryExists,
  reinstate,
  requireFolderSynced,
} from './files.ts';
import { readOwnJournal, snapshotPathOf } from './journal-file.ts';

/**
 * A journal and its snapshot are removed together or not at all. Each is first copied aside as evidence, from which a
 * removal that fails or is cut off by a crash is undone.
 */

interface Evidence {
  path: string;
  /** The file of which it is a copy. */
  artifact: string;
}

const EVIDENCE_NAME =
  /^(mirel-(?:restore|reset)-recovery-.+)(\.json|\.json\.tmp|\.db|\.db-wal|\.db-shm)\.cleanup-([0-9a-f]{16})$/;

export function removeReplacementArtifactsDurably(journalPath: string): void {
  const folder = dirname(journalPath);
  const snapshotPath = snapshotPathOf(journalPath);
  const snapshotFiles = [snapshotPath, ...companionsOf(snapshotPath)];
  const id = randomBytes(8).toString('hex');
  const evidence = [journalPath, `${journalPath}.tmp`, ...snapshotFiles]
    .filter(isRegularFile)
    .map((artifact) => ({ artifact, path: `${artifact}.cleanup-${id}` }));

  try {
    for (const { artifact, path } of evidence) copyWithTimes(artifact, path);
    requireFolderSynced(folder, 'Could not durably prepare database replacement cleanup');
    removeAll(snapshotFiles);
    requireFolderSynced(folder, 'Could not durably remove database replacement artifacts');
    removeAll([`${journalPath}.tmp`, journalPath]);
    requireFolderSynced(folder, 'Could not durably remove database replacement journal');
    removeEvidence(evidence);
    requireFolderSynced(folder, 'Could not durably remove database replacement cleanup copies');
  } catch (cause) {
    if (undoRemoval(folder, evidence)) throw cause;
    throw new Error(`Database replacement cleanup failed and recovery evidence was retained: ${errorMessage(cause)}`, {
      cause,
    });
  }
}

function undoRemoval(folder: string, evidence: Evidence[]): boolean {
  const missing = evidence.filter(({ artifact }) => !pathEntryExists(artifact));
  // Once a copy has gone too, the removal is past undoing. Half a set put back would stop the next start.
  if (!missing.every(({ path }) => pathEntryExists(path))) return false;
  try {
    for (const { path, artifact } of missing) reinstate(path, artifact);
    if (!syncDirectory(folder)) return false;
    removeEvidence(evidence);
    return syncDirectory(folder);
  } catch {
    return false;
  }
}

/** Undoes every removal that was cut off, so that its journal can be handled as if none had begun. */
export function restoreReplacementCleanupEvidence(backupDir: string, dbPath: string): void {
  const found = listFolder(backupDir).flatMap((name) => {
    const [, base, ending, id] = EVIDENCE_NAME.exec(name) ?? [];
    if (!base) return [];
    return [{ base, id, path: join(backupDir, name), artifact: join(backupDir, `${base}${ending}`) }];
  });
  for (const [base, ofJournal] of groupBy(found, (evidence) => evidence.base)) {
    for (const ofRemoval of groupBy(ofJournal, ({ id }) => id).values()) {
      settleRemoval(join(backupDir, `${base}.json`), ofRemoval, dbPath);
    }
  }
}

function settleRemoval(journalPath: string, evidence: Evidence[], dbPath: string): void {
  const folder = dirname(journalPath);
  const snapshotPath = snapshotPathOf(journalPath);
  const copyOf = (file: string) => evidence.find(({ artifact }) => artifact === file)?.path;
  const journalCopy = copyOf(journalPath) ?? copyOf(`${journalPath}.tmp`);
  const snapshotCopy = copyOf(snapshotPath);

  if (!journalCopy || !snapshotCopy) {
    // With both files there the removal had deleted nothing yet, and with neither it had deleted everything.
    if (pathEntryExists(journalPath) !== pathEntryExists(snapshotPath)) {
      throw new Error(`Incomplete database replacement cleanup evidence: ${basename(journalPath, '.json')}`);
    }
    removeEvidence(evidence);
    requireFolderSynced(folder, 'Could not durably remove incomplete database replacement cleanup evidence');
    return;
  }

  if (!pathEntryExists(journalPath)) {
    assertRegularEvidence(journalCopy);
    if (!readOwnJournal(journalCopy, dbPath, journalPath)) {
      throw new Error(`Invalid database replacement cleanup journal: ${basename(journalCopy)}`);
    }
    reinstate(journalCopy, journalPath);
  }
  if (!pathEntryExists(snapshotPath)) {
    assertRegularEvidence(snapshotCopy);
    reinstate(snapshotCopy, snapshotPath);
  }
  removeEvidence(evidence);
  requireFolderSynced(folder, 'Could not durably restore database replacement cleanup evidence');
}

function assertRegularEvidence(path: string): void {
  if (!isRegularFile(path)) throw new Error(`Invalid database replacement cleanup evidence: ${basename(path)}`);
}

function removeEvidence(evidence: Evidence[]): void {
  removeAll(evidence.map(({ path }) => path));
}

function removeAll(paths: string[]): void {
  for (const path of paths) rmSync(path, { force: true, recursive: true });
}
