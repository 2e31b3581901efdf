import { settingOr } from '../../db/settings/settings-store.ts';
import { layOutPaymentTicket, type PaymentTicket } from '../../print/layouts/payment-ticket.ts';
import { encodeSheet } from '../../print/layouts/sheet.ts';
import { RegionalNotConfiguredError, resolveRegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { nativePaper, type PaperOptions, paperFor, type TextOptions } from '../paper.ts';
import type { PrintDispatchResult } from '../results.ts';
import type { PrintTarget } from '../targets.ts';
import { type JobOptions, runJob, sendOrHandBack } from './job.ts';
import { rasterizeIfEnabled } from './raster-fallback.ts';

interface PaymentTicketResult extends PrintDispatchResult {
  /** For the till's own printer: token lines, which the till encodes. */
  lines?: string[];
  columns?: number;
}

/** A name that can be neither printed nor drawn has a placeholder, so the ticket is never refused. */
export function printPaymentTicket(
  ticket: PaymentTicket,
  options: JobOptions & { useUnicode?: boolean; preview?: boolean },
): Promise<PaymentTicketResult> {
  return runJob<PaymentTicketResult>('[Printer] Payment ticket print error:', options, async (printer) => {
    const store = { storeName: settingOr('business_name', 'Harbrin'), regional: regionalOrDollars() };
    const paper = ticketPaper(printer, options);
    const { columns } = paper;
    if (printer.id === 0 && printer.connection_type === 'webusb') {
      const { lines } = layOutPaymentTicket(ticket, { ...store, columns });
      return { ok: true, connection_type: 'webusb', lines, columns };
    }

    const layOut = (paper: PaperOptions) => encodeSheet(layOutPaymentTicket(ticket, { ...store, ...paper }), paper);
    const printout = await rasterizeIfEnabled('payment-ticket', layOut(nativePaper(paper)), layOut, paper);
    if (options.preview) return { ok: true, bytes: printout.data, warnings: printout.warnings };
    return sendOrHandBack(printer, printout, options.signal);
  });
}

/** Tickets print at normal size on every printer, and select a code page only for a line that needs one. */
function ticketPaper(printer: PrintTarget, options: TextOptions): PaperOptions {
  const paper = paperFor(printer, options);
  const { encoding } = paper.capabilities;
  const codePages = ['ascii' as const, ...encoding.codePages];
  const asNeeded = { ...encoding, codePages, preferredCodePage: 'ascii' as const };
  return { ...paper, capabilities: { ...paper.capabilities, textSize: undefined, encoding: asNeeded } };
}

function regionalOrDollars() {
  try {
    return getRegionalSnapshot();
  } catch (error) {
    if (!(error instanceof RegionalNotConfiguredError)) throw error;
    return resolveRegionalSnapshot({ country: 'US', currency: 'USD', timezone: 'UTC' });
  }
}
