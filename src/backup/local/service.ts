import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isSettingNotFalse, upsertSetting } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { errorMessage } from '../../rules/errors.ts';
import { createBackup } from '../files/create.ts';
import { copyAndFlush, removeQuietly, requireRoom } from '../files/disk.ts';
import {
  CHECK_INTERVAL_MS,
  getLastLocalBackupAt,
  getLocalBackupDir,
  isLocalBackupDue,
  newStagingPath,
  publishBackup,
} from './folder.ts';
import { isLatestCopyDamaged, LOCAL_BACKUP_RETENTION, makeRoomForCopy, pruneLocalBackups } from './retention.ts';

export const LOCAL_BACKUP_SETTING_KEY = 'local_backup_enabled';

const DAMAGED = 'The latest copy is damaged, and the database probably too. Restart the register to have it checked';

const FIRST_CHECK_MS = 2 * MINUTE_MS;

/** Leaves a copy of the database in the owner's documents once a day. */
class LocalBackupService {
  #timers: NodeJS.Timeout[] = [];
  #run: { completion: Promise<void>; controller: AbortController } | undefined;
  #stopping = false;
  /** Why the last run failed; null when it did not. */
  lastError: string | null = null;

  start(): void {
    this.#stopping = false;
    if (this.#timers.length > 0) return;
    this.#timers = [
      setInterval(() => void this.runIfDue(), CHECK_INTERVAL_MS).unref(),
      setTimeout(() => void this.runIfDue(true), FIRST_CHECK_MS).unref(),
    ];
  }

  /** Resolves once no run touches the database any more. */
  async stop(): Promise<void> {
    this.#stopping = true;
    for (const timer of this.#timers.splice(0)) clearTimeout(timer);
    this.cancel();
    await this.#run?.completion;
  }

  cancel(): void {
    this.#run?.controller.abort();
  }

  async runIfDue(isStart = false): Promise<void> {
    await this.#runAlone((signal) => backUpIfDue(signal, isStart));
  }

  /** While a run is under way, this is left to it or to the next one. */
  async prune(): Promise<void> {
    await this.#runAlone((signal) => pruneLocalBackups(getLocalBackupDir(), signal));
  }

  /** Never fails: a run that does is logged, and the next check tries again. */
  async #runAlone(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (!this.#run && !this.#stopping) {
      const controller = new AbortController();
      const completion = work(controller.signal)
        .then(
          () => null,
          (error) => {
            log.warn('[LocalBackup] Backup skipped:', error);
            return errorMessage(error);
          },
        )
        .then((failure) => {
          if (!controller.signal.aborted) this.lastError = failure;
          this.#run = undefined;
        });
      this.#run = { completion, controller };
    }
    await this.#run?.completion;
  }
}

export const localBackup = new LocalBackupService();

export function isLocalBackupEnabled(): boolean {
  return isSettingNotFalse(LOCAL_BACKUP_SETTING_KEY);
}

export function setLocalBackupEnabled(enabled: boolean): void {
  upsertSetting(LOCAL_BACKUP_SETTING_KEY, String(enabled));
  if (!enabled) localBackup.cancel();
}

export function localBackupStatus() {
  const directory = getLocalBackupDir();
  return {
    enabled: isLocalBackupEnabled(),
    directory,
    retention: LOCAL_BACKUP_RETENTION,
    lastBackupAt: getLastLocalBackupAt(),
    lastError: localBackup.lastError ?? (isLatestCopyDamaged(directory) ? DAMAGED : null),
  };
}

/** Keeps a copy of a finished backup among the daily ones. Null when that is switched off or fails; never throws. */
export async function retainBackupLocally(backupPath: string): Promise<string | null> {
  let staging: string | undefined;
  try {
    if (!isLocalBackupEnabled()) return null;
    const folder = getLocalBackupDir();
    staging = newStagingPath(folder);
    await requireRoom(folder, (await stat(backupPath)).size);
    await copyAndFlush(backupPath, staging);
    const name = await publishBackup(staging, folder);
    // In the background, because the check of a large copy takes a while.
    void localBackup.prune();
    return join(folder, name);
  } catch (error) {
    if (staging) await removeQuietly(staging);
    log.warn('[LocalBackup] Could not keep a copy of the backup:', error);
    return null;
  }
}

async function backUpIfDue(signal: AbortSignal, isStart: boolean): Promise<void> {
  const folder = getLocalBackupDir();
  if (!isLocalBackupEnabled() || !holdsBusinessData()) return;
  // After damage, the start that has the database checked also makes a new copy, which tells whether it is still damaged.
  if (!isLocalBackupDue(folder, isStart) && !(isStart && isLatestCopyDamaged(folder))) return;
  const staging = newStagingPath(folder);
  try {
    await makeRoomForCopy(folder, signal);
    await createBackup(staging, signal);
    if (signal.aborted || !isLocalBackupEnabled()) return;
    // It gets its name before it is checked, so that whatever ends the check leaves it there.
    await publishBackup(staging, folder);
  } finally {
    await removeQuietly(staging);
  }
  await pruneLocalBackups(folder, signal);
}

/** Copies of an empty database would push the useful ones out, day by day. */
function holdsBusinessData(): boolean {
  const anyRow = sqlValue<0 | 1>(
    'SELECT EXISTS (SELECT 1 FROM orders) OR EXISTS (SELECT 1 FROM products) OR EXISTS (SELECT 1 FROM customers)',
  );
  return anyRow.get() === 1;
}
