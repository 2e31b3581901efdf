/** The steps that all print jobs share. */
import { log } from '../../platform/log.ts';
import {
  hasFinancialPrintWarning,
  makeFinancialPrintRefusalMessage,
  type PrintWarning,
} from '../../print/text/warnings.ts';
import { errorMessage } from '../../rules/errors.ts';
import { CANCELLED, failure, NO_PRINTER, type PrintDispatchResult } from '../results.ts';
import { getPrinterConfig, type PrintTarget } from '../targets.ts';
import { dispatchPrint } from '../transports/dispatch.ts';

export interface JobOptions {
  /** The default print target when absent. */
  targetPrinter?: PrintTarget;
  signal?: AbortSignal;
  /** An earlier job, which is to leave before this one. */
  after?: Promise<unknown>;
}

export interface Printout {
  data: Buffer;
  warnings: PrintWarning[];
}

/** Finds the printer, and turns whatever the job throws into a failed result. */
export async function runJob<Result extends PrintDispatchResult>(
  logAs: string,
  { targetPrinter, signal }: JobOptions,
  print: (printer: PrintTarget) => Promise<Result>,
): Promise<Result | PrintDispatchResult> {
  if (signal?.aborted) return failure(CANCELLED);
  try {
    const printer = targetPrinter ?? getPrinterConfig();
    if (printer) return await print(printer);
    log.warn(`[Printer] ${NO_PRINTER}`);
    return failure(NO_PRINTER);
  } catch (error) {
    log.error(logAs, error);
    return failure(errorMessage(error));
  }
}

/** Refuses the job when a money row cannot be printed exactly. */
export function financialRefusal(warnings: PrintWarning[]): PrintDispatchResult | undefined {
  if (!hasFinancialPrintWarning(warnings)) return undefined;
  return { ...failure(makeFinancialPrintRefusalMessage(warnings)), failureClass: 'unsupported', warnings };
}

export async function send(printer: PrintTarget, { data, warnings }: Printout, signal?: AbortSignal) {
  return financialRefusal(warnings) ?? withWarnings(await dispatchPrint(printer, data, signal), warnings);
}

/** The bytes for a "webusb" printer are sent by the browser that holds it. */
export async function sendOrHandBack(printer: PrintTarget, printout: Printout, signal?: AbortSignal) {
  const { connection_type } = printer;
  const refusal = financialRefusal(printout.warnings);
  if (refusal) return refusal;
  const result = connection_type === 'webusb' ? { ok: true } : await dispatchPrint(printer, printout.data, signal);
  return withWarnings({ ...result, bytes: printout.data, connection_type }, printout.warnings);
}

function withWarnings(result: PrintDispatchResult, warnings: PrintWarning[]): PrintDispatchResult {
  return warnings.length > 0 ? { ...result, warnings } : result;
}
