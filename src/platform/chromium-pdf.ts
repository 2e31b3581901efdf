/** HTML to PDF without a window, on a Chromium that is already installed. */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { envText } from './environment.ts';
import type { PdfJob } from './host.ts';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];

/** Data URLs never reach a request filter, so the document's own policy must stop those that are not images. */
const DOCUMENT_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy': "sandbox; default-src 'none'; img-src data:; style-src 'unsafe-inline'",
};

export async function printToPdfWithChromium({ fileUrl, pageSize, allows }: PdfJob): Promise<Buffer> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('PDF export is not available');
  const { chromium } = await import('playwright-core');
  const browser = await chromium.launch({
    executablePath,
    // Chromium refuses to start its sandbox as root.
    chromiumSandbox: process.getuid?.() !== 0,
    // A preconnect bypasses the request filter, so name lookups are blocked too.
    args: ['--host-resolver-rules=MAP * ~NOTFOUND'],
    // The register has its own shutdown.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
  try {
    const page = await browser.newPage({ javaScriptEnabled: false, serviceWorkers: 'block', acceptDownloads: false });
    await page.context().route(/./, (route) => {
      const url = route.request().url();
      if (url === fileUrl) return route.fulfill({ path: fileURLToPath(fileUrl), headers: DOCUMENT_HEADERS });
      return allows(url) ? route.continue() : route.abort('aborted');
    });
    await page.goto(fileUrl, { timeout: 0 });
    return await page.pdf({ format: pageSize, printBackground: true, preferCSSPageSize: true });
  } finally {
    await browser.close();
  }
}

function findChromium(): string | undefined {
  const folders = (envText('PATH') ?? '').split(delimiter).filter(Boolean);
  const extension = process.platform === 'win32' ? '.exe' : '';
  return PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, program + extension))).find(isExecutable);
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
