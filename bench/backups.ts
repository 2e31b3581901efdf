/** The old shop's morning: the start, the automatic backup two minutes later, and then the jobs that end a day. */
import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openSqlite } from '../src/platform/sqlite.ts';
import { type Cafe, MASTER_PIN, signIn } from './cafe.ts';
import { dateDaysAgo } from './history.ts';
import { launchRegister, restoreBackup } from './processes.ts';
import { amount, printHeading, printRatio, printRow } from './report.ts';
import { Till } from './till.ts';
import { timed } from './timing.ts';
import { sellDuring } from './waiting-till.ts';

const MAX_LOCK_OUT = 1.2;
const KEPT_BACKUPS = 5;

/** The register first looks whether a backup is due 120 seconds after its start. */
const JUST_BEFORE_BACKUP_MS = 115_000;
const BACKUP_TIMEOUT_MS = 300_000;
/** A large file disappears from its folder before its disk space is freed. */
const REMOVAL_MS = 2000;

export async function timeBackups(dataDir: string, cafe: Cafe): Promise<void> {
  const register = await launchRegister(dataDir);
  const backupIsNear = sleep(JUST_BEFORE_BACKUP_MS);
  const owner = await signIn(register);
  const till = new Till(owner, cafe);
  const firstLooksMs = await till.startTrading();
  const { directory } = await owner.get<{ directory: string }>('/api/db-tools/local-backup');
  await owner.send('PUT', '/api/db-tools/local-backup', { enabled: true });

  // SQLite's own copy then serves as the oldest backup, which the register has to remove.
  const oldest = fillBackupFolder(directory, dataDir);
  const ownCopyMs = await timeOwnCopy(join(dataDir, 'mirel.db'), oldest);
  const size = amount(statSync(oldest).size / 2 ** 20, 'MB');
  await backupIsNear;
  const automatic = await sellDuring(owner, cafe, () => removalOf(oldest));
  rmSync(directory, { recursive: true });

  printHeading(`The automatic backup of ${size}`, 'SQLite alone', 'register', 'ratio', 'at most');
  printRatio('tills kept out', [ownCopyMs, automatic.longestWaitMs], 'ms', MAX_LOCK_OUT);
  printRow('  longest time without any answer', '', amount(automatic.longestSilenceMs, 'ms'));

  const print = (label: string, ...times: number[]) => printRow(`  ${label}`, ...times.map((ms) => amount(ms, 'ms')));
  printHeading('Other long jobs in the old shop, once each', 'own time', 'till waits');
  print('start-up', register.launchMs);
  print('first look at shift, orders and kitchen', firstLooksMs);
  const byHand = await sellDuring(owner, cafe, () => timed(backUp));
  print('backup by hand', byHand.result, byHand.longestWaitMs);

  const counted = await till.closeShift();
  print('day close', await timed(() => till.closeDay(dateDaysAgo(0), counted)));
  // Only a backup that holds the last stock movement can be restored.
  const { path } = await backUp();
  await register.stop();
  print('restore from the command line', await timed(() => restoreBackup(dataDir, path, MASTER_PIN)));

  function backUp() {
    return owner.post<{ path: string }>('/api/db/backup', { master_pin: MASTER_PIN });
  }
}

/**
 * Leaves empty backups of the last days, and gives the path of the oldest. They are noted as sound, or they would not push
 * it out.
 */
function fillBackupFolder(directory: string, dataDir: string): string {
  const names = Array.from({ length: KEPT_BACKUPS }, (_, age) => `mirel-backup-${dateDaysAgo(age + 2)}T00-00-00Z.db`);
  mkdirSync(directory, { recursive: true });
  for (const name of names) writeFileSync(join(directory, name), '');
  const findings = Object.fromEntries(names.map((name) => [name, 'sound']));
  writeFileSync(join(dataDir, 'local-backup-checks.json'), JSON.stringify(findings));
  return join(directory, names.at(-1) ?? '');
}

async function timeOwnCopy(source: string, target: string): Promise<number> {
  const db = openSqlite(source, { readonly: true });
  const duration = await timed(() => db.backup(target));
  db.close();
  return duration;
}

async function removalOf(path: string): Promise<void> {
  const signal = AbortSignal.timeout(BACKUP_TIMEOUT_MS);
  while (existsSync(path)) await sleep(100, undefined, { signal });
  await sleep(REMOVAL_MS);
}
