import { randomUUID } from 'node:crypto';
import { chmodSync, linkSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { requireTenantTimezone, tenantBusinessDayStartTime } from '../../db/settings/business-day.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import { businessDateForInstant } from '../../rules/business-date.ts';
import { DAY_MS, HOUR_MS } from '../../rules/durations.ts';
import { errorCode } from '../../rules/errors.ts';
import { flushFolder, removeQuietly } from '../files/disk.ts';

/** The folder of daily copies. It is the owner's, so a file there counts as ours only when its whole name says so. */

/** How often the service looks whether a copy is due. */
export const CHECK_INTERVAL_MS = HOUR_MS;
/**
 * At the look that is nearest to a day later. A copy gets its name some time after the look that began it, so after a
 * full day each would be made an hour later than the last, and in the end among the guests.
 */
const DUE_AFTER_MS = DAY_MS - CHECK_INTERVAL_MS / 2;
const NAME = /^mirel-backup-(\d{4}-\d{2}-\d{2})T(\d{2})-(\d{2})-(\d{2})(?:-(\d{3}))?Z\.db$/;

interface LocalBackupFile {
  name: string;
  time: number;
}

/** The time in a name can be a few milliseconds ahead of the clock, when the exact name was already taken. */
let lastPublication = { wallTime: 0, nameTime: 0 };

export function getLocalBackupDir(): string {
  return join(host().documentsDir ?? host().dataDir, 'Harbrin', 'Backups');
}

export function getLastLocalBackupAt(folder = getLocalBackupDir()): string | null {
  const [newest] = listLocalBackups(folder);
  return newest ? new Date(newest.time).toISOString() : null;
}

/**
 * At a start, also when today has no copy yet. A computer that is off at night would otherwise keep the hour of its latest
 * start for good, although it is mostly on before the guests come.
 */
export function isLocalBackupDue(folder: string, isStart: boolean): boolean {
  const [newest] = listLocalBackups(folder);
  if (!newest) return true;
  const now = currentTime();
  return now - newest.time >= DUE_AFTER_MS || (isStart && businessDateOf(newest.time) !== businessDateOf(now));
}

function businessDateOf(instant: number): string {
  const [timezone, startTime] = [requireTenantTimezone(), tenantBusinessDayStartTime()];
  return businessDateForInstant({ instant, timezone, startTime });
}

/** Creates the folder, and names a file in it that no listing shows. */
export function newStagingPath(folder: string): string {
  mkdirSync(dirname(folder), { recursive: true });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  closeToOthers(folder);
  return join(folder, `.mirel-backup-${ownerMark()}${randomUUID().slice(8)}.tmp`);
}

/**
 * The copies hold guests' names and phone numbers, and other accounts of the computer can often read the documents. A
 * folder that is open to one group only stays so, as does one that its group may write to: the owner's own backup program
 * or a second register may belong to it.
 */
function closeToOthers(folder: string): void {
  try {
    const { mode } = statSync(folder);
    if (!(mode & 0o007)) return;
    chmodSync(folder, mode & 0o020 ? mode & 0o7770 : 0o700);
    log.info(`[LocalBackup] Closed ${folder} to the computer's other accounts`);
  } catch (error) {
    // The folder may belong to another account. A copy there is better than none.
    log.warn(`[LocalBackup] Could not close ${folder} to the computer's other accounts:`, error);
  }
}

/** Tells this register's staged copies from those of another one that shares the owner's documents. */
export function ownerMark(): string {
  return sha256Hex(hostname() + host().dataDir).slice(0, 8);
}

/** Gives a finished copy its name. A hard link, unlike a rename, never replaces a file. */
export async function publishBackup(staging: string, folder: string): Promise<string> {
  for (let nameTime = currentTime(); ; nameTime++) {
    const name = localBackupFileName(nameTime);
    try {
      linkSync(staging, join(folder, name));
    } catch (error) {
      if (errorCode(error) === 'EEXIST') continue;
      throw error;
    }
    lastPublication = { wallTime: Date.now(), nameTime };
    await removeQuietly(staging);
    await flushFolder(folder);
    return name;
  }
}

/**
 * Newest first, and without those dated in the future. After the clock has been set back, genuine backups carry such
 * dates: they must neither pass for today's copy nor be deleted.
 */
export function listLocalBackups(folder: string): LocalBackupFile[] {
  const now = currentTime();
  return namesIn(folder)
    .map((name) => ({ name, time: parseLocalBackupTime(name) }))
    .filter(({ time }) => time <= now)
    .sort((one, other) => other.time - one.time || (one.name < other.name ? 1 : -1));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function localBackupFileName(time: number): string {
  return `mirel-backup-${fileNameTime(new Date(time))}.db`;
}

/** NaN for any other name. */
function parseLocalBackupTime(name: string): number {
  const [, day, hours, minutes, seconds, milliseconds = '000'] = NAME.exec(name) ?? [];
  return day ? Date.parse(`${day}T${hours}:${minutes}:${seconds}.${milliseconds}Z`) : Number.NaN;
}

/** Not behind the last name given out, unless the clock itself has been set back. */
function currentTime(): number {
  const wallTime = Date.now();
  return wallTime < lastPublication.wallTime ? wallTime : Math.max(wallTime, lastPublication.nameTime);
}
