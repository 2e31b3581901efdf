/** The courier's paper. Addresses and notes are wrapped, never cut, and the payment lines must print exactly. */
import {
  buildDeliverySlipDocument,
  type DeliverySlipContactBlock,
  type DeliverySlipDocument,
  type DeliverySlipHeaderBlock,
  type DeliverySlipNotesBlock,
  type DeliverySlipPaymentBlock,
} from '../documents/delivery-slip.ts';
import type { TicketRow } from '../documents/ticket-lines.ts';
import { type DirectionalText, getBlock, type SemanticLabel } from '../documents/values.ts';
import { printLabel } from '../labels/catalogue.ts';
import { fillPlaceholders } from '../labels/placeholders.ts';
import { bold, centered, fontB } from '../text/tokens.ts';
import {
  buildDeliverySlipPrintData,
  type DeliverySlipContact,
  type DeliverySlipDataOptions,
} from './delivery-slip-data.ts';
import { barOf, isRasterBound, type Paper, ruleOf, truncateShapedLine, wrapKeepingAmounts } from './fitting.ts';
import type { StoredRecord } from './order-records.ts';
import { labelContext } from './print-context.ts';
import {
  type EncodingOptions,
  encodeSheet,
  type Group,
  type LayoutPipelineResult,
  present,
  type Row,
  rowFromLine,
  rowOf,
  type Section,
  type Sheet,
  sheetOf,
  wrappedRow,
} from './sheet.ts';
import {
  kotItemLines,
  orderNumberRow,
  orderTypeRow,
  type TicketRenderOptions,
  thermalSafeText,
  timeRow,
  titleRows,
} from './ticket-rows.ts';
import { labelOf, printed } from './wording.ts';

/**
 * English wording for each payment status, passed to `thermalSafeText` together with the
 * translated label. The `unpaid` entry serves only when the block has no details text; with
 * details, `paymentSummary` passes 'TO COLLECT' instead.
 */
const STATUS_FALLBACKS = {
  paid: 'PAID',
  refunded: 'REFUNDED',
  partially_refunded: 'PARTIAL REFUND',
  unpaid: 'AMOUNT DUE',
};

/**
 * Runs the whole path for one slip: stored records become print data, print data becomes a
 * document of labelled blocks, and the document becomes a sheet that is encoded. The document is
 * returned beside the encoded result. The same `options` serve the data, the layout and the
 * encoding, so language, columns and capabilities agree throughout.
 */
export function renderDeliverySlipViaDocument(
  order: StoredRecord,
  items: readonly object[],
  contact: DeliverySlipContact,
  options: TicketRenderOptions & EncodingOptions & DeliverySlipDataOptions,
): LayoutPipelineResult<DeliverySlipDocument> {
  const data = buildDeliverySlipPrintData(order, items, contact, options);
  const document = buildDeliverySlipDocument(data, labelContext(options.language));
  return { document, ...encodeSheet(renderDeliverySlipDocumentToLines(document, options), options) };
}

/**
 * Lays the blocks out in reading order. Each part is looked up by its kind and may be missing, in
 * which case it adds no group. The payment brings its own blank line before it and rule after it,
 * so a slip without payment shows neither. Each item gets a group of its own, numbered by its
 * position from 0.
 */
function renderDeliverySlipDocumentToLines(document: DeliverySlipDocument, options: TicketRenderOptions): Sheet {
  const header = getBlock(document, 'delivery-slip-header');
  const contact = getBlock(document, 'delivery-slip-contact');
  const notes = getBlock(document, 'delivery-slip-notes');
  const payment = getBlock(document, 'delivery-slip-payment');
  const items = getBlock(document, 'delivery-slip-items')?.rows ?? [];
  return sheetOf(
    present<Section>(
      header && { groupId: header.kind, rows: slipHeaderLines(header, options) },
      barOf(options),
      '',
      contact && { groupId: contact.kind, rows: slipContactLines(contact, options) },
      notes && { groupId: notes.kind, rows: slipNoteLines(notes, options) },
      ...(payment ? ['', paymentGroup(payment, options), ruleOf(options)] : []),
      ...items.map((item, index) => ({
        groupId: `delivery-slip-items-row-${index}`,
        rows: slipItemLines(item, options),
      })),
      '',
      barOf(options),
    ),
  );
}

function slipHeaderLines(header: DeliverySlipHeaderBlock, options: TicketRenderOptions): Row[] {
  return present(
    ...titleRows(header.banner, 'DELIVERY SLIP', options),
    orderNumberRow(header, options),
    header.orderType && orderTypeRow(header.orderType, options),
    timeRow(header, options),
  );
}

