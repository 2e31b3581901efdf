/**
 * Many printers take one connection at a time, and refuse or drop the next. So all jobs for one address wait in line,
 * whichever records and names it goes by. Other printers are not held up.
 */
import type { PrintDispatchResult } from '../results.ts';

/** The failure of a printer that could not be reached, or nothing. */
type Ending = PrintDispatchResult | undefined;

/** For each address with a job, how its latest one ends. */
const lines = new Map<string, Promise<Ending>>();

/**
 * Runs the job when all earlier ones for its addresses have ended. If the last of them could not reach the printer, the
 * job is told, so that those who wait for a printer that is off do not each wait for it anew.
 */
export function takeTurn(addresses: readonly string[], job: (unreachable: Ending) => Promise<Ending>): void {
  const earlier = addresses.map((address) => lines.get(address));
  const ending = Promise.all(earlier).then((endings) => job(endings.find((failure) => failure !== undefined)));
  for (const address of addresses) lines.set(address, ending);
  void ending.then(() => {
    for (const address of addresses) if (lines.get(address) === ending) lines.delete(address);
  });
}
