import { readFileSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getDbHealth } from '../../db/health.ts';
import { getBackupDir } from '../../db/paths.ts';
import { pathEntryExists } from '../../db/replacement/files.ts';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { onceFree } from '../../platform/held-files.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { type Fields, fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import {
  areOnOneDisk,
  missingRoom,
  missingRoomAfterRemoval,
  requireRoomForCopy,
  sizeOfLiveDatabase,
} from '../files/disk.ts';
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
  if (signal.aborted) return;
  const surplus = findSurplusCopies(copies, LOCAL_BACKUP_RETENTION);
  storeFindings(copies.filter((copy) => !surplus.includes(copy)));
  await removeCopies(folder, surplus);
}

/**
 * On a disk without room for the next copy, gives up older ones, if that is enough. Otherwise the next backup is refused,
 * and says why. Disk snapshots, hard links or a cloud folder may keep what is deleted here, and another program may take
 * its room. So each copy must free some before another goes, and none goes while an earlier removal has brought no new copy.
 */
export async function makeRoomForCopy(folder: string, signal: AbortSignal): Promise<void> {
  const needed = await sizeOfLiveDatabase();
  let missing = await missingRoom(folder, needed);
  if (missing === 0 || isCopyOwed(folder)) return;
  // The copy is made in the backups folder. When that is on another disk, which is full too, room here would not help.
  if (!(await areOnOneDisk(folder, getBackupDir()))) await requireRoomForCopy(getBackupDir());

  const expendable = findExpendable(await checkCopies(folder, signal)).map((copy) => {
    return { ...copy, size: statSync(join(folder, copy.name)).size };
  });
  for (const [index, copy] of expendable.entries()) {
    const isEnough = sumOf(expendable.slice(index), ({ size }) => size) >= missing;
    if (missing === 0 || !isEnough || signal.aborted) return;
    await removeCopies(folder, [copy]);
    const missingBefore = missing;
    missing = await missingRoomAfterRemoval(folder, needed, Math.max(0, missing - copy.size), signal);
    // Less than its size, where the disk compresses files.
    if (missing > 0 && missingBefore - missing < copy.size / 4) return;
  }
}

/**
 * Whether a copy has gone and no new one has come since. It is told from the findings of before, because a full disk takes
 * no further note. While all sound copies are there, only a surplus one has gone, which older versions still list.
 */
function isCopyOwed(folder: string): boolean {
  const findings = readFindings();
  const known = listLocalBackups(folder).map(({ name }) => findings[name]);
  const isLatestKnown = known[0] !== undefined;
  const isAnyMissing = known.filter((finding) => finding === 'sound').length < LOCAL_BACKUP_RETENTION;
  return isLatestKnown && isAnyMissing && Object.keys(findings).some((name) => !pathEntryExists(join(folder, name)));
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
  const earlier = readFindings();
  const copies: CheckedCopy[] = [];
  for (const { name } of listLocalBackups(folder)) {
    const known = earlier[name];
    const soundness = isOneOf(['sound', 'damaged'], known) ? known : await check(folder, name, signal);
    copies.push({ name, soundness });
  }
  storeFindings(copies);
  return copies;
}

async function check(folder: string, name: string, signal: AbortSignal): Promise<Soundness | undefined> {
  const finding = await findSoundness(join(folder, name), signal);
  if (finding === 'damaged') log.error(`[LocalBackup] ${name} is damaged, so no sound backup is removed for it`);
  return finding;
}

/** As far as it has been checked. */
export function isLatestCopyDamaged(folder: string): boolean {
  const [latest] = listLocalBackups(folder);
  return latest !== undefined && readFindings()[latest.name] === 'damaged';
}

function readFindings(): Fields {
  return fieldsOf(parseJson(unlessUnreadable(() => readFileSync(findingsPath(), 'utf8'))));
}

function storeFindings(copies: CheckedCopy[]): void {
  try {
    const findings = Object.fromEntries(copies.map(({ name, soundness = null }) => [name, soundness]));
    writeFileAtomically(findingsPath(), JSON.stringify(findings, null, 2));
  } catch (error) {
    log.warn('[LocalBackup] Could not store what the checks found:', error);
  }
}

/** Without this file, every copy is checked again. */
function findingsPath(): string {
  return join(host().dataDir, 'local-backup-checks.json');
}
