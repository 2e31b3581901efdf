/** The default receipt. Each block is laid out in up to three parts, which can be printed in different places. */
import {
  BILL_BLOCK_KINDS,
  type BillBlockKind,
  type BusinessHeaderBlock,
  type CustomerBlock,
  type DocumentMetaBlock,
  type MessageBlock,
  type PrintDocument,
  type PrintDocumentBlock,
  type TotalsBlock,
} from '../documents/bill-document.ts';
import { getBlock } from '../documents/values.ts';
import { concatBytes } from '../escpos/commands.ts';
import { printLabel } from '../labels/catalogue.ts';
import { DEFAULT_RASTER_MAX_BAND_HEIGHT, encodeBand } from '../raster/bands.ts';
import { getLogoRasterBands } from '../raster/logo.ts';
import { dotsForColumns } from '../text/paper-width.ts';
import { bold, centered, doubleHeight, doubleWidth, fontB, rawBytesLine } from '../text/tokens.ts';
import { type Paper, ruleOf, truncateShapedLine, unstyled } from './fitting.ts';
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
  summaryLayout,
  summaryRow,
  taxRows,
} from './receipt-rows.ts';
import { present, type Row, rowOf, type Section, type Sheet, sheetOf, wrappedRow } from './sheet.ts';
import { appendPoweredByFooter, labelled, labelOf, printed, tableText } from './wording.ts';

/**
 * Also the order in which one block's parts print when a template has moved blocks.
 */
const PARTS = ['pre', 'main', 'post'] as const;
/**
 * A block fills only the parts it has; a missing one is read as no sections.
 */
type ClassicSegment = Partial<Record<(typeof PARTS)[number], Section[]>>;

/** The order of the parts while no template has moved a block: banners first; points, contacts and note last. */
const CANONICAL_LAYOUT: readonly [BillBlockKind, keyof ClassicSegment][] = [
  ['message', 'pre'],
  ...BILL_BLOCK_KINDS.map((kind): [BillBlockKind, 'main'] => [kind, 'main']),
  ['totals', 'post'],
  ['business-header', 'post'],
  ['message', 'post'],
];

/**
 * Every block is first laid out into its parts, and only then are the parts put in order. In
 * canonical order the table spreads them, so the points print after the payments; otherwise each
 * block keeps its parts together where the template put it.
 */
export function renderBillDocumentToClassicLines(document: PrintDocument, options: ReceiptRenderOptions): Sheet {
  const receipt = receiptOf(options);
  // Keyed by kind, so of two blocks of one kind the later one's rows are used.
  const segments = new Map(document.blocks.map((block) => [block.kind, segmentOf(block, document, receipt)]));
  const sections = isCanonical(document)
    ? CANONICAL_LAYOUT.flatMap(([kind, part]) => segments.get(kind)?.[part] ?? [])
    : [...segments.values()].flatMap((segment) => PARTS.flatMap((part) => segment[part] ?? []));
  // Called once the order is settled, since it works on the same list that sheetOf then reads.
  appendPoweredByFooter(sections, receipt.columns);
  return sheetOf(sections);
}

/**
 * Block positions must strictly rise. Missing blocks are fine, so positions 0, 2, 5 pass, while 0,
 * 5, 2 fail, as does a repeated kind. The first is compared with -1, which also rejects a kind
 * that is not in the list.
 */
function isCanonical({ blocks }: PrintDocument): boolean {
  const places = blocks.map(({ kind }) => BILL_BLOCK_KINDS.indexOf(kind));
  return places.every((place, i) => place > (places[i - 1] ?? -1));
}

/** The totals block, if tax lines come after it. Its charges and grand total are then printed after those lines. */
function totalsBeforeTaxLines(document: PrintDocument): TotalsBlock | undefined {
  const totals = getBlock(document, 'totals');
  const breakdown = getBlock(document, 'tax-breakdown');
  // A breakdown without lines gives the totals nothing to wait for, so they keep their own closing
  // rows.
  if (!totals || !breakdown?.lines.length) return undefined;
  return document.blocks.indexOf(totals) < document.blocks.indexOf(breakdown) ? totals : undefined;
}

function segmentOf(block: PrintDocumentBlock, document: PrintDocument, receipt: Receipt): ClassicSegment {
  const text = (rows: Row[]): Section[] => [{ groupId: block.kind, rows }];
  const money = (rows: Row[]): Section[] => [{ groupId: block.kind, rows, financial: true }];
  switch (block.kind) {
    case 'business-header':
      return { main: text(mastheadRows(block, receipt)), post: text(contactRows(block, receipt)) };
    case 'customer':
      return { main: text(customerRows(block, receipt)) };
    case 'document-meta':
      return { main: text(metaRows(block, receipt)) };
    case 'item-table':
      // itemTable already returns sections, so they are not wrapped, and the closing rule stands
      // as a section of its own.
      return { main: [...itemTable(block, receipt), ruleOf(receipt)] };
    case 'totals':
      return { main: money(totalsRows(block, document, receipt)), post: money(pointsRows(block, receipt)) };
    case 'tax-breakdown': {
      // Charges and grand total move here when the totals block stands earlier. totalsRows asks
      // the same helper and leaves them out in that case; if the two tests differed, the grand
      // total would print twice or not at all.
      const totals = totalsBeforeTaxLines(document);
      return { main: money([...taxRows(block.lines, receipt), ...(totals ? closingRows(totals, receipt) : [])]) };
    }
    case 'payments':
      return { main: money(paymentRows(block, receipt)) };
    case 'message':
      return {
        pre: text(bannerRows(block, receipt)),
        main: text(thankYouRows(block, receipt)),
        post: text(present(block.footerNote && wrappedRow(printed(block.footerNote), receipt, centered))),
      };
  }
}

