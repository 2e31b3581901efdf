/** The same day's trade in a new shop and in one with two years behind it, and the old shop's long jobs. */
import { statSync } from 'node:fs';
import { type Cafe, MASTER_PIN, signIn } from './cafe.ts';
import { dateDaysAgo } from './history.ts';
import { launchRegister, restoreBackup, type Server } from './processes.ts';
import { amount, printHeading, printRatio, printRow } from './report.ts';
import { Screens } from './screens.ts';
import { Till } from './till.ts';
import { interleaved, timed } from './timing.ts';

const TARGET = 1.5;
const OPEN_TABLES = 12;
const SCREENS = 20;
const EXPORT_DAYS = 93;

interface Shop {
  readonly register: Server;
  readonly till: Till;
  readonly firstLooksMs: number;
}

export async function compareShops(newDir: string, oldDir: string, cafe: Cafe): Promise<void> {
  const [newShop, oldShop] = [await openShop(newDir, cafe), await openShop(oldDir, cafe)];
  const shops = [newShop, oldShop];

  printHeading('After two years', 'new shop', 'old shop', 'ratio', 'at most');
  const sales = shops.map(
    ({ till }) =>
      () =>
        till.timeSale(),
  );
  printRatio('a sale', await interleaved(150, 100, sales), 'ms', TARGET);

  for (const { till } of shops) {
    for (const tableId of cafe.tableIds.slice(0, OPEN_TABLES)) await till.seatTable(tableId);
  }
  printRatio(`a sale, with ${SCREENS} kitchen screens`, await timeSalesWithScreens(shops), 'ms', TARGET);

  for (const [label, path] of Object.entries(readsOf(cafe))) {
    const reads = shops.map(
      ({ till }) =>
        () =>
          till.timeRead(path),
    );
    printRatio(label, await interleaved(100, 20, reads), 'ms', TARGET);
  }
  await newShop.register.stop();
  await timeLongJobs(oldShop, oldDir);
}

async function openShop(dataDir: string, cafe: Cafe): Promise<Shop> {
  const register = await launchRegister(dataDir);
  const till = new Till(await signIn(register), cafe);
  return { register, till, firstLooksMs: await till.startTrading() };
}

/** Each finds the same orders in both shops: the regulars have not been customers before today. */
function readsOf({ regulars }: Cafe): Record<string, string> {
  const search = (text = '') => `/api/orders?search=${encodeURIComponent(text)}`;
  return {
    'active orders': '/api/orders?view=active',
    'unpaid orders': '/api/orders?view=unpaid',
    tables: '/api/tables',
    'kitchen board': '/api/kds/orders',
    'current shift': '/api/cash-sessions/current',
    "today's statistics": '/api/reports/daily-stats',
    'X report': '/api/reports/x-report',
    'order search, by number': search(`ORD-${dateDaysAgo(0).replaceAll('-', '')}-0123`),
    'order search, by customer': search(regulars[0]?.name),
  };
}

/** A sale lasts until the last screen has its board. */
async function timeSalesWithScreens(shops: readonly Shop[]): Promise<number[]> {
  const kitchens = await Promise.all(
    shops.map(async ({ register, till }) => {
      return { till, screens: await Screens.open(SCREENS, Number(register.ports[1]), till.client.token) };
    }),
  );
  const sales = kitchens.map(
    ({ till, screens }) =>
      () =>
        till.timeSale(() => screens.caughtUp()),
  );
  const medians = await interleaved(60, 10, sales);
  for (const { screens } of kitchens) screens.close();
  return medians;
}

async function timeLongJobs({ register, till, firstLooksMs }: Shop, dataDir: string): Promise<void> {
  const print = (label: string, milliseconds: number) => printRow(`  ${label}`, amount(milliseconds, 'ms'));
  printHeading('Long jobs in the old shop, once each');
  print('start-up', register.launchMs);
  print('first look at shift, orders and kitchen', firstLooksMs);

  await till.settleTables();
  const counted = await till.closeShift();
  print('day close', await timed(() => till.closeDay(dateDaysAgo(0), counted)));

  const exportPath = `/api/reports/daily-sales/export?format=xlsx&from=${dateDaysAgo(EXPORT_DAYS - 1)}&to=${dateDaysAgo(0)}`;
  print(`sales export of ${EXPORT_DAYS} days`, await timed(() => till.client.send('GET', exportPath)));

  const backupStart = performance.now();
  const { path } = await till.client.post<{ path: string }>('/api/db/backup', { master_pin: MASTER_PIN });
  print(`backup of ${amount(statSync(path).size / 2 ** 20, 'MB')}`, performance.now() - backupStart);

  await register.stop();
  print('restore from the command line', await timed(() => restoreBackup(dataDir, path, MASTER_PIN)));
}
