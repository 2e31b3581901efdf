/** What a guest takes to the payment counter. Its texts are English in every store. */
import { parseSqlTimestamp } from '../../rules/business-date.ts';
import type { RegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { GENERIC_THERMAL_CAPABILITIES, type ThermalCapabilities } from '../escpos/capabilities.ts';
import { buildEscPosQrCode } from '../escpos/qr-code.ts';
import { displayCellWidth, wrapToDisplayCells } from '../text/display-cells.ts';
import { bold, centered, rawBytesLine, safePrinterText } from '../text/tokens.ts';
import { isRasterBound, normalizeText, ruleOf } from './fitting.ts';
import { financialRows } from './money-rows.ts';
import { moneyFormat } from './money-text.ts';
import { summaryLayout } from './receipt-rows.ts';
import { type Row, rowOf, type Sheet, sheetOf } from './sheet.ts';
import { thermalSafeText, UNSUPPORTED_METADATA_PLACEHOLDER } from './ticket-rows.ts';
import { dateTimeText } from './time-text.ts';

export interface PaymentTicket {
  order: {
    order_number: string;
    /**
     * Only 'dine_in' prints as "Dine In"; every other value prints as "Takeaway".
     */
    type: string;
    table_name?: string;
    total: number;
    created_at: string | null;
    scheduled_for: string | null;
  };
  items: readonly { product_name: string; quantity: number; total: number }[];
  /**
   * Printed as "Balance Due" under the order total. It is taken as given and not worked out from
   * order.total.
   */
  balance: number;
  /** What the counter scans or types. */
  ticketText: string;
}

interface PaymentTicketOptions {
  columns: number;
  /** Absent for a till that encodes the lines itself, and may know the script. */
  capabilities?: ThermalCapabilities;
  storeName: string;
  regional: RegionalSnapshot;
}

/**
 * The money rows need capabilities even when the caller gives none. Transliteration is off here so
 * that names keep their own script for a till that encodes the lines itself.
 */
const AS_WRITTEN = { ...GENERIC_THERMAL_CAPABILITIES, transliteration: { enabled: false } };

export function layOutPaymentTicket(ticket: PaymentTicket, options: PaymentTicketOptions): Sheet {
  const { order, items, balance, ticketText } = ticket;
  const { columns, regional, capabilities } = options;
  // The currency code stands in when the symbol is empty, as || also passes over an empty string.
  const money = moneyFormat({ ...regional, currencySymbol: regional.currencySymbol || regional.currency });
  // Builds both forms of a money line: text lines for the column grid, and a layout for drawing.
  // The item rows use the whole row, while the totals below take only its text lines.
  const row = (label: string, amount: number): Row => {
    const value = money(amount);
    const lines = financialRows(label, value, columns, capabilities ?? AS_WRITTEN);
    return { ...rowOf(`${label} ${value.trimStart()}`, lines), layout: summaryLayout(label, value) };
  };
  // Text is converted for a printer only when its capabilities are known; without them it is just
  // made safe and the till deals with the script.
  const textOf = (text: string) =>
    capabilities ? normalizeText(safePrinterText(text), capabilities) : safePrinterText(text);
  // Product names get a further step that textOf alone does not do: with known capabilities they
  // pass through thermalSafeText, with a placeholder to fall back on.
  const nameOf = (name: string) =>
    capabilities ? thermalSafeText(textOf(name), UNSUPPORTED_METADATA_PLACEHOLDER, options) : textOf(name);
  const wrap = (text: string) => {
    const line = textOf(text);
    // A line that will be drawn as an image stays whole, since a break counted in text cells would
    // not suit it.
    return isRasterBound(line, capabilities) ? [line] : wrapTicketText(line, columns);
  };
  // A missing or empty value gives no lines, so its label is not printed alone.
  const fact = (label: string, value: string | null | undefined) => (value ? wrap(label + value) : []);
  const rule = ruleOf(options);

  // The order here is the order on paper. Each item is a group of its own with its index in the
  // id, so the same product ordered twice stays two groups. The ticket text goes unchanged into
  // the QR code and is repeated below it, wrapped, for typing by hand.
  return sheetOf([
    ...wrap(options.storeName).map(bold).map(centered),
    centered(bold('PAYMENT TICKET')),
    ...wrap(`Ticket #: ${order.order_number}`).map(centered),
    rule,
    `Type: ${order.type === 'dine_in' ? 'Dine In' : 'Takeaway'}`,
    ...fact('Table: ', order.table_name),
    ...fact('Date: ', timeOf(order.created_at, regional)),
    ...fact('Scheduled For: ', timeOf(order.scheduled_for, regional)),
    rule,
    ...items.map(({ quantity, product_name, total }, index) => ({
      groupId: `item-${index}`,
      rows: [row(`${quantity}x ${nameOf(product_name)}`, total)],
    })),
    rule,
    ...row('Total:', order.total).lines,
    ...row('Balance Due:', balance).lines,
    rule,
    ...wrap('Please pay at the payment counter').map(centered),
    ...wrap('Scan or enter ticket number to pay:').map(centered),
    rawBytesLine(buildEscPosQrCode(ticketText)),
    ...wrap(ticketText).map(centered),
    '',
  ]);
}

/** A ticket number that is wider than the line breaks after its prefix or its last hyphen, not among its digits. */
function wrapTicketText(text: string, columns: number): string[] {
  // Text that fits is returned untouched, so the extra breaks below never show on a line with
  // enough room.
  if (displayCellWidth(text) <= columns) return [text];
  // Only a word wider than the line is split, and only at the first match. On 10 cells
  // "ORD:2024-05-0007" first becomes "ORD:" and "2024-05-0007"; the second part is still 12 cells
  // wide, so the hyphen pass makes it "2024-05-" and "0007".
  const breakAfter = (mark: RegExp) => (word: string) =>
    displayCellWidth(word) > columns ? word.replace(mark, '$& ').split(' ') : word;
  const words = text
    .split(' ')
    .flatMap(breakAfter(/:/))
    .flatMap(breakAfter(/-(?=[^-]*$)/));
  // The pieces are joined with blanks because the wrapper can then break between them. A piece
  // that is still too wide is left for the wrapper to divide.
  return wrapToDisplayCells(words.join(' '), columns);
}

function timeOf(stored: string | null, { timezone }: RegionalSnapshot): string | null {
  // Text that cannot be parsed as a time is printed as stored instead of being lost. Null and the
  // empty string come back unchanged, and fact then leaves the line out.
  const isTime = stored && !Number.isNaN(parseSqlTimestamp(stored).getTime());
  return isTime ? dateTimeText(stored, { locale: 'en-US', timezone }) : stored;
}
