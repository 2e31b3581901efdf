import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { printToPdfWithChromium } from '../../src/platform/chromium-pdf.ts';
import { MAX_PDF_HTML_BYTES, renderHtmlToPdfBuffer } from '../../src/printers/html-to-pdf.ts';
import { useRegister } from '../support/register.ts';

const register = useRegister({ host: { printToPdf: printToPdfWithChromium } });

it('refuses bad input, and a machine without a browser, leaving nothing staged', async () => {
  vi.stubEnv('PATH', register.dataDir);
  onTestFinished(() => void vi.unstubAllEnvs());
  const largest = 'é'.repeat(MAX_PDF_HTML_BYTES / 2);
  await expect(renderHtmlToPdfBuffer({ html: 7 })).rejects.toThrow('Invalid PDF request');
  await expect(renderHtmlToPdfBuffer({ html: `${largest}.` })).rejects.toThrow('Document too large to export');
  await expect(renderHtmlToPdfBuffer({ html: largest })).rejects.toThrow('PDF export is not available');
  expect(readdirSync(join(register.dataDir, 'pdf-staging'))).toEqual([]);
});
