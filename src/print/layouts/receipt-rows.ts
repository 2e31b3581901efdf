/** The rows that the classic and the compact receipt have in common. */
import { receiptChargeLines } from '../../rules/charges/breakdown.ts';
import type {
  BusinessHeaderBlock,
  CustomerBlock,
  DocumentMetaBlock,
  ItemRow,
  ItemTableBlock,
  MessageBlock,
  PaymentsBlock,
  RefundSummary,
  TaxLine,
  TotalsBlock,
} from '../documents/bill-document.ts';
import { paymentDisplayRows } from '../documents/payments.ts';
import type { LabelledAmount, SemanticLabel } from '../documents/values.ts';
import type { RasterLineLayout } from '../raster/messages.ts';
import { mapLabel } from '../text/bilingual-labels.ts';
import { layoutStyledUnit } from '../text/styled-unit.ts';
import { bold, centered, doubleHeight, doubleWidth, safePrinterText } from '../text/tokens.ts';
import { isRasterBound, normalizeText, type Paper, ruleOf, truncate } from './fitting.ts';
import {
  addonLabel,
  addonRows,
  financialRows,
  type ItemGrid,
  itemGrid,
  itemRows,
  itemTableHeaderRow,
  type PricedAddon,
  QUANTITY_CELLS,
  rateToken,
  taxBreakdownRows,
} from './money-rows.ts';
import { type MoneyFormat, type MoneyOptions, moneyFormat } from './money-text.ts';
import { type Group, present, type Row, rowFromLine, rowOf, type Section } from './sheet.ts';
import { dateText, timeText } from './time-text.ts';
import { capitalize, labelled, labelOf, maskPhoneOnReceipt, printed } from './wording.ts';

export interface ReceiptRenderOptions extends Paper, MoneyOptions {
  /** The language of the document's labels. */
  language: string;
  timezone?: string;
  maskCustomerPhone?: boolean;
}

/**
 * The options plus one ready money format, handed to the row builders so that all amounts on a
 * receipt are written alike.
 */
export interface Receipt extends ReceiptRenderOptions {
  money: MoneyFormat;
}

/** What a summary row keeps for its value. */
export const VALUE_CELLS = 12;

export function receiptOf(options: ReceiptRenderOptions): Receipt {
  return { ...options, money: moneyFormat(options) };
}

/**
 * The source keeps the text as given, while the printed line is converted for the printer.
 */
export function centeredRow(text: string, { capabilities }: Paper): Row {
  return rowOf(text, centered(normalizeText(text, capabilities)));
}

/**
 * A ratio that is missing or 0 is left out of the column, so callers without a grid can omit both.
 */
export function summaryLayout(label: string, value: string, ratios: readonly number[] = []): RasterLineLayout {
  const [labelRatio, valueRatio] = ratios;
  return {
    kind: 'financial-summary',
    columns: [
      { text: label, align: 'left', ...(labelRatio && { widthRatio: labelRatio }) },
      { text: value.trimStart(), align: 'right', ...(valueRatio && { widthRatio: valueRatio }) },
    ],
  };
}

/**
 * Callers with special text lines, such as taxes and payments, pass their own; the rest get the
 * standard money rows. Source and layout are built from label and value either way, so a shortened
 * text line does not shorten them.
 */
export function summaryRow(
  label: string,
  value: string,
  { columns, capabilities }: Paper,
  lines = financialRows(label, value, columns, capabilities),
): Row {
  // On 48 columns the label gets 36/48 = 0.75 and the value 12/48 = 0.25. The limits matter on
  // very narrow paper: at 12 columns the plain shares would be 0 and 1, and become 0.1 and 0.9.
  const ratios = [Math.max(0.1, (columns - VALUE_CELLS) / columns), Math.min(0.9, VALUE_CELLS / columns)];
  return { lines, source: `${label} ${value.trimStart()}`, layout: summaryLayout(label, value, ratios), money: true };
}

/**
 * The sign is put in front of the finished money text, so a discount or refund is passed as a
 * positive amount together with '-'.
 */
export function amountRow({ label, amount }: LabelledAmount, receipt: Receipt, sign = ''): Row {
  return summaryRow(labelOf(label), sign + receipt.money(amount), receipt);
}

/**
 * Only the text lines turn bold. Source and layout stay free of style marks.
 */
const inBold = (row: Row): Row => ({ ...row, lines: row.lines.map(bold) });

function classicBannerLines(label: SemanticLabel, { columns, capabilities }: Paper): string[] {
  // The asterisks are added before the layout step, so they are part of the width that is
  // measured.
  const framed = mapLabel(label, (text) => `** ${normalizeText(safePrinterText(text), capabilities)} **`);
  const unit = layoutStyledUnit(
    { field: 'reprint banner', label: framed, widthMultiplier: 2 },
    { logicalColumns: columns },
  );
  // Double width is applied only if the layout kept the multiplier of 2; otherwise the lines were
  // laid out for normal width and would overflow. Double height takes no extra columns and is
  // always used.
  return unit.lines.map((line) => centered(bold(doubleHeight(unit.widthMultiplier === 2 ? doubleWidth(line) : line))));
}

