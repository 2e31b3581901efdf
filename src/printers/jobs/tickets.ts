/** Kitchen tickets and delivery slips. */
import { log } from '../../platform/log.ts';
import { renderDeliverySlipViaDocument } from '../../print/layouts/delivery-slip.ts';
import type { DeliverySlipContact } from '../../print/layouts/delivery-slip-data.ts';
import { renderKotViaDocument } from '../../print/layouts/kitchen-ticket.ts';
import { normalizePrintLanguage } from '../../print/layouts/print-context.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { nativePaper, type PaperOptions, paperFor, type TextOptions } from '../paper.ts';
import type { PrintDispatchResult } from '../results.ts';
import { type JobOptions, runJob, send } from './job.ts';
import { rasterizeIfEnabled } from './raster-fallback.ts';

interface Ticket extends TextOptions {
  order: object;
  items: readonly object[];
  language: string;
}

export function printKOT(ticket: Ticket & { stationName: string }, options: JobOptions): Promise<PrintDispatchResult> {
  const { order, items, stationName, useUnicode } = ticket;
  log.info('[Printer] printKOT called, items count:', items.length, 'useUnicode:', useUnicode, 'station:', stationName);
  return runJob('[Printer] KOT print error:', options, async (printer) => {
    log.info('[Printer] Using printer:', printer.name, printer.connection_type);
    const wording = wordingOf(ticket);
    const layOut = (paper: PaperOptions) => renderKotViaDocument(order, items, stationName, { ...paper, ...wording });
    const paper = paperFor(printer, ticket);
    const printout = await rasterizeIfEnabled('kot', layOut(nativePaper(paper)), layOut, paper);
    log.info('[Printer] KOT data length:', printout.data.length, 'bytes');
    await options.after;
    return send(printer, printout, options.signal);
  });
}

export function printDeliverySlip(
  slip: Ticket & { contact: DeliverySlipContact; showCustomerPhone: boolean },
  options: JobOptions,
): Promise<PrintDispatchResult> {
  const { order, items, contact, showCustomerPhone } = slip;
  return runJob('[Printer] Delivery slip print error:', options, async (printer) => {
    const wording = wordingOf(slip);
    const layOut = (paper: PaperOptions) =>
      renderDeliverySlipViaDocument(order, items, contact, { ...paper, ...wording, showCustomerPhone });
    const paper = paperFor(printer, slip);
    const printout = await rasterizeIfEnabled('delivery-slip', layOut(nativePaper(paper)), layOut, paper);
    return send(printer, printout, options.signal);
  });
}

function wordingOf({ language }: Ticket) {
  const { locale, timezone, currency, preferences } = getRegionalSnapshot();
  return { language: normalizePrintLanguage(language), locale, timezone, currency, ...preferences };
}
