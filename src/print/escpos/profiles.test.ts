import { expect, it } from 'vitest';
import {
  getSupportedPrinterProfiles,
  type PrinterDescription,
  registerPrinterFromBody,
  resolvePrinterContext,
} from './profiles.ts';

it.each<[PrinterDescription, string, number, number]>([
  [{ name: 'Kitchen Epson TM-T20', paper_width: 'cols-42' }, 'epson-tm-series', 42, 504],
  [{ name: 'TM-T20', paper_width: '80mm' }, 'epson-tm-series', 48, 576],
  [{ name: 'BAR__TM-T88' }, 'epson-tm-series', 42, 504],
  [{ make: 'EPSON', model: 'TM-T70II', paper_width: '80mm' }, 'epson-tm-series', 42, 504],
  [{ name: 'Epson TM T88', paper_width: 'cols-48' }, 'epson-tm-series', 48, 512],
  [{ model: 'XP-V330M', paper_width: 'cols-40' }, 'xprinter-xp-v320m-v330m', 40, 480],
  [{ name: 'Receipt', paper_width: 'cols-32' }, 'generic-escpos-80', 32, 384],
  [{ name: 'Receipt', paper_width: 'cols-48' }, 'generic-escpos-80', 48, 576],
  [{ name: 'Receipt', paper_width: '80mm' }, 'generic-escpos-80', 42, 504],
  [{ name: 'Receipt', paper_width: '58mm-36' }, 'generic-escpos-58', 36, 384],
  [{ paper_width: 'cols-49' }, 'generic-escpos-80', 42, 504],
  [{ paper_width: 'cols-33', text_size: 'extra_large' }, 'generic-escpos-80', 16, 392],
  [{ name: 'TM-T20', profile_id: 'generic-escpos-58' }, 'generic-escpos-58', 32, 384],
  [{ name: 'TM-T20', profile_id: 'gone' }, 'epson-tm-series', 48, 576],
])('resolves %j', (printer, id, columns, dots) => {
  const context = resolvePrinterContext(printer);
  expect([context.profile.id, context.columns, context.capabilities.raster.widthDots]).toEqual([id, columns, dots]);
});

it('carries the text size and a true shaping override without touching the table', () => {
  expect(resolvePrinterContext({ text_size: 'large' }, true).capabilities).toMatchObject({
    textSize: 'large',
    shaping: { arabic: true },
  });
  expect(resolvePrinterContext({ name: 'TM-T20' }, 'true').capabilities).toBe(
    getSupportedPrinterProfiles()[1]?.capabilities,
  );
  expect(resolvePrinterContext({}).capabilities.shaping.arabic).toBe(false);
});

it("reads a till's own printer from a request", () => {
  const hints = [{ paperWidth: '80' }, {}, 'yes', undefined];
  const widths = hints.map((registerPrinter) => registerPrinterFromBody({ registerPrinter })?.paper_width);
  expect(widths).toEqual(['80mm', '58mm', undefined, undefined]);
});
