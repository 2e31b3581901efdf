/** The register without a window. SIGTERM or SIGINT shuts it down. `--restore <file>` restores a backup in its place. */
import { join } from 'node:path';
import { claimProcess, initialize } from './app/process.ts';
import { runRestoreCommand } from './app/restore-command.ts';
import { host, setHost } from './platform/host.ts';
import { createWindowlessHost } from './platform/windowless-host.ts';

const restoreFlag = process.argv.indexOf('--restore');
const isRestore = restoreFlag !== -1;

setHost(createWindowlessHost(isRestore ? process.argv[restoreFlag + 1] : undefined));
const logFolder = join(host().dataDir, 'logs');
if (isRestore) process.exit(await runRestoreCommand(logFolder));
if (!claimProcess(logFolder)) process.exit(0);
await initialize();
