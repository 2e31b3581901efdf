/** The register without a window. SIGTERM or SIGINT shuts it down. */
import { join } from 'node:path';
import { claimProcess, initialize } from './app/process.ts';
import { host, setHost } from './platform/host.ts';
import { createWindowlessHost } from './platform/windowless-host.ts';

setHost(createWindowlessHost());
if (!claimProcess(join(host().dataDir, 'logs'))) process.exit(0);
await initialize();
