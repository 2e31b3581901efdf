import { expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { formatReceipt } from '../../src/printers/receipt-format.ts';
import { buildZReportBody, buildZReportSections } from '../../src/printers/z-report-lines.ts';
import { SAMPLE_CLOSE, SAMPLE_RECEIPT } from '../support/print-samples.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

useShop();

it.each([
  ['Minimal-58', 'Bill #: INV-12', []],
  ['{"source":"core","id":"compact"}', 'Bill #: INV-12', []],
  ['modern', 'Invoice #: INV-12', []],
  [undefined, 'Invoice #: INV-12', []],
  [{ source: 'pack', id: 'compact-but-gone' }, 'Invoice #: INV-12', []],
  [{ source: 'merchant', id: 'gone' }, 'Invoice #: INV-12', ['bill_template']],
])('chooses the layout for the template %j', (template, line, warned) => {
  const { data, warnings } = formatReceipt({ ...SAMPLE_RECEIPT, business: null }, template, { columns: 42 });
  expect(printOnPaper(data).text).toEqual(expect.arrayContaining(['Store', line]));
  expect(warnings.map(({ field }) => field)).toEqual(warned);
});

it("prints a Z report under the store's settings, without opening the drawer", () => {
  upsertSettings({ country: 'KG', currency: 'KGS', business_name: 'Blue Cup', printer_trim_decimals: true });
  expect(buildZReportSections(SAMPLE_CLOSE).sections.join('\n')).toContain(' 50 сом\n');
  const paper = printOnPaper(buildZReportBody(SAMPLE_CLOSE, undefined, {}, []));
  expect(paper).toMatchObject({ cuts: 1, drawerPulses: 0 });
  expect(paper.text.join('\n')).toMatch(/^Blue Cup\n[\s\S]* KGS50\n/);
});
