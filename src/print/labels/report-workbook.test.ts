/*
 * Checks the label lookups on their own, then relabels small ExcelJS workbooks and compares the
 * sheets read back after a write. The expected words come from the real label tables, so a changed
 * translation fails here too. Labels given by a test override empty defaults, which translate
 * nothing.
 */
import ExcelJS from 'exceljs';
import { describe, expect, it } from 'vitest';
import { printLanguageOfTag, reportLabeler, reportPaymentMethodLabel, reportRoleLabel } from './report-labels.ts';
import { localizeReportWorkbook, type ReportWorkbookLabels } from './report-workbook.ts';

const label = reportLabeler('en');

describe('report labels', () => {
  it('finds the print language of a locale tag', () => {
    // Each tag is tried whole and then up to its first hyphen: "zh-Hant-TW" has no table and falls
    // back to "zh", while "pt_BR" has no hyphen to cut at.
    const tags = [' FR ', 'pt-BR', 'zh-TW', 'zh-Hant-TW', 'pt_BR', '', 7];
    expect(tags.map(printLanguageOfTag)).toEqual(['fr', 'pt', 'zh-tw', 'zh', undefined, undefined, undefined]);
  });

  it('reads short keys from the report group and fills the values it is given', () => {
    expect([label('colMetric'), label('dashboard.orders')]).toEqual(['Metric', 'Orders']);
    expect(label('truncated', { shown: 5 })).toBe('Showing 5 of {total} rows');
    // @ts-expect-error: no such label
    expect(label('missing')).toBe('print.report.missing');
  });

  it('translates standard methods and roles, and leaves other names as they are', () => {
    // Only the lookup key is trimmed and lowercased, so " Voucher " comes back with its spaces.
    const methods = [' CASH ', 'unknown', ' Voucher ', 'constructor'].map((m) => reportPaymentMethodLabel(label, m));
    expect(methods).toEqual(['Cash', 'Unknown', ' Voucher ', 'constructor']);
    expect([' Chef', 'constructor'].map((role) => reportRoleLabel('en', role))).toEqual(['Chef (KDS)', 'constructor']);
  });
});

async function relabelled(book: ExcelJS.Workbook, language: string, labels: Partial<ReportWorkbookLabels>) {
  localizeReportWorkbook(book, language, { sheets: {}, columns: {}, summarySheet: '', metric: () => null, ...labels });
  const read = await new ExcelJS.Workbook().xlsx.load(await book.xlsx.writeBuffer());
  return read.worksheets;
}

/**
 * ExcelJS numbers rows and cells from 1, which leaves a hole at index 0; flat and flatMap skip
 * holes, and the extra brackets keep each row an array.
 */
const cellsOf = (sheet?: ExcelJS.Worksheet) => sheet?.getSheetValues().flatMap((row) => [[row].flat()]);

describe('workbook relabelling', () => {
  it('translates words by their built names and leaves figures and panes alone', async () => {
    const book = new ExcelJS.Workbook();
    book.addWorksheet('summary', { views: [{ state: 'frozen', ySplit: 1 }] }).addRows([
      ['metric', 'value'],
      ['gross', 1234.56],
      ['complete', true],
    ]);
    book.addWorksheet('payments').addRows([
      ['method', 'constructor'],
      ['cash', 0],
    ]);

    const [summary, payments] = await relabelled(book, 'ar', {
      sheets: { summary: 'sectionSummary', payments: 'sectionPayments' },
      columns: { metric: 'colMetric', value: 'colValue', method: 'colMethod' },
      summarySheet: 'summary',
      // An empty name keeps the cell, so "gross" stays untranslated.
      metric: (name) => (name === 'complete' ? 'All there' : ''),
      // On the summary sheet the value beside "complete" arrives under that metric's name, which
      // is how true becomes "Yes".
      value: (column, value) => (column === 'complete' ? 'Yes' : column === 'method' ? `by ${value}` : undefined),
    });

    expect([summary?.name, payments?.name]).toEqual(['الملخص', 'طرق الدفع']);
    expect(cellsOf(summary)).toEqual([
      ['المؤشر', 'القيمة'],
      ['gross', 1234.56],
      ['All there', 'Yes'],
    ]);
    expect(cellsOf(payments)).toEqual([
      ['طريقة الدفع', 'constructor'],
      ['by cash', 0],
    ]);
    expect(summary?.views).toMatchObject([{ state: 'frozen', ySplit: 1, rightToLeft: true }]);
    expect(payments?.views ?? []).toEqual([]);
  });

  it('gives sheets legal, distinct names, also against those it does not rename', async () => {
    const book = new ExcelJS.Workbook();
    // "TAXES" is not renamed and blocks "Taxes" in any letter case, hence "Taxes 2".
    for (const name of ['a', 'b', 'c', 'd', 'e', 'TAXES']) book.addWorksheet(name);
    const sheets = await relabelled(book, 'en', {
      sheets: {
        a: 'paidOnlyNote',
        b: 'paidOnlyNote',
        c: 'paidOnlyNote',
        d: 'print.test.networkUsb',
        e: 'sectionTaxes',
      },
    });
    // The first name is cut to 31 characters; the numbered ones keep 28 plus a space and the
    // counter.
    expect(sheets.map(({ name }) => name)).toEqual([
      'Only paid bills are counted. Th',
      'Only paid bills are counted. 2',
      'Only paid bills are counted. 3',
      'Network   USB test print',
      'Taxes 2',
      'TAXES',
    ]);
  });
});
