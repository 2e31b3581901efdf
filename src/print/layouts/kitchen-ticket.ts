/** What one kitchen station is to prepare for one order. It carries no money, so it is never refused. */
import { fieldsOf, trimmedText } from '../../rules/fields.ts';
import {
  buildKotDocument,
  isKotItemPending,
  type KotDocument,
  type KotHeaderBlock,
  type KotPrintData,
} from '../documents/kitchen-ticket.ts';
import { getBlock } from '../documents/values.ts';
import { bold, doubleHeight } from '../text/tokens.ts';
import { barOf, type Paper } from './fitting.ts';
import { recordsOf, type StoredRecord, textOf, ticketLine } from './order-records.ts';
import { labelContext } from './print-context.ts';
import {
  type EncodingOptions,
  encodeSheet,
  type LayoutPipelineResult,
  present,
  type Row,
  rowFromLine,
  rowOf,
  type Sheet,
  sheetOf,
  wrappedRow,
} from './sheet.ts';
import {
  factRow,
  kotItemLines,
  orderNumberRow,
  orderTypeRow,
  type TicketRenderOptions,
  thermalSafeText,
  timeRow,
  titleRows,
} from './ticket-rows.ts';
import { labelled, labelOf, printed, tableText } from './wording.ts';

/**
 * Applied to lines that are already wrapped, here the items and the order note, so that each
 * printed line carries its own complete styling.
 */
const prominent = (line: string) => doubleHeight(bold(line));

/**
 * Takes the order through print data, document and sheet to the encoded job. The station name is
 * only printed: `items` is not narrowed by station here, so the caller must pass those that belong
 * to it.
 */
export function renderKotViaDocument(
  order: StoredRecord,
  items: readonly object[],
  stationName: string,
  options: TicketRenderOptions & EncodingOptions,
): LayoutPipelineResult<KotDocument> {
  const document = buildKotDocument(buildKotPrintData(order, items, stationName), labelContext(options.language));
  return { document, ...encodeSheet(renderKotDocumentToLines(document, options), options) };
}

export function renderKotDocumentToLines(document: KotDocument, options: TicketRenderOptions): Sheet {
  const header = getBlock(document, 'kot-header');
  // Each item is its own group, with an id from its position in the document, so equal items still
  // have different ids.
  const items = (getBlock(document, 'kot-items')?.rows ?? []).map((item, index) => ({
    groupId: `kot-items-row-${index}`,
    rows: kotItemLines(item, prominent, options),
  }));
  const bar = barOf(options);
  // The header group is present even without a header block, then with no rows; the bars and blank
  // lines around the items do not depend on it.
  return sheetOf([
    { groupId: 'kot-header', rows: header ? kotHeaderLines(header, options) : [] },
    bar,
    '',
    ...items,
    '',
    bar,
  ]);
}

function buildKotPrintData(storedOrder: StoredRecord, items: readonly object[], stationName: string): KotPrintData {
  const order = fieldsOf(storedOrder);
  // Listed in order of preference: the first that is not blank after trimming is printed and the
  // rest are ignored. With blank special instructions and "No nuts" in `order_notes`, the ticket
  // shows "No nuts".
  const notes = [order.special_instructions, order.order_notes, order.orderNotes, order.notes];
  return {
    stationName,
    order: {
      orderNumber: textOf(order.order_number),
      createdAt: textOf(order.created_at),
      tableName: textOf(fieldsOf(order.table).name),
      orderType: textOf(order.type).trim(),
      customerName: textOf(fieldsOf(order.customer).name ?? order.customer_name).trim(),
      orderNotes: notes.map(trimmedText).find(Boolean) ?? '',
    },
    items: recordsOf(items)
      .filter((item) => isKotItemPending(item.status))
      .map(ticketLine),
  };
}

/**
 * Title, station, order number and time are handed over without a check, while table, order type
 * and customer depend on their block having them. The note comes last, next to the bar above the
 * items.
 */
function kotHeaderLines(header: KotHeaderBlock, options: TicketRenderOptions): Row[] {
  const { stationLabel, stationName, table, orderType, customer } = header;
  return present(
    ...titleRows(header.banner, 'KITCHEN ORDER TICKET', options),
    factRow(labelled(stationLabel, stationName.text), 'Station: ', stationName, options),
    orderNumberRow(header, options),
    table && factRow(tableText(table), 'Table: ', table.name, options),
    orderType && orderTypeRow(orderType, options),
    customer && factRow(labelled(customer.label, customer.name.text), 'Customer: ', customer.name, options),
    timeRow(header, options),
    ...noteRows(header, options),
  );
}

function noteRows({ orderNotes }: KotHeaderBlock, paper: Paper): Row[] {
  if (!orderNotes) return [];
  const note = `${thermalSafeText(labelOf(orderNotes.label), 'Note', paper)}: ${printed(orderNotes.text)}`;
  // Wraps narrower than the paper because three cells go in front of each line below. On 32
  // columns the note wraps at 26, so with its marker a line takes at most 29.
  const { lines } = wrappedRow(note, { ...paper, columns: paper.columns - 6 });
  // Only the first line gets "!! "; the others get three blanks, which keeps the text aligned
  // under it. An empty row separates the note from the header facts.
  return [rowOf(''), ...lines.map((line, i) => rowFromLine(prominent((i === 0 ? '!! ' : '   ') + line)))];
}
