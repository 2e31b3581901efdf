/** Raw TCP. Nothing is read from the printer, so success means only that the system took every byte. */
import { lookup } from 'node:dns/promises';
import { isIP, Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { log } from '../../platform/log.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { CANCELLED, failure, type PrintDispatchResult } from '../results.ts';
import { takeTurn } from './printer-lines.ts';

export const RAW_PRINT_PORT = 9100;

// Cheap printers have small buffers and lose what overruns them.
const NETWORK_PRINT_CHUNK_SIZE = 4096;
const NETWORK_PRINT_CHUNK_DELAY_MS = 10;
const IDLE_TIMEOUT_MS = 5000;

/** How long to wait before the next try, and for a printer to drop a new connection before anything is sent. */
const REOPENING_PAUSE_MS = 50;
const REFUSALS: readonly unknown[] = ['ECONNREFUSED', 'ECONNRESET', 'ECONNABORTED', 'EPIPE'];

/**
 * Until when each address may refuse a job, or drop it at once, although its printer is on: one with room for a single
 * connection may take the next only a while after it has closed the last.
 */
const reopeningUntil = new Map<string, number>();

interface Pacing {
  readonly chunkDelayMs?: number;
  readonly idleTimeoutMs?: number;
}

/** Waits for its turn at the printer. A job that is cancelled meanwhile is never sent. */
export async function printViaNetwork(
  ip: string,
  port: number,
  data: Uint8Array,
  signal?: AbortSignal,
  { chunkDelayMs = NETWORK_PRINT_CHUNK_DELAY_MS, idleTimeoutMs = IDLE_TIMEOUT_MS }: Pacing = {},
): Promise<PrintDispatchResult> {
  const addresses = signal?.aborted ? [] : await addressesOf(ip, idleTimeoutMs, signal);
  if (signal?.aborted) return failure(CANCELLED);
  if (!addresses) return failure(`Timed out connecting to ${ip}:${port}`);

  const printer = addresses.map((address) => `${address}:${port}`);
  return new Promise((resolve) => {
    const cancel = () => resolve(failure(CANCELLED));
    signal?.addEventListener('abort', cancel);
    takeTurn(printer, async (unreachable) => {
      signal?.removeEventListener('abort', cancel);
      if (signal?.aborted) return undefined;
      if (!unreachable) return sendJob({ ip, port, printer, data, signal, chunkDelayMs, idleTimeoutMs }, resolve);
      resolve(unreachable);
      return unreachable;
    });
  });
}

/** Undefined when nobody answers for the name in time. An unknown name is left to the connection, which reports it. */
async function addressesOf(host: string, limitMs: number, signal?: AbortSignal): Promise<string[] | undefined> {
  if (isIP(host)) return [host];
  const found = lookup(host, { all: true }).then(
    (answers) => answers.map(({ address }) => address),
    () => [host],
  );
  return Promise.race([found, pause(limitMs, undefined, { signal, ref: false }).catch(() => undefined)]);
}

interface Job extends Required<Pacing> {
  readonly ip: string;
  readonly port: number;
  /** All its addresses, each with the port. */
  readonly printer: readonly string[];
  readonly data: Uint8Array;
  readonly signal?: AbortSignal;
}

/**
 * Gives `answer` the result. The promise settles when the printer is free for the next connection, and then holds the
 * failure if this one was never made. A refusal is for this job alone: it comes at once, and the next may be taken.
 */
function sendJob(job: Job, answer: (result: PrintDispatchResult) => void): Promise<PrintDispatchResult | undefined> {
  const { ip, port, printer, data, signal, chunkDelayMs, idleTimeoutMs } = job;
  const isReopening = printer.some((address) => performance.now() < (reopeningUntil.get(address) ?? 0));
  return new Promise((free) => {
    const socket = new Socket({ allowHalfOpen: true });
    let phase: 'connecting' | 'refused' | 'writing' = 'connecting';
    let timer: NodeJS.Timeout | undefined;
    let unreachable: PrintDispatchResult | undefined;

    function settle(result: PrintDispatchResult): void {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      answer(result);
    }

    function fail(detail: string): void {
      const result = failure(detail);
      if (phase === 'connecting' && !signal?.aborted) unreachable ??= result;
      socket.destroy();
      settle(result);
    }

    function cancel(): void {
      fail(CANCELLED);
    }

    function failOn(error: unknown): void {
      const detail = `Network error: ${causesOf(error).map(errorMessage).join('; ')}`;
      log.error(`[Printer] ${detail}`);
      fail(detail);
    }

    /** Nothing of a refused job has been printed. */
    async function tryAgain(): Promise<PrintDispatchResult | undefined> {
      clearTimeout(timer);
      await pause(REOPENING_PAUSE_MS);
      if (signal?.aborted) return undefined;
      signal?.removeEventListener('abort', cancel);
      return sendJob(job, answer);
    }

    function leave(): void {
      if (phase === 'writing') {
        for (const address of printer) reopeningUntil.set(address, performance.now() + idleTimeoutMs);
      }
      free(unreachable);
    }

    function begin(): void {
      phase = 'writing';
      sendFrom(0);
    }

    function sendFrom(start: number): void {
      const end = start + NETWORK_PRINT_CHUNK_SIZE;
      socket.write(data.subarray(start, end), (error) => {
        // A failed write destroys the socket, and its error event settles the call.
        if (error || socket.destroyed) return;
        phase = 'writing';
        if (end < data.length) {
          timer = setTimeout(() => sendFrom(end), chunkDelayMs);
        } else {
          socket.end();
          settle({ ok: true });
          // The printer closes the connection when it has taken the job. One that never does must not stop the next.
          timer = setTimeout(leave, idleTimeoutMs).unref();
        }
      });
    }

    signal?.addEventListener('abort', cancel);
    socket.setTimeout(idleTimeoutMs, () => fail(`Timed out ${phase} to ${ip}:${port}`));
    socket.on('error', (error) => {
      const isRefusal = causesOf(error).some((cause) => REFUSALS.includes(errorCode(cause)));
      if (phase === 'connecting' && isRefusal) phase = 'refused';
      if (phase === 'refused' && isReopening) free(tryAgain());
      else failOn(error);
    });
    socket.on('end', () => {
      if (phase !== 'connecting') return void socket.end();
      // A print server may close only its own side, and still take the job. A printer that drops it resets the first byte.
      clearTimeout(timer);
      socket.write(data.subarray(0, 1));
      timer = setTimeout(() => sendFrom(1), REOPENING_PAUSE_MS);
    });
    socket.on('close', () => {
      if (phase === 'writing') fail('Network error: the printer disconnected');
      leave();
    });
    try {
      socket.connect(port, ip, () => {
        socket.resume();
        // Then once more around the event loop, which may have been too busy to see that the printer has gone.
        timer = setTimeout(() => {
          timer = setTimeout(begin);
        }, REOPENING_PAUSE_MS);
      });
    } catch (error) {
      failOn(error);
    }
  });
}

/** A name with several addresses fails with one error for each, under an empty message. */
function causesOf(error: unknown): unknown[] {
  return error instanceof AggregateError ? error.errors : [error];
}
