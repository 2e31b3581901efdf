import { createInterface } from 'node:readline';
import { replacementBoundary } from '../backup/boundary/boundary.ts';
import { restoreWithMasterPin, type SchemaVersions } from '../backup/restore/commands.ts';
import { closeDatabase } from '../db/connection.ts';
import { initDatabase } from '../db/open.ts';
import { host } from '../platform/host.ts';
import { startLogFile } from '../platform/log.ts';
import { errorMessage } from '../rules/errors.ts';
import { wire } from './wire.ts';

/** Restores the file that the host names, with no listener running, and gives the exit code. */
export async function runRestoreCommand(logFolder: string): Promise<0 | 1> {
  if (!(await host().chooseRestoreFile())) return fail('Name the backup to restore: --restore <file>');
  if (!host().acquireInstanceLock()) return fail('The register is running. Stop it before restoring a backup.');
  startLogFile(logFolder);
  const pin = await readMasterPin();
  try {
    wire();
    initDatabase();
    replacementBoundary.recoverDatabaseRestoreInvalidation();
    const answer = await restoreWithMasterPin({ pin, confirmDataOnly: announceDataOnly });
    if (!answer.success) return fail(`Restore failed: ${answer.error}`);
    console.log(answer.message);
    return 0;
  } catch (error) {
    return fail(`Restore failed: ${errorMessage(error)}`);
  } finally {
    closeDatabase();
  }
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
