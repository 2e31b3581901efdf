import { randomUUID } from 'node:crypto';
import { BrowserWindow } from 'electron';
import type { PdfJob } from '../../platform/host.ts';
import { ISOLATED } from './options.ts';

/** Prints in a hidden window with a throw-away session, where the document can neither run code nor fetch anything. */
export async function printToPdfInWindow({ fileUrl, pageSize, allows }: PdfJob): Promise<Buffer> {
  const window = new BrowserWindow({
    show: false,
    webPreferences: { ...ISOLATED, sandbox: true, javascript: false, partition: `qr-menu-pdf-${randomUUID()}` },
  });
  try {
    const page = window.webContents;
    page.session.webRequest.onBeforeRequest(({ url }, decide) => decide({ cancel: !allows(url) }));
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    page.on('will-navigate', (event) => event.preventDefault());
    await window.loadURL(fileUrl);
    return await page.printToPDF({ printBackground: true, pageSize, preferCSSPageSize: true });
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}
