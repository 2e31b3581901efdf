/** The item-table columns of a country pack's receipt template. The payload is read leniently: it was checked on install. */
import { type Fields, fieldsOf, isList, isOneOf, toNumber } from '../../rules/fields.ts';
import { printLabel } from '../labels/catalogue.ts';
import { sanitizeTemplateLabelText } from '../templates/printer-tokens.ts';
import { type CellAlignment, padToDisplayCells, truncateCell, truncateToDisplayCells } from '../text/display-cells.ts';
import { safePrinterText } from '../text/tokens.ts';
import { normalizeText, type Paper } from './fitting.ts';
import { itemNameWidth, QUANTITY_CELLS } from './money-rows.ts';
import { recordsOf } from './order-records.ts';

/**
 * Cells under these keys hold figures. `resolveColumn` gives them neither wrapping nor an
 * ellipsis, whatever the pack declares.
 */
const PLUGIN_FINANCIAL_COLUMN_KEYS = ['quantity', 'rate', 'taxRate', 'amount'];
/**
 * Used both to work out the default name width and as the width of the default amount column, so
 * the two must stay the same number.
 */
const DEFAULT_AMOUNT_CELLS = 10;

export interface PackPaper extends Paper {
  /** The `layout` of the chosen width profile. */
  layout: Fields;
  language: string;
}

export interface PackCell {
  value: string;
  width: number;
  align: CellAlignment;
  ellipsis: boolean;
}

/**
 * A column whose declaration has been checked. Adding a `value` turns it into a `PackCell`, as
 * `pluginItemHeader` does with the label.
 */
export interface PackColumn extends Omit<PackCell, 'value'> {
  key: string;
  label: string;
  wrap: boolean;
  maxLines?: number;
}

/** A positive whole number, also when written as text. */
export function cellCount(value: unknown): number | undefined {
  // Zero, negatives, fractions such as 12.5 and unreadable values all give undefined, so callers
  // need one test for absent and unusable.
  const cells = toNumber(value);
  return Number.isInteger(cells) && cells > 0 ? cells : undefined;
}

/** Unlike a width, a line limit must be a real number. */
export function lineLimit({ maxLines }: Fields): number | undefined {
  return typeof maxLines === 'number' ? cellCount(maxLines) : undefined;
}

function isPluginFinancialColumn({ key }: { key?: unknown }): boolean {
  return isOneOf(PLUGIN_FINANCIAL_COLUMN_KEYS, key);
}

/** Item columns hold text that may wrap; every other column is treated as money, which never does. */
export function isPluginItemColumn({ key, wrap }: { key?: unknown; wrap?: unknown }): boolean {
  // A made-up key such as "code" counts as an item column when it declares `wrap: true`, but
  // "rate" with `wrap: true` does not.
  return !isPluginFinancialColumn({ key }) && (wrap === true || key === 'item');
}

/**
 * Cells between columns. Without declared columns the default ones are set 1 apart; with them, an
 * absent gap means 0.
 */
export function pluginLineGap(lineItems: unknown): number {
  const { columns, gap } = fieldsOf(lineItems);
  if (!isList(columns) || columns.length === 0) return 1;
  const cells = cellCount(gap) ?? 0;
  // A gap above 4 is dropped, not clamped: 4 stays 4, but 5 becomes 0.
  return cells <= 4 ? cells : 0;
}

/**
 * An empty list is respected and prints no details under the items; both kinds print when the pack
 * has no list at all.
 */
export function pluginDetailLines(layout: Fields): unknown[] {
  const { detailLines } = fieldsOf(layout.lineItems);
  return isList(detailLines) ? detailLines : ['addons', 'specialInstructions'];
}

/** A pack's own text, cleaned for printing. */
export function packText(text: unknown, { capabilities }: Paper): string {
  return normalizeText(safePrinterText(sanitizeTemplateLabelText(text)), capabilities);
}

function resolveColumn(declared: Fields, paper: Paper): PackColumn[] {
  const { key, label, align } = declared;
  const width = cellCount(declared.width);
  // An unusable declaration yields an empty list, which `flatMap` in `pluginLineItemColumns`
  // drops, so one bad column does not cost the others.
  if (typeof key !== 'string' || !key || !width) return [];
  const financial = isPluginFinancialColumn(declared);
  return [
    {
      key,
      label: packText(typeof label === 'string' && label ? label : key, paper),
      width,
      align: align === 'right' || align === 'center' ? align : 'left',
      wrap: !financial && declared.wrap === true,
      maxLines: lineLimit(declared),
      ellipsis: !financial && declared.ellipsis !== false,
    },
  ];
}

export function pluginLineItemColumns(paper: PackPaper): PackColumn[] {
  const { lineItems } = paper.layout;
  const declared = recordsOf(fieldsOf(lineItems).columns).flatMap((column) => resolveColumn(column, paper));
  // One usable column is enough to keep the pack's table; the defaults are not mixed into it.
  if (declared.length > 0) return declared;
  // Three default columns have two gaps between them, and both come out of the name. The minimum
  // of 1 keeps the column alive on very narrow paper.
  const nameWidth = Math.max(1, itemNameWidth(paper.columns, DEFAULT_AMOUNT_CELLS) - 2 * pluginLineGap(lineItems));
  const defaults = [
    ['item', 'receipt.item', nameWidth, 'left'],
    ['quantity', 'receipt.qty', QUANTITY_CELLS, 'left'],
    ['amount', 'receipt.amount', DEFAULT_AMOUNT_CELLS, 'right'],
  ] as const;
  return defaults.map(([key, conceptId, width, align]) => {
    const label = packText(printLabel(paper.language, conceptId), paper);
    return { key, label, width, align, wrap: key === 'item', ellipsis: true };
  });
}

/** Exactly as wide as the cell. */
export function alignCell({ value, width, align, ellipsis }: PackCell): string {
  // Cutting has to come before padding, because padding alone would leave a long value wider than
  // its cell.
  return padToDisplayCells(truncateCell(value, width, ellipsis), width, align);
}

/** Exactly as wide as the line. */
export function composePluginColumns(cells: readonly PackCell[], gap: number, columns: number): string {
  // Widths 20, 4 and 10 with a gap of 1 make 36 cells: a 42-cell line is filled up with 6 blanks,
  // a 32-cell line loses 4 cells.
  return padToDisplayCells(truncateToDisplayCells(cells.map(alignCell).join(' '.repeat(gap)), columns), columns);
}

export function pluginItemHeader(paper: PackPaper): string {
  const cells = pluginLineItemColumns(paper).map((column) => ({ ...column, value: column.label }));
  return composePluginColumns(cells, pluginLineGap(paper.layout.lineItems), paper.columns);
}