/** A text that has a length limit, followed by the number of characters that were cut. */
function clampedRows(
  entry: { label: SemanticLabel; english: string; text: DirectionalText | null; cut: number },
  options: TicketRenderOptions,
): Row[] {
  // The label gets its ": " here, while the English alternatives passed in already end with it, so
  // the prefix ends alike either way.
  const prefix = thermalSafeText(`${labelOf(entry.label)}: `, entry.english, options);
  const marker = printLabel(options.language, 'print.deliverySlip.addressTruncated');
  // The count gets a row of its own, so the text never runs into it. A null text with nothing cut
  // gives no rows at all, while a cut of 12 adds the marker filled with 12.
  const texts = present(
    entry.text && prefix + printed(entry.text),
    entry.cut > 0 && fillPlaceholders(marker, { count: entry.cut }),
  );
  return texts.map((text) => wrappedRow(text, options));
}

function slipContactLines(contact: DeliverySlipContactBlock, options: TicketRenderOptions): Row[] {
  const { name, phone, address, addressLabel, addressTruncatedChars } = contact;
  // The name row holds the full name as its text and the fitted, styled line as what is laid out.
  // `truncateShapedLine` shortens only shaped Arabic without digits, so other long names keep
  // their full length here.
  return present(
    name && rowOf(printed(name), centered(fontB(truncateShapedLine(printed(name), options)))),
    phone && rowFromLine(centered(printed(phone))),
    ...clampedRows(
      { label: addressLabel, english: 'Delivery address: ', text: address, cut: addressTruncatedChars },
      options,
    ),
  );
}

function slipNoteLines(notes: DeliverySlipNotesBlock, options: TicketRenderOptions): Row[] {
  const { deliveryNote, deliveryNoteLabel, deliveryNoteTruncatedChars } = notes;
  // The delivery note comes before the general note. Each entry brings its own label and cut
  // count, so one note can be missing or shortened without touching the other.
  return [
    { label: deliveryNoteLabel, english: 'Delivery note: ', text: deliveryNote, cut: deliveryNoteTruncatedChars },
    { label: notes.label, english: 'Note: ', text: notes.note, cut: notes.noteTruncatedChars },
  ].flatMap((entry) => clampedRows(entry, options));
}

/**
 * Builds the one-line statement of what is paid or owed, in a form that depends on the status.
 * With English labels and an amount of $12.00, unpaid with the details "Cash" gives "TO COLLECT:
 * $12.00 (Cash)", unpaid without details gives "AMOUNT DUE: $12.00", and paid by "Card" gives
 * "PAID: Card (Total: $12.00)".
 */
function paymentSummary(payment: DeliverySlipPaymentBlock, options: TicketRenderOptions): string {
  // Holds the details text itself, not just a yes or no, because its wording is printed in the
  // brackets below.
  const toCollect = payment.status === 'unpaid' && payment.detailsText;
  const status = thermalSafeText(
    labelOf(payment.label),
    toCollect ? 'TO COLLECT' : STATUS_FALLBACKS[payment.status],
    options,
  );
  const amount = payment.amountText.text;
  if (toCollect) return `${status}: ${amount} (${toCollect.text})`;
  // Covers refunds and an unpaid order without details. An empty amount leaves the status alone,
  // with no dangling colon.
  if (payment.status !== 'paid') return amount ? `${status}: ${amount}` : status;
  // The translated label wins over the plain method name. With neither, the method and its blank
  // are both dropped, giving "PAID: (Total: $12.00)".
  const method = payment.methodLabel?.primary ?? payment.methodName?.text ?? '';
  const total = thermalSafeText(printLabel(options.language, 'pos.total'), 'Total', options);
  return `${status}: ${method && `${method} `}(${total}: ${amount})`;
}

/**
 * Text bound for an image stays in one piece. Other text is wrapped to the columns with a grouped
 * figure such as "1 212,50" held on one line.
 */
function wrapMoneyText(text: string, paper: Paper): string[] {
  return isRasterBound(text, paper.capabilities) ? [text] : wrapKeepingAmounts(text, paper);
}

function slipPaymentLines(payment: DeliverySlipPaymentBlock, options: TicketRenderOptions): string[] {
  const [first = '', ...rest] = wrapMoneyText(paymentSummary(payment, options), options);
  // Details of an unpaid order are already in the brackets of the summary, so printing them here
  // would show them twice.
  const details = payment.status !== 'unpaid' && payment.detailsText;
  // Bold is added after the wrap, so its tokens take no part in measuring, and it covers the first
  // line only.
  return [bold(first), ...rest, ...(details ? wrapMoneyText(details.text, options) : [])];
}

function paymentGroup(payment: DeliverySlipPaymentBlock, options: TicketRenderOptions): Group {
  // Every payment row is marked as money and the group as financial. No other group on this slip
  // is marked so here, which lets the encoder tell these lines from names and notes.
  const rows = slipPaymentLines(payment, options).map((line) => ({ ...rowFromLine(line), money: true }));
  return { groupId: payment.kind, rows, financial: true };
}

/** As on a kitchen ticket, but at normal height. */
function slipItemLines(item: TicketRow, paper: Paper): Row[] {
  return kotItemLines(item, bold, paper);
}
