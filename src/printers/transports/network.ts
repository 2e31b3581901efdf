/** Raw TCP. Nothing is read from the printer, so success means only that the system took every byte. */
import { Socket } from 'node:net';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { CANCELLED, failure, type PrintDispatchResult } from '../results.ts';

export const RAW_PRINT_PORT = 9100;

// Cheap printers have small buffers and lose what overruns them.
const NETWORK_PRINT_CHUNK_SIZE = 4096;
const NETWORK_PRINT_CHUNK_DELAY_MS = 10;
const IDLE_TIMEOUT_MS = 5000;

export function printViaNetwork(
  ip: string,
  port: number,
  data: Uint8Array,
  signal?: AbortSignal,
  { chunkDelayMs = NETWORK_PRINT_CHUNK_DELAY_MS, idleTimeoutMs = IDLE_TIMEOUT_MS } = {},
): Promise<PrintDispatchResult> {
  if (signal?.aborted) return Promise.resolve(failure(CANCELLED));
  return new Promise((resolve) => {
    const socket = new Socket();
    let phase: 'connecting' | 'writing' = 'connecting';
    let pause: NodeJS.Timeout | undefined;

    function settle(result: PrintDispatchResult): void {
      clearTimeout(pause);
      signal?.removeEventListener('abort', cancel);
      resolve(result);
    }

    function fail(detail: string): void {
      socket.destroy();
      settle(failure(detail));
    }

    function cancel(): void {
      fail(CANCELLED);
    }

    function failOn(error: unknown): void {
      const detail = `Network error: ${socketErrorText(error)}`;
      log.error(`[Printer] ${detail}`);
      fail(detail);
    }

    function sendFrom(start: number): void {
      const end = start + NETWORK_PRINT_CHUNK_SIZE;
      socket.write(data.subarray(start, end), (error) => {
        // A failed write destroys the socket, and its error event settles the call.
        if (error || socket.destroyed) return;
        if (end < data.length) {
          pause = setTimeout(() => sendFrom(end), chunkDelayMs);
        } else {
          socket.end();
          settle({ ok: true });
        }
      });
    }

    signal?.addEventListener('abort', cancel);
    socket.setTimeout(idleTimeoutMs, () => fail(`Timed out ${phase} to ${ip}:${port}`));
    socket.on('error', failOn);
    socket.on('close', () => fail('Network error: the printer disconnected'));
    try {
      socket.connect(port, ip, () => {
        phase = 'writing';
        socket.resume();
        sendFrom(0);
      });
    } catch (error) {
      failOn(error);
    }
  });
}

/** A name with several addresses fails with one error for each, under an empty message. */
function socketErrorText(error: unknown): string {
  return error instanceof AggregateError ? error.errors.map(errorMessage).join('; ') : errorMessage(error);
}
