import { execFileSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { printToPdfWithChromium } from '../../src/platform/chromium-pdf.ts';
import { qrDataUrl } from '../../src/platform/qr-code.ts';
import { openWindowSurface } from '../../src/platform/raster/window-surface.ts';
import { renderHtmlToPdfBuffer } from '../../src/printers/html-to-pdf.ts';
import { ChromiumRasterRenderer } from '../../src/printers/raster/renderer.ts';
import { listenForTest } from '../support/loopback.ts';
import { useRegister } from '../support/register.ts';
import { HiddenWindow, REQUEST } from './hidden-window.ts';

const register = useRegister({ host: { printToPdf: printToPdfWithChromium } });

const inspect = (pdf: Buffer, program: string, ...args: string[]) =>
  execFileSync(program, args, { input: pdf, encoding: 'utf8' });

it('prints a hostile page with nothing but its own text and embedded image', async () => {
  let connections = 0;
  const web = `http://127.0.0.1:${await listenForTest(createServer(() => connections++))}`;
  const local = (name: string, content: string | Buffer) => {
    writeFileSync(join(register.dataDir, name), content);
    return `file://${join(register.dataDir, name)}`;
  };
  const otherImage = Buffer.from((await qrDataUrl('other')).split(',')[1] ?? '', 'base64');
  const html = `<meta http-equiv="refresh" content="0; url=${web}/away"><link rel="preconnect" href="${web}">
    <link rel="stylesheet" href="data:text/css,p::after{content:'STYLED'}">
    <p>Меню</p><script>document.write('SCRIPTED')</script>
    <img src="${web}/a.png"><img src="${local('other.png', otherImage)}">
    <iframe src="${local('secret.txt', 'SECRET')}"></iframe><img src="${await qrDataUrl('own')}">`;

  const pdf = await renderHtmlToPdfBuffer({ html, pageSize: 'letter' });
  expect(inspect(pdf, 'pdftotext', '-', '-').trim()).toBe('Меню');
  // The browser's own broken-image mark is far smaller than a QR code.
  expect(inspect(pdf, 'pdfimages', '-list', '-').match(/ image +\d{3,} /g)).toHaveLength(1);
  expect(inspect(pdf, 'pdfinfo', '-')).toContain('(A4)');
  expect([connections, readdirSync(join(register.dataDir, 'pdf-staging'))]).toEqual([0, []]);
});

it("prefers the document's own page size to the one asked for", async () => {
  const sizeOf = async (html: string) =>
    inspect(await renderHtmlToPdfBuffer({ html, pageSize: 'Letter' }), 'pdfinfo', '-');
  expect(await sizeOf('<p>Menu</p>')).toContain('(letter)');
  expect(await sizeOf('<style>@page { size: 4in 6in }</style><p>Menu</p>')).toMatch(/Page size: +288 x 432/);
});

it("paints in a real browser on the hidden window's page", async () => {
  const browser = await chromium.launch({
    executablePath: execFileSync('which', ['chromium'], { encoding: 'utf8' }).trim(),
  });
  onTestFinished(() => browser.close());
  const ipc = new EventEmitter();
  const window = new HiddenWindow(ipc);
  const page = await browser.newPage();
  await page.exposeFunction('sendResult', window.bridge.sendResult);
  await page.addInitScript(
    'window.__mirelRaster = { onRequest: (take) => { window.take = take; }, sendResult: (r) => sendResult(r) }',
  );
  const renderer = new ChromiumRasterRenderer({ openSurface: (events) => openWindowSurface(window, ipc, events) });
  await page.goto(window.url);
  window.bridge.onRequest((message) => void page.evaluate(`void take(${JSON.stringify(message)})`));

  const painted = await renderer.render(REQUEST);
  expect(painted.ok && painted.unit.bands[0]?.pixels.filter(Boolean).length).toBeGreaterThan(100);
  const bundledFont = { family: 'Broken', dataUrl: 'data:font/woff2;base64,AAAA' };
  expect(await renderer.render({ ...REQUEST, bundledFont })).toMatchObject({ code: 'font-unavailable' });
  renderer.destroy();
});
