import { settingOr } from '../../db/settings/settings-store.ts';
import { buildEscPos } from '../../print/escpos/encoder.ts';
import { type PaymentTicket, paymentTicketLines } from '../../print/layouts/payment-ticket.ts';
import type { PrintWarning } from '../../print/text/warnings.ts';
import { RegionalNotConfiguredError, resolveRegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { paperFor } from '../paper.ts';
import type { PrintDispatchResult } from '../results.ts';
import { type JobOptions, runJob, sendOrHandBack } from './job.ts';

interface PaymentTicketResult extends PrintDispatchResult {
  /** For the till's own printer: token lines, which the till encodes. */
  lines?: string[];
  columns?: number;
}

export function printPaymentTicket(
  ticket: PaymentTicket,
  options: JobOptions & { useUnicode?: boolean; preview?: boolean },
): Promise<PaymentTicketResult> {
  return runJob<PaymentTicketResult>('[Printer] Payment ticket print error:', options, async (printer) => {
    const { columns, cutMode, useUnicode } = paperFor(printer, options);
    const isRegisterPrinter = printer.id === 0 && printer.connection_type === 'webusb';
    const store = { storeName: settingOr('business_name', 'Harbrin'), regional: regionalOrDollars() };
    const lines = paymentTicketLines(ticket, { ...store, columns, keepsNames: isRegisterPrinter });
    if (isRegisterPrinter) return { ok: true, connection_type: 'webusb', lines, columns };

    const warnings: PrintWarning[] = [];
    const data = buildEscPos(lines, useUnicode, { cutMode, columns }, warnings);
    if (options.preview) return { ok: true, bytes: data, warnings };
    return sendOrHandBack(printer, { data, warnings }, options.signal);
  });
}

function regionalOrDollars() {
  try {
    return getRegionalSnapshot();
  } catch (error) {
    if (!(error instanceof RegionalNotConfiguredError)) throw error;
    return resolveRegionalSnapshot({ country: 'US', currency: 'USD', timezone: 'UTC' });
  }
}
