/** Writes the tables of every export. One description of a table serves as a workbook's sheet and as a CSV file. */
import { PassThrough } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setImmediate } from 'node:timers/promises';
import type { Style, Worksheet } from 'exceljs';
import { localizeReportWorkbook, type ReportWorkbookLabels } from '../../print/labels/report-workbook.ts';
import { toCsvRow } from '../../rules/csv.ts';
import { batchesOf } from '../../rules/lists.ts';
import { resolveReportLanguage } from '../settings/report-language.ts';

/** In a workbook null is a cell of empty text, and undefined no cell at all. */
export type Cell = string | number | boolean | null | undefined;

/**
 * ExcelJS does not wait for its compressor, which handles 64 KB per turn of the event loop. Writing more rows per turn
 * would fill the memory.
 */
const ROWS_PER_TURN = 50;

export const NUMBER_FORMATS = { count: '#,##0', percent: '0.00', rate: '0.##', quantity: '#,##0.###', text: '@' };

export function moneyNumFmt(fractionDigits: number): string {
  return fractionDigits > 0 ? `#,##0.${'0'.repeat(fractionDigits)}` : '#,##0';
}

/** The key is also the header. The width is in characters. All formats except the text format apply to numbers only. */
export type Column<Key extends string, Row> = readonly [
  key: Key,
  width: number,
  format?: string | ((row: Row) => string | undefined),
];

type SheetRow = readonly { readonly value: Cell; readonly format: string | undefined }[];

export interface Sheet {
  readonly name: string;
  readonly columns: readonly { readonly key: string; readonly width: number }[];
  readonly autoFilter: boolean;
  rows(): Iterable<SheetRow>;
}

export function sheetOf<Key extends string, Row extends Readonly<Partial<Record<Key, Cell>>>>(
  name: string,
  columns: readonly Column<Key, Row>[],
  rows: Iterable<Row>,
  { autoFilter = false } = {},
): Sheet {
  return {
    name,
    columns: columns.map(([key, width]) => ({ key, width })),
    autoFilter,
    *rows() {
      for (const row of rows) {
        yield columns.map(([key, , format]) => ({
          value: row[key],
          format: typeof format === 'function' ? format(row) : format,
        }));
      }
    },
  };
}

/** Always under the machine names, and without a byte-order mark. */
export function* csvLines(sheet: Sheet): Generator<string> {
  yield `${toCsvRow(sheet.columns.map(({ key }) => key))}\n`;
  for (const row of sheet.rows()) {
    yield `${toCsvRow(row.map(({ value }) => (typeof value === 'boolean' ? String(value) : value)))}\n`;
  }
}

/**
 * The bytes of an xlsx file. It keeps its machine names unless a language is asked for. A year of lines held as one
 * workbook takes gigabytes, so rows are drafted, relabelled and written a few at a time.
 */
export async function writeWorkbook(
  sheets: readonly Sheet[],
  requestedLanguage: string | undefined,
  labelsOf: (language: string) => ReportWorkbookLabels,
): Promise<Buffer> {
  const language = requestedLanguage === undefined ? undefined : resolveReportLanguage(requestedLanguage);
  // Loaded on first use: it is large, and most days nobody exports.
  const { default: ExcelJS } = await import('exceljs');
  const draft = (drafted: readonly Sheet[], rows: readonly SheetRow[]): Worksheet[] => {
    const workbook = new ExcelJS.Workbook();
    for (const { name, columns } of drafted) {
      workbook
        .addWorksheet(name, { views: [{ state: 'frozen', ySplit: 1 }] })
        .addRows([columns.map(({ key }) => key), ...rows.map((row) => row.map(({ value }) => cellValue(value)))]);
    }
    if (language) localizeReportWorkbook(workbook, language, labelsOf(language));
    return workbook.worksheets;
  };

  const stream = new PassThrough();
  const bytes = buffer(stream);
  const file = new ExcelJS.stream.xlsx.WorkbookWriter({ stream, useStyles: true, useSharedStrings: true });
  const headings = draft(sheets, []);
  for (const [index, sheet] of sheets.entries()) {
    const heading = headings[index];
    const target = file.addWorksheet(heading?.name, { views: heading?.views });
    writeHeader(target, sheet, heading);
    for (const rows of batchesOf(sheet.rows(), ROWS_PER_TURN)) {
      writeRows(target, rows, draft([sheet], rows)[0]);
      await setImmediate();
    }
    target.commit();
  }
  await file.commit();
  return bytes;
}

/** ExcelJS drops the control characters that XML forbids, but not these two, which would corrupt the whole file. */
function cellValue(value: Cell): Cell {
  if (value === null) return '';
  return typeof value === 'string' ? value.replace(/[\uFFFE\uFFFF]/g, '\uFFFD') : value;
}

function writeHeader(target: Worksheet, { columns, autoFilter }: Sheet, heading: Worksheet | undefined): void {
  target.columns = columns.map(({ width }) => ({ width }));
  if (autoFilter) target.autoFilter = { from: { row: 1, column: 1 }, to: { row: 1, column: columns.length } };
  target.addRow(heading?.getRow(1).values).font = { bold: true };
}

const styles = new Map<string | undefined, Partial<Style>>();

/** ExcelJS processes each new style object separately, so cells with the same format share one. */
function styleOf(numFmt: string | undefined): Partial<Style> {
  const style = styles.get(numFmt) ?? (numFmt ? { numFmt } : {});
  styles.set(numFmt, style);
  return style;
}

/** The values come from the draft, below its header, and the formats from the rows. */
function writeRows(target: Worksheet, rows: readonly SheetRow[], drafted: Worksheet | undefined): void {
  rows.forEach((cells, index) => {
    const row = target.addRow(drafted?.getRow(index + 2).values);
    cells.forEach(({ value, format }, column) => {
      const numFmt = typeof value === 'number' || format === NUMBER_FORMATS.text ? format : undefined;
      if (numFmt || value !== undefined) row.getCell(column + 1).style = styleOf(numFmt);
    });
    row.commit();
  });
}
