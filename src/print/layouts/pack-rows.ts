/** The item and tax rows of a pack receipt. A table that cannot hold its figures is stacked; a figure is never cut. */
import type { Fields } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { figure } from '../documents/wording.ts';
import type { RasterLineLayout } from '../raster/messages.ts';
import { joinLeftToRight } from '../text/direction.ts';
import { displayCellWidth, padToDisplayCells, truncateCell, wrapToDisplayCells } from '../text/display-cells.ts';
import { safePrinterText } from '../text/tokens.ts';
import { normalizeText, rightAlign } from './fitting.ts';
import { assertFinancialValueFitsColumns } from './money-rows.ts';
import type { MoneyFormat } from './money-text.ts';
import { recordsOf, textOf } from './order-records.ts';
import {
  alignCell,
  composePluginColumns,
  isPluginItemColumn,
  type PackCell,
  type PackColumn,
  type PackPaper,
  pluginItemHeader,
  pluginLineGap,
  pluginLineItemColumns,
} from './pack-columns.ts';
import { type Row, rowOf } from './sheet.ts';

export interface PackReceipt extends PackPaper {
  money: MoneyFormat;
}

type FilledColumn = PackColumn & PackCell;

/**
 * Item columns give up cells only down to this floor, and tableRows turns down a table that has an
 * item column below it.
 */
const MIN_ITEM_CELLS = 4;

/** "5+2.5". */
function pluginItemTaxRate(item: Fields): string {
  // Parts without a rate are left out, and the Set keeps the first of equal rates in order: 5,
  // null, 2.5 and 5 give "5+2.5".
  const rates = recordsOf(item.tax_breakdown).flatMap(({ rate }) =>
    rate === null || rate === undefined ? [] : textOf(rate),
  );
  return [...new Set(rates)].join('+');
}

function pluginItemColumnValue(key: string, item: Fields, money: MoneyFormat): string {
  switch (key) {
    case 'item':
      return textOf(item.product_name);
    case 'quantity':
      return textOf(item.quantity);
    case 'rate':
      // A stored price of 0 still counts, since ?? passes over only null and undefined. With
      // neither price stored the rate comes from the line itself: a total of 30 for a quantity of
      // 3 gives 10.
      return money(item.unit_price ?? item.price ?? figure(item.total) / figure(item.quantity));
    case 'taxRate':
      return pluginItemTaxRate(item);
    case 'amount':
      return money(item.total);
    default:
      return '';
  }
}

function filledColumns(item: Fields, receipt: PackReceipt): FilledColumn[] {
  return pluginLineItemColumns(receipt).map((column) => {
    // Both text steps run before anything is measured, because the fitting below counts the cells
    // of this value and a later change to it would make those widths wrong.
    const value = normalizeText(
      safePrinterText(pluginItemColumnValue(column.key, item, receipt.money)),
      receipt.capabilities,
    );
    // A left-aligned item value keeps its leading blanks. Figures lose blanks on both sides, so
    // padding is not counted as width, and their ellipsis is switched off.
    if (isPluginItemColumn(column)) return { ...column, value: column.align === 'right' ? value.trimStart() : value };
    return { ...column, value: value.trim(), ellipsis: false };
  });
}

/** A figure that is short of room takes it from the other figures first, and then from the item columns. */
function fitPluginRowColumns(declared: readonly FilledColumn[], gap: number): FilledColumn[] {
  // The widths are changed in place below, so the loop works on copies and the caller's columns
  // stay as declared.
  const columns = declared.map((column) => ({ ...column }));
  const items = columns.filter(isPluginItemColumn);
  const figures = columns.filter((column) => !isPluginItemColumn(column));
  // A table without gaps still shows one blank between its values.
  const need = (column: FilledColumn) => displayCellWidth(column.value) + (gap === 0 && column !== columns[0] ? 1 : 0);
  // The rightmost figure is served first. Say the amount has 6 cells for a value of 9 and a
  // quantity column of 4 holds "2": the quantity keeps 1 and gives 3, and the amount reaches 9. If
  // all donors together have too little to spare, the column stays short and tableRows finds that
  // out.
  for (const column of figures.toReversed()) {
    for (const donor of [...figures.filter((other) => other !== column), ...items]) {
      const keeps = isPluginItemColumn(donor) ? MIN_ITEM_CELLS : Math.max(1, need(donor));
      // Limited by both the shortage and the donor's spare cells. The outer Math.max stops a
      // column that already has enough room, or a donor below its own need, from moving cells the
      // wrong way.
      const taken = Math.max(0, Math.min(need(column) - column.width, donor.width - keeps));
      // What one column loses the other gains, so the total width of the table never changes here.
      donor.width -= taken;
      column.width += taken;
    }
  }
  return columns;
}

