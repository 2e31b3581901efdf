import { randomBytes } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { patiently } from '../../platform/held-files.ts';
import { fieldsOf, isList, isOneOf } from '../../rules/fields.ts';
import { getBackupDir, getDbPath } from '../paths.ts';
import { listNewestFirst, requireFolderSynced } from './files.ts';

export type ReplacementKind = 'restore' | 'reset';

const PHASES = ['prepared', 'committed'] as const;

/** The record on disk from which the next start learns that the database was being replaced, and how far it got. */
export interface DatabaseReplacementJournal {
  /** Until it is "committed" the snapshot is the shop's database, whatever the live file holds. */
  phase: (typeof PHASES)[number];
  recoveryPath: string;
  dbPath: string;
  /** The violations that the replaced database already had, which must not count against it. */
  baselineForeignKeyViolations?: string[];
  /** The journal may be finalized only once the Drive tokens and binding have been invalidated. */
  driveInvalidationRequired?: unknown;
}

export function replacementJournalPath(kind: ReplacementKind): string {
  return join(getBackupDir(), `mirel-${kind}-recovery-${randomBytes(8).toString('hex')}.json`);
}

export function isRestoreJournal(journalPath: string): boolean {
  return basename(journalPath).startsWith('mirel-restore-');
}

/** A snapshot lies beside its journal, under the same name. */
export function snapshotPathOf(journalPath: string): string {
  return journalPath.replace(/\.json$/, '.db');
}

/** Newest first. */
export function listJournals(backupDir: string): string[] {
  return listNewestFirst(backupDir, (name) => /^mirel-(restore|reset)-recovery-.+\.json$/.test(name));
}

export function writeReplacementJournal(journalPath: string, journal: DatabaseReplacementJournal): void {
  const temporary = `${journalPath}.tmp`;
  writeFileSync(temporary, JSON.stringify(journal), { mode: 0o600, flush: true });
  patiently(() => renameSync(temporary, journalPath));
  requireFolderSynced(dirname(journalPath), 'Could not durably record database replacement journal');
}

/** Throws when the file cannot be read or does not have the form of a journal. */
export function parseJournalFile(path: string): DatabaseReplacementJournal {
  const fields = fieldsOf(JSON.parse(readFileSync(path, 'utf8')));
  const { phase, recoveryPath, dbPath, baselineForeignKeyViolations: baseline } = fields;
  const hasSoundBaseline = baseline === undefined || isTextList(baseline);
  if (!isOneOf(PHASES, phase) || !isAbsolutePath(recoveryPath) || !isAbsolutePath(dbPath) || !hasSoundBaseline) {
    throw new Error('invalid phase or paths');
  }
  return { ...fields, phase, recoveryPath, dbPath };
}

/** A journal names files that will be deleted and copied, so it may name only this database and its own snapshot. */
export function namesOwnFiles(journal: DatabaseReplacementJournal, journalPath: string, dbPath: string): boolean {
  return journal.dbPath === dbPath && resolve(journal.recoveryPath) === resolve(snapshotPathOf(journalPath));
}

/** The journal in the file, if it is one and concerns this database. */
export function readOwnJournal(
  file: string,
  dbPath: string,
  journalPath = file,
): DatabaseReplacementJournal | undefined {
  try {
    const journal = parseJournalFile(file);
    return namesOwnFiles(journal, journalPath, dbPath) ? journal : undefined;
  } catch {
    return undefined;
  }
}

/** For the running register. Gives undefined for any journal that the register itself would not have written. */
export function readReplacementJournal(journalPath: string): DatabaseReplacementJournal | undefined {
  if (resolve(dirname(journalPath)) !== getBackupDir()) return undefined;
  const journal = readOwnJournal(journalPath, getDbPath());
  return journal?.driveInvalidationRequired === true ? journal : undefined;
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value);
}

function isTextList(value: unknown): boolean {
  return isList(value) && value.every((entry) => typeof entry === 'string');
}
