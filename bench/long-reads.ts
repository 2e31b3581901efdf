/** Every read that grows with the shop's history, over the longest range that it accepts, while a till sells. */
import { type Cafe, signIn } from './cafe.ts';
import { RefusedRequest } from './client.ts';
import { dateDaysAgo } from './history.ts';
import { options } from './options.ts';
import { launchRegister } from './processes.ts';
import { amount, printHeading, printRow, verdict } from './report.ts';
import { Till } from './till.ts';
import { median, timed } from './timing.ts';
import { sellDuring } from './waiting-till.ts';

/**
 * Times a list of API reads in one running register while a till sells beside them, and prints for
 * each its own time, the longest wait of the till and the peak memory. longReads gives the paths,
 * timeLongReads turns them into readings keyed by label, and printLongReads sets those against the
 * limits. The same reads can be run on another build; the labels then match the two sets of
 * readings, and a slowdown ratio is added to the row.
 */
const WAIT_SHARE = 1 / 20;
const ALWAYS_ALLOWED_WAIT_MS = 100;
const MAX_SLOWDOWN = 1.25;
const MAX_RESIDENT_MB = 600;

/** A read is repeated until it has run so often, or has taken so long in all. */
const MAX_RUNS = 5;
const ENOUGH_MS = 2000;
const WARM_UP_SALES = 50;
const MEMORY_SAMPLE_MS = 20;

/**
 * The own time is the median of the runs, while the wait and the memory are the highest seen in
 * any of them.
 */
interface Reading {
  /** NaN when the read failed. */
  readonly ownMs: number;
  readonly waitMs: number;
  readonly peakMegabytes: number;
}

type Readings = ReadonlyMap<string, Reading>;

function longReads({ tableIds }: Cafe): Record<string, string> {
  const today = dateDaysAgo(0);
  // Both ends of a range count, so 93 days begin 92 days ago. The two helpers differ only in the
  // parameter names that the endpoints take.
  const dates = (days: number) => `start_date=${dateDaysAgo(days - 1)}&end_date=${today}`;
  const period = (days: number) => `from=${dateDaysAgo(days - 1)}&to=${today}`;
  // The history covers the dates from options.days ago up to yesterday, and today is one more. A
  // range of allDays therefore begins on the first day of the history.
  const allDays = options.days + 1;
  const always = dates(allDays);
  return {
    'financial summary': `reports/financial-summary?${always}`,
    // These three grow with the open shift, so they come early. Beside the longest reads the till makes thousands of
    // sales, but hardly any in a build that blocks it, and the two builds would no longer read the same shop.
    'accounting check': 'reports/accounting-check',
    'money, 93 days': `reports/money-period?${period(93)}`,
    'payroll, 93 days': `payroll?${period(93)}`,
    'tax components': `reports/tax-components?${always}`,
    'price exceptions': `reports/price-exceptions?${always}`,
    sales: `reports/sales?${always}`,
    'top products': `reports/topProducts?${always}&limit=100`,
    'recent orders': `reports/recentOrders?${always}&limit=100`,
    'table report': 'reports/tables',
    'insights, 365 days': `reports/insights?${dates(365)}`,
    'staff analytics, 366 days': `reports/staff-analytics?${period(366)}`,
    'stamp card': `reports/stamp-card?${always}`,
    'loyalty bonus': `reports/loyalty-bonus?${always}`,
    'shift closes': `reports/shift-closures?${period(allDays)}`,
    "the first day's stock": `reports/day-stock?date=${dateDaysAgo(options.days)}`,
    'sales workbook, 93 days': `reports/daily-sales/export?format=xlsx&${period(93)}`,
    'sales CSV, 93 days': `reports/daily-sales/export?format=csv&part=payments&${period(93)}`,
    'sales page, 93 days': `reports/daily-sales/export?format=html&${period(93)}`,
    'customer sales workbook, 366 days': `reports/customer-sales/export?format=xlsx&${dates(366)}`,
    'customer sales CSV, 366 days': `reports/customer-sales/export?format=csv&${dates(366)}`,
    'customer export': 'customers/export.csv',
    'customers by spending': 'customers?sort=spent&order=desc',
    'product popularity': 'products/popularity',
    restock: 'purchasing/restock',
    'paid bills': 'bills?status=paid',
    'orders of a type that none has': 'orders?type=delivery',
    'orders of a table': `orders?table_id=${tableIds[0]}&per_page=500`,
    'orders of a table that had none': 'orders?table_id=none',
    'orders of a waiter who had none': 'orders?user_id=none',
    'completed orders': 'orders?status=completed&per_page=500',
    'table counts': 'db/tables',
    'database export': 'db/export',
  };
}

