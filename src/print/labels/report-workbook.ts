import type { CellValue, Workbook, Worksheet } from 'exceljs';
import { ownValue } from '../../rules/fields.ts';
import { type ReportLabeler, type ReportLabelKey, reportLabeler, reportTextDirection } from './report-labels.ts';

/** How an export's machine names translate. Every key and argument is a name as the export built it. */
export interface ReportWorkbookLabels {
  readonly sheets: Readonly<Record<string, ReportLabelKey>>;
  /** Header cells, on every sheet. */
  readonly columns: Readonly<Record<string, ReportLabelKey>>;
  /** The sheet of metric names and values; empty when there is none. */
  readonly summarySheet: string;
  readonly metric: (name: string) => string | null | undefined;
  /** A replacement for one cell, or nothing. On the summary sheet a value's column name is its metric's name. */
  readonly value?: (column: string, value: CellValue) => CellValue;
}

const MAX_SHEET_NAME_LENGTH = 31;
const NUMBERED_SHEET_STEM_LENGTH = 28;

/** Translates the texts of a finished workbook in place. Figures, dates and formats stay as they are. */
export function localizeReportWorkbook(workbook: Workbook, language: string, labels: ReportWorkbookLabels): void {
  const label = reportLabeler(language);
  const rightToLeft = reportTextDirection(language) === 'rtl';
  for (const sheet of workbook.worksheets) {
    // Values go first: they are told apart by the headers and metric names that the next steps replace.
    translateValues(sheet, labels);
    translateHeaders(sheet, labels, label);
    if (sheet.name === labels.summarySheet) translateMetrics(sheet, labels);
    if (rightToLeft) sheet.views = sheet.views.map((view) => ({ ...view, rightToLeft }));
  }
  renameSheets(workbook.worksheets, labels, label);
}

function translateValues(sheet: Worksheet, { value, summarySheet }: ReportWorkbookLabels): void {
  if (!value) return;
  const headers = new Map<number, string>();
  sheet.findRow(1)?.eachCell((cell, column) => headers.set(column, cell.text));
  sheet.eachRow((row, rowNumber) => {
    if (rowNumber === 1) return;
    const metric = sheet.name === summarySheet ? row.getCell(1).text : undefined;
    row.eachCell((cell, column) => {
      const name = (column === 2 ? metric : undefined) ?? headers.get(column) ?? '';
      const replacement = value(name, cell.value);
      if (replacement !== undefined && replacement !== null) cell.value = replacement;
    });
  });
}

function translateHeaders(sheet: Worksheet, { columns }: ReportWorkbookLabels, label: ReportLabeler): void {
  sheet.findRow(1)?.eachCell((cell) => {
    const key = ownValue(columns, cell.text);
    if (key) cell.value = label(key);
  });
}

function translateMetrics(sheet: Worksheet, { metric }: ReportWorkbookLabels): void {
  sheet.eachRow((row, rowNumber) => {
    const cell = row.getCell(1);
    const name = rowNumber > 1 && cell.value !== null && metric(cell.text);
    if (name) cell.value = name;
  });
}

function renameSheets(sheets: readonly Worksheet[], labels: ReportWorkbookLabels, label: ReportLabeler): void {
  const keyOf = (sheet: Worksheet) => ownValue(labels.sheets, sheet.name);
  const taken = new Set(sheets.filter((sheet) => !keyOf(sheet)).map((sheet) => sheet.name.toLowerCase()));
  const renames = sheets.flatMap((sheet) => {
    const key = keyOf(sheet);
    return key ? [{ sheet, name: claimName(legalSheetName(label(key)) || sheet.name, taken) }] : [];
  });
  // The writer refuses a name that any sheet still holds in any letter case, even the one being renamed.
  for (const { sheet } of renames) sheet.name = `~renaming ${sheet.id}`;
  for (const { sheet, name } of renames) sheet.name = name;
}

function legalSheetName(text: string): string {
  const name = text.replace(/[[\]:*?/\\]/g, ' ').trim();
  // The cut name may end in an apostrophe, and a sheet's name must not begin or end with one.
  return name.slice(0, MAX_SHEET_NAME_LENGTH).replace(/^'+|'+$/g, '');
}

function claimName(base: string, taken: Set<string>): string {
  let name = base;
  for (let counter = 2; taken.has(name.toLowerCase()); counter++) {
    name = `${base.slice(0, NUMBERED_SHEET_STEM_LENGTH)} ${counter}`;
  }
  taken.add(name.toLowerCase());
  return name;
}
