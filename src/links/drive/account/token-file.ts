import { randomBytes } from 'node:crypto';
import { lstatSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ignoringFailure } from '../../../backup/failures.ts';
import { listNewestFirst, requireFolderSynced } from '../../../db/replacement/files.ts';
import { patiently } from '../../../platform/held-files.ts';
import { host } from '../../../platform/host.ts';

/**
 * The encrypted token file, as bytes. While it is being replaced, a rollback file (the "evidence") beside it holds the
 * previous bytes, and is empty when there was no file. If one is found later, the replacement did not finish and is
 * undone.
 */

const TOKEN_FILE = 'google-drive-token.enc';
const EVIDENCE_PREFIX = `${TOKEN_FILE}.restore-`;

/** Nobody can say which credential the next start will find. */
export class AmbiguousTokenWrite extends Error {}

/** Undefined when there is no file. */
export function readTokenFile(): Buffer | undefined {
  return readRegularFile(tokenPath());
}

export function replaceTokenFile(content: Buffer): void {
  const previous = readTokenFile() ?? Buffer.alloc(0);
  const evidence = siblingPath(EVIDENCE_PREFIX);
  writeWhole(evidence, previous);
  try {
    writeWhole(tokenPath(), content);
  } catch (error) {
    ignoringFailure(() => rmSync(evidence));
    throw error;
  }

  try {
    flushFolder('Could not durably store Google Drive token');
  } catch (error) {
    rollBack(previous, evidence, error);
    throw error;
  }

  try {
    patiently(() => rmSync(evidence));
    flushFolder('Could not durably remove token rollback evidence');
  } catch (cause) {
    throw new AmbiguousTokenWrite('Token persistence cleanup is ambiguous', { cause });
  }
}

/** Puts back what the oldest evidence holds. False when there is no evidence. */
export function recoverTokenRollbackArtifacts(): boolean {
  const evidence = listNewestFirst(host().dataDir, (name) => name.startsWith(EVIDENCE_PREFIX));
  const oldest = evidence.at(-1);
  const previous = oldest === undefined ? undefined : readRegularFile(oldest);
  if (!previous) return false;
  putBack(previous, 'Could not durably recover Google Drive token');
  for (const path of evidence) rmSync(path);
  flushFolder('Could not durably clear Google Drive token rollback evidence');
  return true;
}

export function deleteTokenFile(): void {
  if (!lstatSync(tokenPath(), { throwIfNoEntry: false })) return;
  rmSync(tokenPath());
  flushFolder('Could not durably delete stored Google Drive tokens');
}

/** The evidence file is kept in every case, and the next read restores from it. */
function rollBack(previous: Buffer, evidence: string, cause: unknown): void {
  try {
    if (!isPresent(evidence)) writeWhole(evidence, previous);
    putBack(previous, 'Could not durably roll back token replacement');
  } catch {
    throw new AmbiguousTokenWrite('Token persistence is ambiguous; rollback evidence was retained', { cause });
  }
}

function putBack(previous: Buffer, notDurable: string): void {
  const wasPresent = isPresent(tokenPath());
  if (previous.length > 0) writeWhole(tokenPath(), previous);
  else if (wasPresent) rmSync(tokenPath());
  flushFolder(notDurable);
}

/** Writes atomically. Evidence needs this too: a file left empty by a crash would mean that there was no token. */
function writeWhole(path: string, content: Buffer): void {
  const temporary = siblingPath(`${TOKEN_FILE}.tmp-`);
  try {
    writeFileSync(temporary, content, { mode: 0o600, flag: 'wx', flush: true });
    patiently(() => renameSync(temporary, path));
  } catch (error) {
    ignoringFailure(() => rmSync(temporary, { force: true }));
    throw error;
  }
}

function readRegularFile(path: string): Buffer | undefined {
  return isPresent(path) ? readFileSync(path) : undefined;
}

/** A link is never followed. */
function isPresent(path: string): boolean {
  const entry = lstatSync(path, { throwIfNoEntry: false });
  if (entry && !entry.isFile()) throw new Error('Token file must be a regular file');
  return entry !== undefined;
}

function flushFolder(notDurable: string): void {
  requireFolderSynced(host().dataDir, notDurable);
}

export function tokenPath(): string {
  return join(host().dataDir, TOKEN_FILE);
}

function siblingPath(prefix: string): string {
  return join(host().dataDir, prefix + randomBytes(4).toString('hex'));
}