export function printLongReads(readings: Readings, others?: Readings): void {
  const comparison = others ? ['other build', 'its wait', 'ratio', `to ${MAX_SLOWDOWN}`] : [];
  printHeading('Long reads in the old shop', 'own time', 'till waits', 'at most', '', 'peak memory', ...comparison);
  for (const [label, { ownMs, waitMs, peakMegabytes }] of readings) {
    // A read of 3,000 ms may keep the till waiting for 150 ms. Under 2,000 ms a twentieth is less
    // than 100 ms, and 100 ms applies. For a failed read the limit is NaN, like its own time.
    const limit = Math.max(ownMs * WAIT_SHARE, ALWAYS_ALLOWED_WAIT_MS);
    const times = [ownMs, waitMs, limit].map((time) => amount(time, 'ms'));
    const other = others?.get(label);
    const compared = other ? compare(ownMs, other) : [];
    printRow(`  ${label}`, ...times, verdict(waitMs, limit), amount(peakMegabytes, 'MB'), ...compared);
  }
  const peak = Math.max(...[...readings.values()].map(({ peakMegabytes }) => peakMegabytes));
  const memory = [amount(peak, 'MB'), amount(MAX_RESIDENT_MB, 'MB'), verdict(peak, MAX_RESIDENT_MB)];
  printRow('  peak memory through all of them', '', ...memory);
}

function compare(ownMs: number, other: Reading): string[] {
  // A ratio above 1 means that this build is slower: 1,000 ms against 800 ms gives 1.25.
  const ratio = ownMs / other.ownMs;
  // The time of a short read is mostly that of the till's request ahead of it.
  const isTelling = ownMs > ALWAYS_ALLOWED_WAIT_MS && !Number.isNaN(ratio);
  // The ratio is also left out when the read failed in either build, as NaN then reaches
  // isTelling.
  const judged = isTelling ? [ratio.toFixed(2), verdict(ratio, MAX_SLOWDOWN)] : [];
  return [amount(other.ownMs, 'ms'), amount(other.waitMs, 'ms'), ...judged];
}

/**
 * The reads share one register and run in the order of longReads, so a later read also finds the
 * sales made beside the earlier ones. Moving an entry changes what it measures.
 */
export async function timeLongReads(dataDir: string, cafe: Cafe, build?: string): Promise<Readings> {
  const register = await launchRegister(dataDir, build);
  const owner = await signIn(register);
  const till = new Till(owner, cafe);
  await till.startTrading();
  // Without these sales the first read would also bear the costs of a freshly started process.
  await till.sellAndServe(WARM_UP_SALES);

  const readings = new Map<string, Reading>();
  for (const [label, path] of Object.entries(longReads(cafe))) {
    // The catch belongs to the read itself, so sellDuring gets NaN as an ordinary result after a
    // server error.
    const read = () => timed(() => owner.download(`/api/${path}`)).catch(reportServerError);
    const durations: number[] = [];
    let waitMs = 0;
    let peakMegabytes = register.totalMegabytes();
    // The timer fires while the loop below awaits, and so sees memory that is gone again when a
    // read ends. A read shorter than 20 ms may have only the value taken before it.
    const sampling = setInterval(() => {
      peakMegabytes = Math.max(peakMegabytes, register.totalMegabytes());
    }, MEMORY_SAMPLE_MS);
    // A read of 600 ms runs four times: 1,800 ms after the third is still under 2,000, and 2,400
    // is not. A read of 3 seconds runs once. A failure makes spentMs NaN, which compares as false,
    // so a failing read is not repeated.
    for (let spentMs = 0; durations.length < MAX_RUNS && spentMs < ENOUGH_MS; ) {
      const { result, longestWaitMs } = await sellDuring(owner, cafe, read);
      durations.push(result);
      spentMs += result;
      waitMs = Math.max(waitMs, longestWaitMs);
    }
    // Each read has its own timer and its own peak, so this one stops before the next begins.
    clearInterval(sampling);
    readings.set(label, { ownMs: median(durations), waitMs, peakMegabytes });
  }
  await register.stop();
  return readings;
}

/** A read that fails is reported, and the benchmark goes on with the other reads. */
function reportServerError(error: unknown): number {
  // Only a 5xx answer is passed over. A 4xx answer or a broken connection is thrown on and ends
  // the run.
  if (!(error instanceof RefusedRequest) || error.status < 500) throw error;
  console.log(error.message);
  return Number.NaN;
}
