import type { PrinterRow } from '../db/rows/configuration.ts';
import type { PrintWarning } from '../print/text/warnings.ts';
import { classifyPrintFailure, type PrintFailureClass } from './failure-classes.ts';

/** How every job and transport ends. None of them throws. */
export interface PrintDispatchResult {
  /**
   * The transport accepted every byte, or the output was returned to the till. It does not prove that paper came out.
   */
  ok: boolean;
  /** For staff; it never reaches the diagnostics. */
  detail?: string;
  failureClass?: PrintFailureClass;
  platformErrorCode?: number;
  jobId?: number;
  driverName?: string;
  printerStatus?: number;
  warnings?: PrintWarning[];
  /** Set together with `connection_type`, by jobs that a till may have to send to its own printer. */
  bytes?: Buffer;
  connection_type?: PrinterRow['connection_type'];
}

export const CANCELLED = 'Print cancelled during shutdown';
export const NO_PRINTER = 'No printer configured';

export function failure(detail: string): PrintDispatchResult {
  return { ok: false, detail };
}

export function classifiedFailure(detail: string): PrintDispatchResult {
  return { ok: false, detail, failureClass: classifyPrintFailure(detail) };
}
