/** The short receipt: one fixed order, single-size text, and no logo or loyalty rows. */
import type {
  CustomerBlock,
  DocumentMetaBlock,
  MessageBlock,
  PrintDocument,
  TaxLine,
  TotalsBlock,
} from '../documents/bill-document.ts';
import { type DirectionalText, getBlock } from '../documents/values.ts';
import { bold, centered } from '../text/tokens.ts';
import { barOf, normalizeText, type Paper, ruleOf, truncateShapedLine } from './fitting.ts';
import {
  amountRow,
  bannerRows,
  centeredRow,
  closingRows,
  contactFacts,
  customerPhone,
  issuedAt,
  itemTable,
  paymentRows,
  type Receipt,
  type ReceiptRenderOptions,
  receiptOf,
  subtotalRows,
  taxRows,
} from './receipt-rows.ts';
import { present, type Row, rowOf, type Section, type Sheet, sheetOf, wrappedRow } from './sheet.ts';
import { appendPoweredByFooter, labelled, labelOf, printed, tableText } from './wording.ts';

/**
 * Blocks are fetched by kind, so their order in the document has no effect here. The message and
 * the business header are each used twice: banners and shop name open the receipt, contact details
 * and farewell close it.
 */
export function renderBillDocumentToCompactLines(document: PrintDocument, options: ReceiptRenderOptions): Sheet {
  const receipt = receiptOf(options);
  const header = getBlock(document, 'business-header');
  const meta = getBlock(document, 'document-meta');
  const customer = getBlock(document, 'customer');
  const items = getBlock(document, 'item-table');
  const totals = getBlock(document, 'totals');
  // No breakdown and one without lines are treated alike from here on.
  const taxLines = getBlock(document, 'tax-breakdown')?.lines ?? [];
  const payments = getBlock(document, 'payments');
  const message = getBlock(document, 'message');
  const bar = barOf(receipt);
  const rule = ruleOf(receipt);
  // Built ahead of the list, since a payments block without rows must not leave its rule behind.
  const paid = payments ? paymentRows(payments, receipt) : [];
  // Entries of missing blocks are falsy and get dropped, while the bars and rules stand in the
  // list unconditionally.
  const sections = present<Section>(
    message && { groupId: 'message', rows: bannerRows(message, receipt) },
    header?.name && { groupId: 'business-header', rows: [storeNameRow(header.name, receipt)] },
    bar,
    meta && { groupId: 'document-meta', rows: metaRows(meta, receipt) },
    customer && { groupId: 'customer', rows: customerRows(customer, receipt) },
    rule,
    ...(items ? itemTable(items, receipt) : []),
    rule,
    totals && { groupId: 'totals', rows: totalsRows(totals, taxLines, receipt), financial: true },
    paid.length > 0 && { groupId: 'payments', rows: [rowOf(rule), ...paid], financial: true },
    bar,
    header && { groupId: 'business-header', rows: contactFacts(header).map((fact) => wrappedRow(fact, receipt)) },
    message && { groupId: 'message', rows: farewellRows(message, receipt) },
  );
  appendPoweredByFooter(sections, receipt.columns);
  return sheetOf(sections);
}

/**
 * Gets only the printer's capabilities, so unlike shapedRow it does not fit the text to the column
 * count.
 */
const plainRow = (text: string, paper: Paper) => rowOf(text, normalizeText(text, paper.capabilities));
const shapedRow = (text: string, paper: Paper) => rowOf(text, truncateShapedLine(text, paper));

/**
 * The name may use the full paper width, as bold text is not doubled here, and the tokens go on
 * after the cut.
 */
function storeNameRow(name: DirectionalText, paper: Paper): Row {
  return rowOf(printed(name), `{STORE_NAME}${centered(bold(truncateShapedLine(printed(name), paper)))}`);
}

function metaRows(meta: DocumentMetaBlock, receipt: Receipt): Row[] {
  return present(
    plainRow(labelled(meta.billNumberLabel, meta.invoiceNumber.text), receipt),
    plainRow(labelled(meta.dateLabel, issuedAt(meta, receipt)), receipt),
    meta.table && shapedRow(tableText(meta.table), receipt),
  );
}

/**
 * A name, phone or address prints together with its label, and a missing one leaves no row.
 */
function customerRows(customer: CustomerBlock, receipt: Receipt): Row[] {
  const { heading, name, address } = customer;
  const phone = customerPhone(customer, receipt);
  return present(
    heading && plainRow(labelOf(heading), receipt),
    name && shapedRow(labelled(customer.nameLabel, name.text), receipt),
    phone !== null && plainRow(labelled(customer.phoneLabel, phone), receipt),
    address && wrappedRow(labelled(customer.addressLabel, address.text), receipt),
  );
}

/**
 * The breakdown replaces the single tax row, so tax prints in one form. The closing rows come last
 * whatever the block order was, so the rearranging of the classic layout is not needed.
 */
function totalsRows(totals: TotalsBlock, taxLines: readonly TaxLine[], receipt: Receipt): Row[] {
  const taxes =
    taxLines.length > 0 ? taxRows(taxLines, receipt) : present(totals.tax && amountRow(totals.tax, receipt));
  return [...subtotalRows(totals, receipt), ...taxes, ...closingRows(totals, receipt)];
}

/**
 * A footer note takes the place of the thank-you; the two never print together.
 */
function farewellRows({ footerNote, thankYou }: MessageBlock, paper: Paper): Row[] {
  if (footerNote) return [wrappedRow(printed(footerNote), paper, centered)];
  return present(thankYou && centeredRow(labelOf(thankYou), paper));
}
