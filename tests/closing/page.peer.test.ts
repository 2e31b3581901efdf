/*
 * Prints report pages to real PDFs through Chromium and reads the words back with pdftotext, so
 * both programs must be installed. This checks what ends up on the sheet, which the HTML alone
 * cannot show: wrapping, clipping and the order of mixed-direction text.
 */
import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { printToPdfWithChromium } from '../../src/platform/chromium-pdf.ts';
import { renderHtmlToPdfBuffer } from '../../src/printers/html-to-pdf.ts';
import { report } from '../support/reports.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop({ host: { printToPdf: printToPdfWithChromium } });

/** With their boxes, the words come as they stand on the sheet, from left to right. */
async function printedWords(html: string): Promise<string> {
  const pdf = await renderHtmlToPdfBuffer({ html });
  // The two dashes make pdftotext read from stdin and write to stdout. With -bbox each word
  // becomes an element with its coordinates.
  return execFileSync('pdftotext', ['-bbox', '-', '-'], { input: pdf, encoding: 'utf8' });
}

it.each(['en', 'ar'])('prints the amounts of a close in %s beside a long note, each minus in front', async (lang) => {
  await openShift(shop.owner, 5000);
  const { closure_id } = await closeShift(shop.owner, 4300, { notes: 'W'.repeat(400) });
  const html = await report(shop.owner, `shift-closures/${closure_id}/export?format=html&lang=${lang}`);
  const words = await printedWords(html);
  for (const figure of ['$50.00', '$43.00', '-$7.00', '(-7)']) expect(words).toContain(`>${figure}</word>`);
  // The note may be broken over several lines, so single letters are counted. The lookarounds
  // accept a W just in words made of nothing else, which keeps other text out; a clipped note
  // would give fewer than 400.
  expect(words.match(/(?<=>W*)W(?=W*<)/g)).toHaveLength(400);
});

it.each(['مقهى', 'Café'])('starts the name %s on the right of an Arabic page, where all of it starts', async (name) => {
  await shop.set({ business_name: name });
  const words = await printedWords(await report(shop.owner, 'daily-sales/export?format=html&lang=ar'));
  // If a pattern finds nothing, the value becomes NaN and the comparison below fails.
  const [, pageWidth] = /<page width="([\d.]+)"/.exec(words) ?? [];
  const [, nameStart] = /xMin="([\d.]+)"/.exec(words) ?? [];
  expect(Number(nameStart)).toBeGreaterThan(Number(pageWidth) / 2);
});

it('prints the date in an Arabic title as it does below it', async () => {
  const html = await report(shop.owner, 'daily-sales/export?format=html&lang=ar&date=2026-03-10');
  const words = await printedWords(html);
  expect(words).toContain('>2026-03-10</word>');
  // This is how the date would read if right-to-left layout reversed its parts.
  expect(words).not.toContain('10-03-2026');
});
