/** The benchmark. It prints figures and asserts none; `docs/benchmark.md` says what they are. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { cpus, loadavg, tmpdir } from 'node:os';
import { join } from 'node:path';
import { compareWithFloor, watchMemory } from './against-floor.ts';
import { setUpCafe } from './cafe.ts';
import { addHistory } from './history.ts';
import { compareShops } from './old-shop.ts';
import { buildServers, killServers, launchRegister } from './processes.ts';

const scratch = mkdtempSync(join(tmpdir(), 'mirel-bench-'));
process.on('exit', () => {
  killServers();
  rmSync(scratch, { recursive: true, force: true, maxRetries: 3 });
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

const modelDir = join(scratch, 'model');

function copyOfModel(name: string): string {
  cpSync(modelDir, join(scratch, name), { recursive: true });
  return join(scratch, name);
}

console.log(`Node ${process.version}, ${cpus().length} × ${cpus()[0]?.model}, load ${loadavg()[0]?.toFixed(1)}`);
buildServers();
const firstRun = await launchRegister(modelDir);
const cafe = await setUpCafe(firstRun);
await firstRun.stop();

await compareWithFloor(copyOfModel('against-floor'), scratch, cafe);

const oldDir = copyOfModel('old');
await addHistory(oldDir, cafe);
await compareShops(copyOfModel('new'), oldDir, cafe);

await watchMemory(copyOfModel('long-run'), cafe);