/**
 * The rule belongs to the rows: without them no stray line is printed.
 */
const underRule = (rows: Row[], paper: Paper) => (rows.length > 0 ? [rowOf(ruleOf(paper)), ...rows] : []);

/**
 * The text is cut before the style and centring are applied, so their tokens are not cut through.
 * The row keeps the uncut text beside the fitted line.
 */
function shapedRow(text: string, paper: Paper, style = unstyled): Row {
  return rowOf(text, centered(style(truncateShapedLine(text, paper))));
}

function logoRow(stored: string, { columns, capabilities }: Paper): Row | null {
  // A printer without known capabilities gets the width its columns imply and the default band
  // height.
  const widthDots = capabilities?.raster.widthDots ?? dotsForColumns(columns);
  const bandHeight = capabilities?.raster.maxBandHeight ?? DEFAULT_RASTER_MAX_BAND_HEIGHT;
  const commands = getLogoRasterBands(stored, widthDots, bandHeight).map((band) =>
    encodeBand({ ...band, centred: true }, bandHeight),
  );
  // A logo that yields no bands gives no row, and the masthead goes on with the name.
  return commands.length > 0 ? rowOf('[Logo]', rawBytesLine(concatBytes(commands))) : null;
}

function mastheadRows({ logoRaster, name }: BusinessHeaderBlock, paper: Paper): Row[] {
  const nameRow = (text: string) => {
    // Double-width letters take two columns, so 48 columns hold 24 of them and 33 hold 16.
    const fitted = truncateShapedLine(text, paper, Math.floor(paper.columns / 2));
    return rowOf(text, `{STORE_NAME}${centered(bold(doubleHeight(doubleWidth(fitted))))}`);
  };
  return present(logoRaster ? logoRow(logoRaster, paper) : null, name && nameRow(printed(name)));
}

function contactRows(block: BusinessHeaderBlock, paper: Paper): Row[] {
  const facts = present(...contactFacts(block), block.instagramHandle && printed(block.instagramHandle));
  return underRule(
    facts.map((fact) => wrappedRow(fact, paper, centered)),
    paper,
  );
}

function customerRows(block: CustomerBlock, receipt: Receipt): Row[] {
  const phone = customerPhone(block, receipt);
  const address = block.address && labelled(block.addressLabel, block.address.text);
  return present(
    block.heading && shapedRow(labelOf(block.heading), receipt, bold),
    block.name && shapedRow(printed(block.name), receipt, fontB),
    phone !== null && rowOf(phone, centered(phone)),
    address !== null && wrappedRow(address, receipt),
  );
}

/** A standard receipt has no title; one prints only when a template has changed it. */
function metaRows(block: DocumentMetaBlock, receipt: Receipt): Row[] {
  const { title, table } = block;
  // A tax invoice title is compared with its own standard wording, any other title with that of
  // the plain invoice, so only a differing text prints.
  const standardTitle = title.conceptId === 'print.taxInvoiceTitle' ? title.conceptId : 'print.invoiceTitle';
  return present(
    rowOf(ruleOf(receipt)),
    title.primary !== printLabel(receipt.language, standardTitle) && centeredRow(labelOf(title), receipt),
    centeredRow(`${labelOf(block.invoiceNumberLabel)} ${printed(block.invoiceNumber)}`, receipt),
    centeredRow(issuedAt(block, receipt), receipt),
    table && shapedRow(tableText(table), receipt),
    rowOf(ruleOf(receipt)),
  );
}

function totalsRows(block: TotalsBlock, document: PrintDocument, receipt: Receipt): Row[] {
  const { pointsRedeemed, tax } = block;
  // With tax lines present the single tax row is dropped, or the tax would appear twice.
  const hasTaxLines = Boolean(getBlock(document, 'tax-breakdown')?.lines.length);
  return present(
    pointsRedeemed && summaryRow(labelOf(pointsRedeemed.label), `-${pointsRedeemed.points} pts`, receipt),
    ...subtotalRows(block, receipt),
    !hasTaxLines && tax && amountRow(tax, receipt),
    ...(totalsBeforeTaxLines(document) ? [] : closingRows(block, receipt)),
  );
}

/**
 * Both rows may be missing, and then their rule goes too. The layout of the earned row is set
 * after the spread, so it wins over one from summaryRow.
 */
function pointsRows({ pointsEarned: earned, pointsBalance: balance }: TotalsBlock, paper: Paper): Row[] {
  const rows = present<Row>(
    earned && {
      ...summaryRow(labelOf(earned.label), String(earned.points), paper),
      layout: summaryLayout(labelOf(earned.label), String(earned.points)),
    },
    balance && summaryRow(labelOf(balance.label), String(balance.points), paper),
  );
  return underRule(rows, paper);
}

/** Like the title, it prints only when a template has changed it. */
function thankYouRows({ thankYou }: MessageBlock, receipt: Receipt): Row[] {
  // A missing thank-you counts as unchanged and gives no row.
  const isChanged = thankYou && thankYou.primary !== printLabel(receipt.language, 'print.thankYouShort');
  return isChanged ? [centeredRow(labelOf(thankYou), receipt)] : [];
}