/**
 * The reprint banner comes before the online order banner. Platform and order number follow on
 * rows of their own, and an empty one is turned into false so that no blank row or lone "#" is
 * printed.
 */
export function bannerRows({ reprintBanner, onlineOrderBanner: online }: MessageBlock, paper: Paper): Row[] {
  const platform = online ? printed(online.platform) : '';
  const orderId = online ? printed(online.externalOrderId) : '';
  return [
    ...present(reprintBanner, online?.label).flatMap((label) => classicBannerLines(label, paper).map(rowFromLine)),
    ...present(platform !== '' && platform, orderId !== '' && `#${orderId}`).map((text) => centeredRow(text, paper)),
  ];
}

/**
 * A phone number is printed only together with its label; either one missing drops the line.
 */
export function contactFacts({ address, phone, phoneLabel, taxId }: BusinessHeaderBlock): string[] {
  return present(
    address && printed(address),
    phone && phoneLabel && labelled(phoneLabel, phone.text),
    taxId && labelled(taxId.label, taxId.value.text),
  );
}

export function customerPhone({ phone }: CustomerBlock, { maskCustomerPhone }: Receipt): string | null {
  // Masking comes first, on the stored number, and the result is then made safe for the printer. A
  // customer without a phone gives null.
  return phone && safePrinterText(maskCustomerPhone ? maskPhoneOnReceipt(phone.text) : phone.text);
}

export function issuedAt({ timestamp }: DocumentMetaBlock, receipt: Receipt): string {
  return `${dateText(timestamp.text, receipt)} ${timeText(timestamp.text, receipt)}`;
}

function itemLayout(name: string, quantity: string, amount: string, grid: ItemGrid): RasterLineLayout {
  // Cells become shares of the line, and since the heading uses the same function its drawn
  // columns line up with those of the items.
  const share = (cells: number) => cells / grid.columns;
  return {
    kind: 'financial-item',
    columns: [
      { text: name, align: 'left', widthRatio: share(grid.nameLen) },
      { text: quantity, align: 'left', widthRatio: share(QUANTITY_CELLS) },
      { text: amount.trimStart(), align: 'right', widthRatio: share(grid.amtLen) },
    ],
  };
}

/**
 * The same printed name goes into the lines, the source and the layout, so the text and drawn
 * forms of an item cannot differ in wording.
 */
function itemRow({ name, quantity, amount }: ItemRow, grid: ItemGrid): Row {
  const text = printed(name);
  const value = grid.money(amount);
  return {
    lines: itemRows({ name: text, quantity, amount }, grid),
    source: `${text} ${quantity} ${value}`,
    layout: itemLayout(text, String(quantity), value, grid),
    money: true,
  };
}

function addonRow(addon: PricedAddon, grid: ItemGrid): Row {
  const label = addonLabel(addon);
  const lines = addonRows(addon, grid);
  // An add-on without a price, or with a price of 0, is a plain text row with no amount and no
  // money layout.
  if (!addon.price) return rowOf(label, lines);
  const price = grid.money(addon.price);
  // The price takes all the cells behind the name: with 30 of 48 cells for the name, the ratios
  // are 0.625 and 0.375.
  const ratios = [grid.nameLen, grid.columns - grid.nameLen].map((cells) => cells / grid.columns);
  return { lines, source: `${label} ${price}`, layout: summaryLayout(label, price, ratios), money: true };
}

function noteRow(label: SemanticLabel, note: string, { columns, capabilities }: Paper): Row {
  const line = (text: string) => `  ${labelOf(label)}: ${text}`;
  // Only the printed line is shortened, to 8 cells less than the paper, which leaves room for the
  // indent and label. The source carries the whole note.
  return rowOf(line(note), normalizeText(line(truncate(note, columns - 8, capabilities)), capabilities));
}

function classicItemHeader({ item, quantity, amount }: ItemTableBlock['header'], grid: ItemGrid): Row {
  const labels = { item: labelOf(item), quantity: labelOf(quantity), amount: labelOf(amount) };
  return {
    ...rowOf(Object.values(labels).join(' '), itemTableHeaderRow(labels, grid)),
    layout: itemLayout(labels.item, labels.quantity, labels.amount, grid),
  };
}

