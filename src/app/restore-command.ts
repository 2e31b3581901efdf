import { existsSync, statSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { replacementBoundary } from '../backup/boundary/boundary.ts';
import { removeLeftovers } from '../backup/leftovers.ts';
import { restoreWithMasterPin, type SchemaVersions } from '../backup/restore/commands.ts';
import { closeDatabase } from '../db/connection.ts';
import { initDatabase } from '../db/open.ts';
import { getBackupDir, getDbPath } from '../db/paths.ts';
import { listJournals } from '../db/replacement/journal-file.ts';
import { tokenPath } from '../links/drive/account/token-file.ts';
import { host } from '../platform/host.ts';
import { startLogFile } from '../platform/log.ts';
import { errorMessage } from '../rules/errors.ts';
import { explainStartupFailure } from './startup-failure.ts';
import { wire } from './wire.ts';

/** Restores the file that the host names, with no listener running, and gives the exit code. */
export async function runRestoreCommand(logFolder: string): Promise<0 | 1> {
  if (!hasShop()) {
    // SQLite would apply the lost database's write-ahead log to the copy.
    return fail(
      `There is no shop to restore into. Copy the backup to ${getDbPath()}, move away any -wal and -shm files beside it, and start the register.`,
    );
  }
  if (!host().acquireInstanceLock()) return fail('The register is running. Stop it before restoring a backup.');
  startLogFile(logFolder);
  const pin = await readMasterPin();
  try {
    wire();
    initDatabase(true, false, { tidyUp: removeLeftovers });
    replacementBoundary.recoverDatabaseRestoreInvalidation();
    const answer = await restoreWithMasterPin({ pin, confirmDataOnly: announceDataOnly });
    if (!answer.success)
      return fail(`Restore failed: ${answer.error === 'conflict' ? explainConflict() : answer.error}`);
    console.log(answer.message);
    return 0;
  } catch (error) {
    return fail(`Restore failed: ${explainStartupFailure(error) ?? errorMessage(error)}`);
  } finally {
    closeDatabase();
  }
}

/** Opening a missing database would create one. A replacement journal counts too: recovery restores its database. */
function hasShop(): boolean {
  if (statSync(getDbPath(), { throwIfNoEntry: false })?.size) return true;
  return existsSync(getBackupDir()) && listJournals(getBackupDir()).length > 0;
}

/** Nothing else runs here, so the conflict is with an unfinished replacement. Removing the Drive token resolves it. */
function explainConflict(): string {
  return `conflict. An earlier restore or reset was cut short, and it is not known whether the Google Drive sign-in still belongs to this database. Delete ${tokenPath()} and run the command again; connect Google Drive anew afterwards.`;
}

/** The first line of standard input. With no output to echo to, a terminal does not show what is typed. */
async function readMasterPin(): Promise<string> {
  const terminal = Boolean(process.stdin.isTTY);
  if (terminal) console.error('Master PIN:');
  const lines = createInterface({ input: process.stdin, terminal });
  try {
    for await (const line of lines) return line.trim();
    return '';
  } finally {
    lines.close();
  }
}

/** There is nobody to ask. The restore keeps a copy of what it replaces. */
function announceDataOnly({ backupVersion, currentVersion }: SchemaVersions): boolean {
  console.log(`The backup has schema v${backupVersion} and the database v${currentVersion}: restoring the data only.`);
  return true;
}

function fail(message: string): 1 {
  console.error(message);
  return 1;
}
