import { log } from '../../platform/log.ts';
import { appendCashDrawerPulse } from '../../print/escpos/encoder.ts';
import type { ReceiptRecords } from '../../print/layouts/receipt.ts';
import { nativePaper, type PaperOptions, paperFor, type TextOptions } from '../paper.ts';
import { type FormattedReceipt, formatReceipt } from '../receipt-format.ts';
import type { PrintDispatchResult } from '../results.ts';
import type { PrintTarget } from '../targets.ts';
import { shouldOpenDrawer } from './drawer-pulse.ts';
import { financialRefusal, type JobOptions, type Printout, runJob, sendOrHandBack } from './job.ts';
import { rasterizeIfEnabled } from './raster-fallback.ts';

export interface Receipt extends ReceiptRecords, TextOptions {
  /** The `bill_template` setting. */
  template: string;
  isReprint: boolean;
  language: string;
  additionalLanguage?: string;
}

/** A receipt in text alone, and the paper that it was laid out for. */
export interface PreparedReceipt extends Printout {
  paper: PaperOptions;
}

export function prepareReceipt(receipt: Receipt, printer: PrintTarget): PreparedReceipt {
  const paper = paperFor(printer, receipt);
  const { data, warnings } = receiptDocumentLines(receipt, nativePaper(paper));
  return { data, warnings, paper };
}

/** An image can show the real currency sign, which printed text may have to replace with ASCII. */
export function receiptDocumentLines(receipt: Receipt, paper: PaperOptions): FormattedReceipt {
  const { template, isReprint, language, additionalLanguage } = receipt;
  const preserveCurrencySymbol = paper.capabilities.raster.enabled;
  const options = { ...paper, isReprint, language, additionalLanguage, preserveCurrencySymbol };
  return formatReceipt(receipt, template, options);
}

function rasterizeReceiptIfEnabled(prepared: PreparedReceipt, receipt: Receipt): Promise<Printout> {
  return rasterizeIfEnabled('receipt', prepared, (paper) => receiptDocumentLines(receipt, paper), prepared.paper);
}

export function printReceipt(receipt: Receipt, options: JobOptions): Promise<PrintDispatchResult> {
  const { template, useUnicode, isReprint } = receipt;
  log.info('[Printer] printReceipt called, template:', template, 'useUnicode:', useUnicode, 'isReprint:', isReprint);
  return runJob('[Printer] Print error:', options, async (printer) => {
    const prepared = prepareReceipt(receipt, printer);
    // Read before the drawing, after which the database may be closed for maintenance.
    const opensDrawer = shouldOpenDrawer(printer, receipt.bill);
    const { data: body, warnings } = await rasterizeReceiptIfEnabled(prepared, receipt);
    const refusal = financialRefusal(warnings);
    if (refusal) return refusal;

    const data = opensDrawer ? appendCashDrawerPulse(body) : body;
    log.info('[Printer] Using printer:', printer.name, printer.connection_type, 'columns:', prepared.paper.columns);
    log.info('[Printer] Receipt data length:', data.length, 'bytes');
    // Kept out of the log file, which support tickets take along: they can hold the guest's name and phone number.
    log.debug('[Printer] First 100 bytes:', Array.from(data.subarray(0, 100), (byte) => byte.toString(16)).join(' '));
    return sendOrHandBack(printer, { data, warnings }, options.signal);
  });
}
