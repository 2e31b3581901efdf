/** The register in a new shop, compared with the floor server. */
import { setTimeout as sleep } from 'node:timers/promises';
import { type Cafe, signIn } from './cafe.ts';
import { Client } from './client.ts';
import { launchFloor, launchRegister, type Server } from './processes.ts';
import { amount, printHeading, printRatio, printRow } from './report.ts';
import { Till } from './till.ts';
import { interleaved, timed } from './timing.ts';

/**
 * Runs the register beside the floor server and prints launch time, idle memory and sale time as
 * ratios, the floor's figure first in each pair. The launches are timed on servers of their own,
 * before the two that share the other figures start. A separate long run takes one register
 * through 20,000 sales and prints its memory after each stretch.
 */
const IDLE_MS = 3000;
const LONG_RUN_SALES = 20_000;
const LONG_RUN_READINGS = 10;
const LONG_RUN_TILLS = 4;

export async function compareWithFloor(dataDir: string, floorDir: string, cafe: Cafe): Promise<void> {
  printHeading('Against the floor', 'floor', 'register', 'ratio', 'at most');
  // These are functions, not promises, because a launch begins as soon as launchFloor or
  // launchRegister is called.
  const launches = [() => launchTime(launchFloor(floorDir)), () => launchTime(launchRegister(dataDir))];
  printRatio('launch to answering', await interleaved(9, 1, launches), 'ms', 4);

  const [floor, register] = [await launchFloor(floorDir), await launchRegister(dataDir)];
  await sleep(IDLE_MS);
  printRatio('resident memory, idle', [floor.residentMegabytes(), register.residentMegabytes()], 'MB', 2.5);

  const floorClient = new Client(Number(floor.ports[0]));
  // The three go one after another, each storing four rows, so twelve inserts stand against one
  // sale.
  const threeRequests = async () => {
    for (let count = 0; count < 3; count++) await floorClient.post('/rows', { name: 'Latte', amount: 4.5 });
  };
  const till = new Till(await signIn(register), cafe);
  await till.startTrading();
  const sales = await interleaved(1000, 1000, [() => timed(threeRequests), () => till.timeSale()]);
  printRatio('a sale, against three requests', sales, 'ms', 5);
  await Promise.all([floor.stop(), register.stop()]);
}

/**
 * The figure is the server's own launchMs, so the time taken to stop it is not counted.
 */
async function launchTime(launching: Promise<Server>): Promise<number> {
  const server = await launching;
  await server.stop();
  return server.launchMs;
}

export async function watchMemory(dataDir: string, cafe: Cafe): Promise<void> {
  printHeading('Over a long run', 'resident');
  const register = await launchRegister(dataDir);
  const client = await signIn(register);
  // Trading is started once. The four tills below share this client and sell in the same shop.
  await new Till(client, cafe).startTrading();
  const tills = Array.from({ length: LONG_RUN_TILLS }, () => new Till(client, cafe));
  // 20,000 / 10 gives 2,000 sales between readings, or 500 for each of the four tills. The
  // constants must divide evenly, or a till would be asked for part of a sale.
  const stretch = LONG_RUN_SALES / LONG_RUN_READINGS;
  for (let sold = stretch; sold <= LONG_RUN_SALES; sold += stretch) {
    await Promise.all(tills.map((till) => till.sellAndServe(stretch / tills.length)));
    printRow(`  after ${sold} sales`, amount(register.residentMegabytes(), 'MB'));
  }
  await register.stop();
}