/**
 * Without wrap the value is one line cut to the width. With wrap, lines past maxLines are dropped,
 * two being kept unless the column says otherwise. Only item columns come through here, never
 * figures.
 */
function wrapPluginItemColumn({ value, wrap, maxLines = 2, ellipsis }: FilledColumn, width: number): string[] {
  const lines = wrap ? wrapToDisplayCells(value, width).slice(0, maxLines) : [value];
  return lines.map((line) => truncateCell(line, Math.max(1, width), ellipsis));
}

/** Null when the columns cannot hold the row. */
function tableRows(columns: readonly FilledColumn[], gap: number, lineWidth: number): string[] | null {
  const wrapped = columns.map((column, i) => {
    if (!isPluginItemColumn(column)) return [column.value];
    const next = columns[i + 1];
    // With no gap, a column that is not right-aligned starts its text directly at the border, so
    // the item text gives up its last cell to leave a blank. Before a right-aligned figure, the
    // extra cell from the fitting normally provides that blank.
    const wouldTouchNext = gap === 0 && next !== undefined && next.align !== 'right';
    return wrapPluginItemColumn(column, column.width - (wouldTouchNext ? 1 : 0));
  });
  // A column that has run out of lines gets an empty cell, so figures stand on the first line only
  // and the wrapped rest of a name continues below with blanks beside it.
  const cellsOf = (line: number) => columns.map((column, i) => ({ ...column, value: wrapped[i]?.[line] ?? '' }));
  const touch = (left: PackCell, right: PackCell | undefined) =>
    left.value && right?.value && !alignCell(left).endsWith(' ') && !alignCell(right).startsWith(' ');
  // Three conditions must hold: widths plus gaps fit the paper, every column holds its value or
  // the item minimum, and without gaps no two values on the first line run together. Widths 20, 4,
  // 8 and 10 with a gap of 1 take 42 + 3 = 45 cells, which fits 48 but not 42.
  const holds =
    sumOf(columns, ({ width }) => width) + gap * (columns.length - 1) <= lineWidth &&
    columns.every(
      (column) => column.width >= (isPluginItemColumn(column) ? MIN_ITEM_CELLS : displayCellWidth(column.value)),
    ) &&
    (gap >= 1 || !cellsOf(0).some((cell, i, cells) => touch(cell, cells[i + 1])));
  if (!holds) return null;
  const length = Math.max(...wrapped.map((lines) => lines.length));
  return Array.from({ length }, (_, line) => composePluginColumns(cellsOf(line), gap, lineWidth));
}

function stackedRows(columns: readonly FilledColumn[], gap: number, lineWidth: number): string[] {
  const names = columns
    .filter(isPluginItemColumn)
    .flatMap((column) =>
      wrapPluginItemColumn(column, lineWidth).map((line) => padToDisplayCells(line, lineWidth, column.align)),
    );
  const figures: string[] = [];
  // Empty figures are skipped, so they leave no stray blanks. The others fill lines greedily: on
  // 20 cells with a gap of 1, "2", "1,250.00" and "2,500.00" take 1 + 1 + 8 + 1 + 8 = 19 and share
  // one line.
  for (const { value } of columns.filter((column) => !isPluginItemColumn(column) && column.value)) {
    const joined = figures.length > 0 ? figures.at(-1) + ' '.repeat(Math.max(1, gap)) + value : null;
    // A figure that does not fit behind the previous ones opens a new line whole. Its own width is
    // not tested here, because pluginItemRows has checked it against the paper.
    if (joined && displayCellWidth(joined) <= lineWidth) figures[figures.length - 1] = joined;
    else figures.push(value);
  }
  return [...names, ...figures.map((line) => padToDisplayCells(line, lineWidth, 'right'))];
}