/** The heading, a rule, and one group for each item with its add-ons and note. */
export function itemTable({ header, noteLabel, rows }: ItemTableBlock, receipt: Receipt): Section[] {
  // One grid is worked out from all the rows together, so every item and the heading share the
  // same column widths.
  const grid = itemGrid(rows, receipt);
  // The index in the id keeps two equal items apart. Add-ons and note sit in the group of their
  // item and so belong to it.
  const items = rows.map(
    (row, index): Group => ({
      groupId: `item-table-row-${index}`,
      financial: 'rows',
      rows: present(
        itemRow(row, grid),
        ...row.addons.map((addon) => addonRow({ ...addon, name: printed(addon.name) }, grid)),
        row.specialInstructions && noteRow(noteLabel, printed(row.specialInstructions), receipt),
      ),
    }),
  );
  // An image can be wider than a text line, so if every item is drawn, the heading is drawn with the first item.
  const allDrawn = items.every((item) => item.rows.some(({ source }) => isRasterBound(source, receipt.capabilities)));
  // With no items, every() is true but there is no first group, so the id falls back to
  // 'item-table'. If all items are drawn, the heading takes the id 'item-table-row-0'.
  const groupId = (allDrawn && items[0]?.groupId) || 'item-table';
  return [{ groupId, rows: [classicItemHeader(header, grid)] }, ruleOf(receipt), ...items];
}

export function subtotalRows({ subtotal, discount }: TotalsBlock, receipt: Receipt): Row[] {
  return present(amountRow(subtotal, receipt), discount && amountRow(discount, receipt, '-'));
}

export function taxRows(lines: readonly TaxLine[], receipt: Receipt): Row[] {
  return lines.map(({ label, rate, amount }) => {
    const title = labelOf(label);
    const value = receipt.money(amount);
    // The text lines come from the tax builder, which receives the rate separately; source and
    // layout get it as part of the title instead.
    const laidOut = taxBreakdownRows(title, rate, value, receipt.columns, receipt.capabilities);
    // Only null means that there is no rate. A rate of 0 still appears in the title.
    return summaryRow(rate === null ? title : `${title} ${rateToken(rate)}`, value, receipt, laidOut);
  });
}

/** A charge that the engine itemised prints under its own name, and so not also in its standard row. */
function renderCharges(totals: TotalsBlock, receipt: Receipt): Row[] {
  const itemised = receiptChargeLines(totals.chargesBreakdown);
  // Matching goes by charge id and not by name, as an itemised charge may be printed under a
  // different name.
  const isItemised = (id: string) => itemised.some((charge) => charge.id === id);
  // The standard charges come first, in a fixed order, followed by the itemised ones. An itemised
  // name is used as it is, with no second language.
  const charges = present<LabelledAmount>(
    !isItemised('service_charge') && totals.serviceCharge,
    totals.deliveryCharge,
    !isItemised('packaging_charge') && totals.packagingCharge,
    ...itemised.map(({ name, amount }) => ({ label: { primary: name }, amount })),
  );
  return charges.map((charge) => amountRow(charge, receipt));
}

/**
 * Refunded lines and their total carry a minus sign, while the net total is printed as given, in
 * bold. Nothing is added up here, so the amounts must already agree.
 */
function renderRefund({ heading, lines, total, netTotal }: RefundSummary, receipt: Receipt): Row[] {
  return [
    rowOf(ruleOf(receipt)),
    rowOf(labelOf(heading)),
    ...lines.map(({ name, amount }) => amountRow({ label: { primary: name.text }, amount }, receipt, '-')),
    amountRow(total, receipt, '-'),
    inBold(amountRow(netTotal, receipt)),
  ];
}

function renderGrandTotal({ grandTotal, refund }: TotalsBlock, receipt: Receipt): Row[] {
  return [inBold(amountRow(grandTotal, receipt)), ...(refund ? renderRefund(refund, receipt) : [])];
}

/** What follows the taxes: the charges, the grand total and any refund. */
export function closingRows(totals: TotalsBlock, receipt: Receipt): Row[] {
  // Charges stand above the grand total, and a refund follows it, ending with the net total.
  return [...renderCharges(totals, receipt), ...renderGrandTotal(totals, receipt)];
}

export function paymentRows({ lines }: PaymentsBlock, receipt: Receipt): Row[] {
  const { columns, capabilities } = receipt;
  // One payment can expand into several display rows, hence flatMap.
  return lines.flatMap(paymentDisplayRows).map(({ label, amount }) => {
    // A label with a concept is already worded for the reader; any other is a raw name and gets
    // capitalised.
    const method = safePrinterText(label.conceptId ? label.primary : capitalize(label.primary));
    const value = receipt.money(amount);
    // The method is cut to leave 12 cells for the amount: 36 cells on 48 columns. The row still
    // receives the full method for its source and layout.
    const laidOut = financialRows(truncate(method, columns - VALUE_CELLS, capabilities), value, columns, capabilities);
    return summaryRow(method, value, receipt, laidOut);
  });
}
