/** The benchmark. It prints figures and asserts none; `docs/benchmark.md` says what they are. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { cpus, loadavg, tmpdir } from 'node:os';
import { join } from 'node:path';
import { syncFile } from '../src/platform/atomic-file.ts';
import { compareWithFloor, watchMemory } from './against-floor.ts';
import { timeBackups } from './backups.ts';
import { setUpCafe } from './cafe.ts';
import { addHistory } from './history.ts';
import { printLongReads, timeLongReads } from './long-reads.ts';
import { compareShops } from './old-shop.ts';
import { isWanted, options } from './options.ts';
import { buildServers, killServers, launchRegister } from './processes.ts';

/**
 * Builds the servers and sets up one model shop, then runs the measurements that the options ask
 * for, one after another. Each works on its own copy of the model or of the shop with a history,
 * so none of them sees another's sales. The copies live in a scratch folder that is removed on
 * exit.
 */
const scratch = mkdtempSync(join(tmpdir(), 'mirel-bench-'));
// Exit handlers can only do synchronous work. The servers are killed first, as they have their
// data in the folder that is then removed.
process.on('exit', () => {
  killServers();
  rmSync(scratch, { recursive: true, force: true, maxRetries: 3 });
});
// By default a signal ends Node without an exit event, and the handler above would not run.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

const modelDir = join(scratch, 'model');

function copyOfModel(name: string): string {
  cpSync(modelDir, join(scratch, name), { recursive: true });
  return join(scratch, name);
}

/** Each measurement gets the old shop without the sales of the one before, and with nothing left to write to disk. */
async function inOldShop<T>(measure: (dataDir: string) => Promise<T>): Promise<T> {
  const dataDir = join(scratch, 'old');
  cpSync(join(scratch, 'history'), dataDir, { recursive: true });
  syncFile(join(dataDir, 'mirel.db'));
  const result = await measure(dataDir);
  rmSync(dataDir, { recursive: true });
  return result;
}

console.log(`Node ${process.version}, ${cpus().length} × ${cpus()[0]?.model}, load ${loadavg()[0]?.toFixed(1)}`);
buildServers();
const firstRun = await launchRegister(modelDir);
const cafe = await setUpCafe(firstRun);
// The model is copied as plain files from here on, so its register must have stopped writing to
// them.
await firstRun.stop();

if (isWanted('floor')) await compareWithFloor(copyOfModel('against-floor'), scratch, cafe);

// This makes the folder that inOldShop copies from, so it has to come before the three
// measurements that use it.
if (isWanted('shops') || isWanted('reads') || isWanted('backup')) await addHistory(copyOfModel('history'), cafe);
if (isWanted('shops')) await inOldShop((oldDir) => compareShops(copyOfModel('new'), oldDir, cafe));
if (isWanted('reads')) {
  const readWith = (build?: string) => inOldShop((oldDir) => timeLongReads(oldDir, cafe, build));
  // The other build reads first, in a copy of its own, so both builds start from the same history.
  const others = options.against ? await readWith(options.against) : undefined;
  printLongReads(await readWith(), others);
}
if (isWanted('backup')) await inOldShop((oldDir) => timeBackups(oldDir, cafe));
if (isWanted('memory')) await watchMemory(copyOfModel('long-run'), cafe);
