/** Queues of the sandboxed macOS build, through the print service's own protocol. */
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import type { PrintService } from '../ipp/client.ts';
import { ippGetPrinterAttributes, ippPrintRaw, PRINTER_STOPPED } from '../ipp/operations.ts';
import { CANCELLED, classifiedFailure, NO_PRINTER, type PrintDispatchResult } from '../results.ts';
import { QUEUE_DISABLED, QUEUE_NOT_ACCEPTING } from './cups.ts';

/**
 * Checks the queue first and sends only when that finds no problem. A reply that is not ok and a
 * thrown error both end in `failed`, so the caller gets a classified result instead of an
 * exception.
 */
export async function printViaLocalIpp(
  data: Uint8Array,
  queue: string,
  signal: AbortSignal | undefined,
  service: PrintService,
): Promise<PrintDispatchResult> {
  // An empty name is answered with `NO_PRINTER` before the service is asked anything.
  const problem = queue ? await describeQueueProblem(queue, signal, service) : NO_PRINTER;
  if (problem) return classifiedFailure(problem);

  const failed = (reason: string | undefined) => {
    // With `||`, an empty reason also gets the general text, as when a thrown error's message is
    // blank after trimming.
    const detail = reason || `IPP print failed for "${queue}"`;
    log.error(`[Printer] IPP print failed for "${queue}":`, detail);
    return classifiedFailure(detail);
  };
  try {
    const { ok, jobId, detail } = await ippPrintRaw(service, queue, data, signal);
    if (!ok) return failed(detail);
    log.info(`[Printer] IPP print queued for "${queue}" (job ${jobId ?? 'unknown'})`);
    return { ok, jobId };
  } catch (error) {
    return failed(errorMessage(error).trim());
  }
}

/**
 * Gives the reason not to print, or undefined to go ahead.
 */
async function describeQueueProblem(queue: string, signal: AbortSignal | undefined, service: PrintService) {
  try {
    const { exists, detail, state, isAcceptingJobs } = await ippGetPrinterAttributes(service, queue, signal);
    if (!exists) return detail;
    if (state === PRINTER_STOPPED) return QUEUE_DISABLED;
    // Only an explicit false stops the job. A printer that does not report this attribute is still
    // tried.
    return isAcceptingJobs === false ? QUEUE_NOT_ACCEPTING : undefined;
  } catch (error) {
    // This must come before the fallback below, which would let a cancelled job go on to be sent.
    if (signal?.aborted) return CANCELLED;
    log.warn(`[Printer] IPP pre-flight check failed for "${queue}":`, error);
    // A failed check does not prove that the queue is unusable, so the job is still sent and its
    // own outcome decides.
    return undefined;
  }
}
