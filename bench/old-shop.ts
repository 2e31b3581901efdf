/** The same day's trade in a new shop and in one with a history. Both have the same customers. */
import { type Cafe, enableLoyalty, signIn } from './cafe.ts';
import { addCustomers, dateDaysAgo } from './history.ts';
import { options } from './options.ts';
import { launchRegister, type Server } from './processes.ts';
import { printHeading, printRatio } from './report.ts';
import { Screens } from './screens.ts';
import { Till } from './till.ts';
import { interleaved } from './timing.ts';

/**
 * Opens both shops side by side and times the same work in each: plain sales, sales with kitchen
 * screens connected, and then reads. The pair keeps the order new, old throughout, which is what
 * gives the printed columns their meaning. State carries over from step to step: the tables are
 * seated after the plain sales, and the screens and reads then find their orders.
 */
const TARGET = 1.5;
const OPEN_TABLES = 12;
const SCREENS = 20;
const NAME_TARGET = 3;

/** Each name belongs to a regular, and also to hundreds of customers who have orders only in the old shop. */
const NAMES = { 'Latin name': 'Anna', 'Cyrillic name': 'Анна', 'Arabic name': 'فاطمة', 'one Chinese character': '王' };

const search = (text = '') => `/api/orders?search=${encodeURIComponent(text)}`;

interface Shop {
  readonly register: Server;
  readonly till: Till;
}

export async function compareShops(newDir: string, oldDir: string, cafe: Cafe): Promise<void> {
  // This writes to the database file directly, so it comes before the register is launched on it.
  // The old shop got its customers together with its history.
  addCustomers(newDir);
  const shops = [await openShop(newDir, cafe), await openShop(oldDir, cafe)];

  printHeading(`After ${options.days} days`, 'new shop', 'old shop', 'ratio', 'at most');
  const sales = shops.map(
    ({ till }) =>
      () =>
        till.timeSale(),
  );
  printRatio('a sale', await interleaved(150, 100, sales), 'ms', TARGET);

  // The same twelve tables are seated in both shops, so that the kitchen board and the lists of
  // open orders have like contents.
  for (const { till } of shops) {
    for (const tableId of cafe.tableIds.slice(0, OPEN_TABLES)) await till.seatTable(tableId);
  }
  printRatio(`a sale, with ${SCREENS} kitchen screens`, await timeSalesWithScreens(shops), 'ms', TARGET);

  const compareRead = async (label: string, path: string, target: number) => {
    const reads = shops.map(
      ({ till }) =>
        () =>
          till.timeRead(path),
    );
    printRatio(label, await interleaved(100, 20, reads), 'ms', target);
  };
  for (const [label, path] of Object.entries(readsOf(cafe))) await compareRead(label, path, TARGET);
  // Unlike the reads above, these searches match more orders in the old shop, and their limit is 3
  // instead of 1.5.
  for (const [label, name] of Object.entries(NAMES))
    await compareRead(`order search, ${label}`, search(name), NAME_TARGET);
  for (const { register } of shops) await register.stop();
}

async function openShop(dataDir: string, cafe: Cafe): Promise<Shop> {
  const register = await launchRegister(dataDir);
  const till = new Till(await signIn(register), cafe);
  // The old shop has loyalty on since its model day, but a copy of the bare model does not.
  // Without this line a sale would do less work in the new shop.
  await enableLoyalty(till.client);
  await till.startTrading();
  return { register, till };
}

/** Each finds the same orders in both shops: the regulars have not been customers before today. */
function readsOf({ regulars }: Cafe): Record<string, string> {
  // The search by number asks for today's order 123. Both shops can have it, because the old
  // shop's numbers for today start again at 1 once its history is made.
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
      // The screens connect to the register's second port with the till's token, and all of them
      // are open before the first sale is timed.
      return { till, screens: await Screens.open(SCREENS, Number(register.ports[1]), till.client.token) };
    }),
  );
  const sales = kitchens.map(
    ({ till, screens }) =>
      () =>
        till.timeSale(() => screens.caughtUp()),
  );
  const medians = await interleaved(60, 10, sales);
  // Screens left open would go on loading both registers during the reads that follow.
  for (const { screens } of kitchens) screens.close();
  return medians;
}
