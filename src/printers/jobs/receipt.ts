import { log } from '../../platform/log.ts';
import { appendCashDrawerPulse } from '../../print/escpos/encoder.ts';
import type { ReceiptRecords } from '../../print/layouts/receipt.ts';
import { paperFor, type TextOptions } from '../paper.ts';
import { formatReceipt } from '../receipt-format.ts';
import type { PrintDispatchResult } from '../results.ts';
import { shouldOpenDrawer } from './drawer-pulse.ts';
import { financialRefusal, runJob, send } from './job.ts';
import { type Layout, renderWithRasterFallback } from './raster-fallback.ts';

export interface Receipt extends ReceiptRecords, TextOptions {
  /** The `bill_template` setting. */
  template: string;
  isReprint: boolean;
  language: string;
  additionalLanguage?: string;
}

/** An image can show the currency's own sign, which text may have to spell in ASCII. */
export function receiptLayout(receipt: Receipt): Layout {
  const { template, isReprint, language, additionalLanguage } = receipt;
  return (paper) => {
    const preserveCurrencySymbol = paper.capabilities.raster.enabled;
    return formatReceipt(receipt, template, {
      ...paper,
      isReprint,
      language,
      additionalLanguage,
      preserveCurrencySymbol,
    });
  };
}

/** Always on the default print target. */
export function printReceipt(receipt: Receipt, signal?: AbortSignal): Promise<PrintDispatchResult> {
  const { template, useUnicode, isReprint } = receipt;
  log.info('[Printer] printReceipt called, template:', template, 'useUnicode:', useUnicode, 'isReprint:', isReprint);
  return runJob('[Printer] Print error:', { signal }, async (printer) => {
    const paper = paperFor(printer, receipt);
    const { data: body, warnings } = await renderWithRasterFallback('receipt', receiptLayout(receipt), paper);
    const refusal = financialRefusal(warnings);
    if (refusal) return refusal;

    const data = shouldOpenDrawer(printer, receipt.bill) ? appendCashDrawerPulse(body) : body;
    log.info('[Printer] Using printer:', printer.name, printer.connection_type, 'columns:', paper.columns);
    log.info('[Printer] Receipt data length:', data.length, 'bytes');
    log.info('[Printer] First 100 bytes:', Array.from(data.subarray(0, 100), (byte) => byte.toString(16)).join(' '));
    return send(printer, { data, warnings }, signal);
  });
}