export function pluginItemRows(item: Fields, receipt: PackReceipt): string[] {
  const gap = pluginLineGap(receipt.layout.lineItems);
  const columns = fitPluginRowColumns(filledColumns(item, receipt), gap);
  // The limit is the full line, not the column, since stacking can give a figure a line to itself.
  // The check stands before both layouts, as neither of them shortens a figure.
  for (const { key, value } of columns.filter((column) => !isPluginItemColumn(column))) {
    assertFinancialValueFitsColumns(value, receipt.columns, `item ${key} column`);
  }
  return tableRows(columns, gap, receipt.columns) ?? stackedRows(columns, gap, receipt.columns);
}

export function pluginItemLayout(item: Fields, receipt: PackReceipt): RasterLineLayout | undefined {
  // Blanks around item values are dropped before fitting, as a drawn column places its text by
  // alignment and width ratio instead of by padding.
  const trimmed = filledColumns(item, receipt).map((column) => ({ ...column, value: column.value.trim() }));
  return rasterColumns(fitPluginRowColumns(trimmed, pluginLineGap(receipt.layout.lineItems)), receipt);
}

/** Where right-to-left labels share a drawn column, they stay in the order of the figures under them. */
export function pluginHeaderRow(receipt: PackReceipt): Row {
  const columns = pluginLineItemColumns(receipt);
  const cells = columns.map((column) => ({ ...column, value: column.label }));
  return {
    ...rowOf(columns.map(({ label }) => label).join(' '), pluginItemHeader(receipt)),
    layout: rasterColumns(cells, receipt, joinLeftToRight),
  };
}

/** The painter takes three columns at most, so all the middle ones become one. */
function rasterColumns(
  columns: readonly PackCell[],
  receipt: PackReceipt,
  join = (texts: string[]) => texts.join(' '),
): RasterLineLayout | undefined {
  // A single column has nothing to set side by side, so the row gets no drawn layout.
  if (columns.length < 2) return undefined;
  const widthOf = (cells: readonly PackCell[]) => sumOf(cells, ({ width }) => width);
  // Columns declared wider than the paper become the base themselves, which keeps the ratios from
  // adding up to more than 1.
  const lineWidth = Math.max(receipt.columns, widthOf(columns));
  // Five columns become groups of 1, 3 and 1. With two columns the middle slice is empty and is
  // filtered out.
  const merged = [columns.slice(0, 1), columns.slice(1, -1), columns.slice(-1)].filter((cells) => cells.length > 0);
  return {
    kind: 'financial-item',
    columns: merged.map((cells) => ({
      text: join(cells.flatMap(({ value }) => value || [])),
      align: cells[0]?.align === 'right' ? 'right' : 'left',
      widthRatio: widthOf(cells) / lineWidth,
    })),
  };
}

/**
 * A tax row. The layout's `taxSummary` widths need not be read: whatever they are, the label starts in the first column, the
 * amount ends in the last, and neither is cut.
 */
export function pluginSummaryRow(title: string, moneyText: string, { columns, capabilities }: PackPaper): string[] {
  const label = normalizeText(title, capabilities);
  const amount = moneyText.trimStart();
  assertFinancialValueFitsColumns(amount, columns, 'tax summary amount');
  const room = columns - displayCellWidth(label);
  // The strict comparison guarantees a blank between the two. On 32 cells a label of 10 leaves 22:
  // an amount of 21 stays on the line, one of 22 moves below the label.
  if (displayCellWidth(amount) < room) return [label + rightAlign(amount, room)];
  const labelLines = wrapToDisplayCells(label, columns).map((line) => padToDisplayCells(line, columns));
  return [...labelLines, padToDisplayCells(amount, columns, 'right')];
}
