/** Runs long reads in reader processes, which are started on first use and ended when idle. Further reads wait in line. */
import { getDatabase } from '../db/connection.ts';
import { log } from '../platform/log.ts';
import { MINUTE_MS } from '../rules/durations.ts';
import { Refusal } from '../rules/refusal.ts';
import { getOpenSession } from '../shop/drawer/gate.ts';
import { listShiftBills, type ShiftBills } from '../shop/drawer/shift-ownership.ts';
import type { Read } from './protocol.ts';
import { ReaderProcess } from './reader-process.ts';

/** Two, so that a long export does not hold up the dashboard. Each costs memory and a processor core. */
const MAX_READERS = 2;
const IDLE_MS = MINUTE_MS;

/** The reads that are waiting or running, each with a promise that settles when it ends. */
const reads = new Map<AbortController, Promise<unknown>>();
/** The last one was used most recently, so its cache is the most likely to be useful. */
const idleReaders = new Map<ReaderProcess, NodeJS.Timeout>();
const waiting = new Set<() => void>();
let running = 0;

/** Gives the read. It is called only when a reader is ready for it. */
export type PrepareRead = () => Read | Promise<Read>;

/** The signal cancels the read, which then fails with the signal's reason. */
export function runRead(prepare: PrepareRead, signal: AbortSignal): Promise<unknown> {
  const control = new AbortController();
  const result = runInTurn(prepare, AbortSignal.any([signal, control.signal])).finally(() => reads.delete(control));
  reads.set(control, result);
  return result;
}

/** Resolves once no reader has the database open. */
export async function cancelReads(message = 'Database maintenance in progress'): Promise<void> {
  for (const control of reads.keys()) control.abort(new Refusal(503, message));
  await Promise.allSettled(reads.values());
}

export async function stopReaders(): Promise<void> {
  await cancelReads('Database is shutting down');
  await Promise.all([...idleReaders.keys()].map((reader) => wake(reader).stop()));
}

async function runInTurn(prepare: PrepareRead, signal: AbortSignal): Promise<unknown> {
  signal.throwIfAborted();
  if (running < MAX_READERS) running += 1;
  else await waitForTurn(signal);
  try {
    signal.throwIfAborted();
    return await runOn(takeReader(), prepare, signal);
  } finally {
    passTurnOn();
  }
}

function waitForTurn(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    waiting.add(resolve);
    signal.addEventListener('abort', () => {
      if (waiting.delete(resolve)) reject(signal.reason);
    });
  });
}

function passTurnOn(): void {
  const [next] = waiting;
  if (next && waiting.delete(next)) next();
  else running -= 1;
}

async function runOn(reader: ReaderProcess, prepare: PrepareRead, signal: AbortSignal): Promise<unknown> {
  const stop = () => void reader.stop();
  signal.addEventListener('abort', stop);
  try {
    await reader.ask({ kind: 'begin', databasePath: getDatabase().name });
    const read = await prepare();
    // Taken after the snapshot, so that neither the time nor the list is older than anything in it.
    return await reader.ask({ kind: 'run', read, time: Date.now(), openShift: listOpenShiftBills() });
  } catch (error) {
    // After a failure that nobody expected, the reader may still have its connection open.
    if (!(error instanceof Refusal)) stop();
    throw signal.aborted ? signal.reason : error;
  } finally {
    signal.removeEventListener('abort', stop);
    if (reader.isUsable) rest(reader);
    else await reader.ended;
  }
}

/** Damage to old bills must not fail the reads that need none of them. Without the list, a reader makes its own. */
function listOpenShiftBills(): ShiftBills | undefined {
  try {
    const shift = getOpenSession();
    return shift && listShiftBills(shift);
  } catch (error) {
    log.warn("[Reads] Could not list the open shift's bills:", error);
    return undefined;
  }
}

export function takeReader(): ReaderProcess {
  const reader = [...idleReaders.keys()].findLast(({ isUsable }) => isUsable);
  return reader ? wake(reader) : new ReaderProcess();
}

export function rest(reader: ReaderProcess): void {
  idleReaders.set(reader, setTimeout(() => void wake(reader).stop(), IDLE_MS).unref());
}

function wake(reader: ReaderProcess): ReaderProcess {
  clearTimeout(idleReaders.get(reader));
  idleReaders.delete(reader);
  return reader;
}
