import { readFileSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { getDbHealth } from '../../db/health.ts';
import { getBackupDir } from '../../db/paths.ts';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { onceFree } from '../../platform/held-files.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import { areOnOneDisk, missingRoom, requireRoomForCopy, sizeOfLiveDatabase } from '../files/disk.ts';
import { findSoundness, findSurplusCopies, type Soundness } from '../soundness.ts';
import { listLocalBackups } from './folder.ts';

export const LOCAL_BACKUP_RETENTION = 5;

interface CheckedCopy {
  readonly name: string;
  /** Undefined when it could not be checked. The next backup has it checked again. */
  readonly soundness?: Soundness;
}

export async function pruneLocalBackups(folder: string, signal: AbortSignal): Promise<void> {
  const copies = await checkCopies(folder, signal);
  // A check that was cancelled tells nothing about a copy.
  if (!signal.aborted) await removeCopies(folder, findSurplusCopies(copies, LOCAL_BACKUP_RETENTION));
}

/**
 * On a disk without room for the next copy, gives up older ones, if that is enough. Otherwise the next backup is refused,
 * and says why.
 */
export async function makeRoomForCopy(folder: string, signal: AbortSignal): Promise<void> {
  let missing = await missingRoom(folder, await sizeOfLiveDatabase());
  if (missing === 0) return;
  // The copy is made in the backups folder. When that is on another disk, which is full too, room here would not help.
  if (!(await areOnOneDisk(folder, getBackupDir()))) await requireRoomForCopy(getBackupDir());
  const removed: CheckedCopy[] = [];
  for (const copy of findExpendable(await checkCopies(folder, signal))) {
    if (missing <= 0) break;
    missing -= (await stat(join(folder, copy.name))).size;
    removed.push(copy);
  }
  if (missing <= 0 && !signal.aborted) await removeCopies(folder, removed);
}

/**
 * In the order in which to give them up: damaged copies first, and never the last sound one, or the last of all. The next
 * copy of a damaged database is damaged too, so only such copies go for it.
 */
function findExpendable(copies: CheckedCopy[]): CheckedCopy[] {
  const oldestFirst = copies.toReversed();
  const found = (soundness?: Soundness) => oldestFirst.filter((copy) => copy.soundness === soundness);
  const isDatabaseDamaged = !getDbHealth().ok || copies[0]?.soundness === 'damaged';
  const expendable = [...found('damaged'), ...found(), ...found('sound')].slice(0, -1);
  return isDatabaseDamaged ? expendable.filter(({ soundness }) => soundness === 'damaged') : expendable;
}

async function removeCopies(folder: string, copies: CheckedCopy[]): Promise<void> {
  for (const { name } of copies) {
    try {
      await onceFree(() => rm(join(folder, name)));
    } catch (error) {
      log.warn(`[LocalBackup] Could not remove old backup ${name}:`, error);
    }
  }
}

/** Newest first. What the checks find is stored, because each reads a whole copy. */
async function checkCopies(folder: string, signal: AbortSignal): Promise<CheckedCopy[]> {
  const earlier = fieldsOf(parseJson(unlessUnreadable(() => readFileSync(findingsPath(), 'utf8'))));
  const copies: CheckedCopy[] = [];
  for (const { name } of listLocalBackups(folder)) {
    const known = earlier[name];
    const soundness = isOneOf(['sound', 'damaged'], known) ? known : await check(folder, name, signal);
    copies.push({ name, soundness });
  }
  try {
    const findings = Object.fromEntries(copies.map(({ name, soundness }) => [name, soundness]));
    writeFileAtomically(findingsPath(), JSON.stringify(findings, null, 2));
  } catch (error) {
    log.warn('[LocalBackup] Could not store what the checks found:', error);
  }
  return copies;
}

async function check(folder: string, name: string, signal: AbortSignal): Promise<Soundness | undefined> {
  const finding = await findSoundness(join(folder, name), signal);
  if (finding === 'damaged') log.error(`[LocalBackup] ${name} is damaged, so no sound backup is removed for it`);
  return finding;
}

/** Without this file, every copy is checked again. */
function findingsPath(): string {
  return join(host().dataDir, 'local-backup-checks.json');
}
