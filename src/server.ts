/** The register without a window. SIGTERM, SIGINT or SIGHUP shuts it down. */
import { join } from 'node:path';
import { readCommandLine } from './app/command-line.ts';
import { claimProcess, initialize } from './app/process.ts';
import { runRestoreCommand } from './app/restore-command.ts';
import { host, setHost } from './platform/host.ts';
import { StartupError } from './platform/startup-error.ts';
import { createWindowlessHost } from './platform/windowless-host.ts';

const { restoreFile } = readCommandLine();

try {
  setHost(createWindowlessHost(restoreFile));
  const logFolder = join(host().dataDir, 'logs');
  if (restoreFile) process.exit(await runRestoreCommand(logFolder));
  if (!claimProcess(logFolder)) process.exit(0);
} catch (error) {
  if (!(error instanceof StartupError)) throw error;
  console.error(`Failed to start Mirel: ${error.message}`);
  process.exit(1);
}
await initialize();
