/** Queues of Windows, through a PowerShell process that drives the spooler. */
import { dirname } from 'node:path';
import { log } from '../../platform/log.ts';
import { fieldsOf, isPositiveInteger, parseJson, trimmedText } from '../../rules/fields.ts';
import { extractPlatformErrorCode } from '../failure-classes.ts';
import type { PrintSystem } from '../print-system.ts';
import { classifiedFailure, failure, type PrintDispatchResult } from '../results.ts';
import { newPayloadPath, withStagedFile } from '../staged-file.ts';
import {
  capWindowsPrintDetail,
  describePowerShellFailure,
  windowsPowerShellCommandArgs,
} from '../windows/powershell.ts';
import { WINSPOOL_HELPER_SCRIPT } from '../windows/winspool-raw.ts';

/**
 * This one limit covers the whole PowerShell run, in which the script also looks up the printer
 * and compiles its C# before it spools anything.
 */
const SUBMIT_TIMEOUT_MS = 20_000;
const NO_QUEUE = 'No Windows printer configured; refusing to guess a target';

/**
 * Stages the bytes in a file, has the script spool them and reads the job and printer details from
 * its output. Failures come back as results, whether staging or the process threw.
 */
export async function printViaUSBWindows(
  data: Uint8Array,
  queue: string,
  signal: AbortSignal | undefined,
  system: PrintSystem,
): Promise<PrintDispatchResult> {
  if (!queue) {
    log.error(`[Printer] ${NO_QUEUE}`);
    return failure(NO_QUEUE);
  }
  // The path is chosen before the file is staged, because the script's environment and the
  // redaction of a failure need the same one.
  const path = newPayloadPath();
  // The script reads exactly these two variable names. As the values are not part of its text, a
  // queue name with quotes or `$` needs no escaping.
  const options = { timeout: SUBMIT_TIMEOUT_MS, signal, env: { MIREL_PRINTER_NAME: queue, MIREL_PRINT_FILE: path } };
  try {
    const output = await withStagedFile(path, data, () =>
      system.run('powershell', windowsPowerShellCommandArgs(WINSPOOL_HELPER_SCRIPT), options),
    );
    log.info(`[Printer] Windows raw print accepted for "${queue}" (${output.trim()})`);
    return { ok: true, ...parseWindowsPrintOutput(output) };
  } catch (error) {
    const detail = describeWindowsRawPrintFailure(error, path);
    log.error(`[Printer] Windows raw print failed for "${queue}":`, detail);
    // The script writes the printer's details before it tries to spool, so the output of a failed
    // run can still tell the driver and status.
    return {
      ...classifiedFailure(detail),
      platformErrorCode: extractPlatformErrorCode(detail),
      ...parseWindowsPrintOutput(fieldsOf(error).stdout),
    };
  }
}

/**
 * Finds each value by its line's prefix, so other output and the order of lines do not matter.
 * `MIREL_JOB_ID=42` gives 42. Without that line, `Number(undefined)` is NaN and the job id stays
 * undefined.
 */
function parseWindowsPrintOutput(output: unknown): Pick<PrintDispatchResult, 'jobId' | 'driverName' | 'printerStatus'> {
  const lines = trimmedText(output).split('\n').map(trimmedText);
  const after = (prefix: string) => lines.find((line) => line.startsWith(prefix))?.slice(prefix.length);
  const jobId = Number(after('MIREL_JOB_ID='));
  const { DriverName, PrinterStatus } = fieldsOf(parseJson(after('MIREL_PRINTER_INFO=')));
  return {
    jobId: isPositiveInteger(jobId) ? jobId : undefined,
    driverName: trimmedText(DriverName) || undefined,
    printerStatus: typeof PrinterStatus === 'number' ? PrinterStatus : undefined,
  };
}

function describeWindowsRawPrintFailure(error: unknown, payloadPath: string): string {
  // Redaction comes before the cap. A cut through the middle of the path would leave a piece that
  // no longer matches and so would stay in the text.
  return capWindowsPrintDetail(redactWindowsPrintPayloadPath(describePowerShellFailure(error), payloadPath));
}

/** The temporary folder holds the user's name, and the log goes out with support tickets. */
function redactWindowsPrintPayloadPath(detail: string, payloadPath: string): string {
  // The full path goes first. Were its folder replaced first, the full path would no longer match,
  // and the file's name would remain.
  return detail.replaceAll(payloadPath, '<payload file>').replaceAll(dirname(payloadPath), '<temp directory>');
}
