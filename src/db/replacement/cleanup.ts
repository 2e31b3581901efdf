import { randomBytes } from 'node:crypto';
import { renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { syncDirectory } from '../../platform/atomic-file.ts';
import { newPatience, patiently } from '../../platform/held-files.ts';
import { errorMessage } from '../../rules/errors.ts';
import { groupBy } from '../../rules/lists.ts';
import { companionsOf, isRegularFile, listFolder, pathEntryExists, requireFolderSynced } from './files.ts';
import { readOwnJournal, snapshotPathOf } from './journal-file.ts';

/**
 * A journal and its snapshot are removed together or not at all. Each is first renamed to "evidence", from which a
 * removal that fails or is cut off by a crash is undone. Nothing is copied, so all of this works on a full disk.
 */

interface Evidence {
  path: string;
  /** The path that the file had before. */
  artifact: string;
}

const EVIDENCE_NAME =
  /^(mirel-(?:restore|reset)-recovery-.+)(\.json|\.json\.tmp|\.db|\.db-wal|\.db-shm)\.cleanup-([0-9a-f]{16})$/;

export function removeReplacementArtifactsDurably(journalPath: string): void {
  const folder = dirname(journalPath);
  const snapshotPath = snapshotPathOf(journalPath);
  const id = randomBytes(8).toString('hex');
  const evidence: Evidence[] = [];
  const patience = newPatience();
  const setAside = (artifacts: string[]) => {
    for (const artifact of artifacts.filter(pathEntryExists)) {
      const path = `${artifact}.cleanup-${id}`;
      patiently(() => renameSync(artifact, path), patience);
      evidence.push({ artifact, path });
    }
  };

  try {
    setAside([snapshotPath, ...companionsOf(snapshotPath)]);
    requireFolderSynced(folder, 'Could not durably remove database replacement artifacts');
    setAside([`${journalPath}.tmp`, journalPath]);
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
  // Once one file has been deleted, the removal cannot be undone: restoring only the other would stop the next start.
  if (!evidence.every(({ path }) => pathEntryExists(path))) return false;
  try {
    const patience = newPatience();
    for (const { path, artifact } of evidence.toReversed()) patiently(() => renameSync(path, artifact), patience);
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
  const evidenceOf = (file: string) => evidence.find(({ artifact }) => artifact === file)?.path;
  const journalFile = pathEntryExists(journalPath)
    ? journalPath
    : (evidenceOf(journalPath) ?? evidenceOf(`${journalPath}.tmp`));
  const snapshotEvidence = evidenceOf(snapshotPath);

  if (!journalFile || !snapshotEvidence) {
    // With both files there the removal had deleted nothing yet, and with neither it had deleted everything.
    if (pathEntryExists(journalPath) !== pathEntryExists(snapshotPath)) {
      throw new Error(`Incomplete database replacement cleanup evidence: ${basename(journalPath, '.json')}`);
    }
    removeEvidence(evidence);
    requireFolderSynced(folder, 'Could not durably remove incomplete database replacement cleanup evidence');
    return;
  }

  if (journalFile !== journalPath) {
    assertRegularEvidence(journalFile);
    if (!readOwnJournal(journalFile, dbPath, journalPath)) {
      throw new Error(`Invalid database replacement cleanup journal: ${basename(journalFile)}`);
    }
    patiently(() => renameSync(journalFile, journalPath));
  }
  if (!pathEntryExists(snapshotPath)) {
    assertRegularEvidence(snapshotEvidence);
    patiently(() => renameSync(snapshotEvidence, snapshotPath));
  }
  removeEvidence(evidence);
  requireFolderSynced(folder, 'Could not durably restore database replacement cleanup evidence');
}

function assertRegularEvidence(path: string): void {
  if (!isRegularFile(path)) throw new Error(`Invalid database replacement cleanup evidence: ${basename(path)}`);
}

function removeEvidence(evidence: Evidence[]): void {
  const patience = newPatience();
  for (const { path } of evidence) patiently(() => rmSync(path, { force: true, recursive: true }), patience);
}
