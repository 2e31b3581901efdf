/** Turns a document of the screens into a PDF. It can run no code and fetch nothing but the images embedded in it. */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { host } from '../platform/host.ts';
import { withStagedFile } from './staged-file.ts';

export const MAX_PDF_HTML_BYTES = 15 * 1024 * 1024;

export async function renderHtmlToPdfBuffer({
  html,
  pageSize,
}: {
  html?: unknown;
  pageSize?: unknown;
}): Promise<Buffer> {
  if (typeof html !== 'string' || !html) throw new Error('Invalid PDF request');
  if (Buffer.byteLength(html) > MAX_PDF_HTML_BYTES) throw new Error('Document too large to export');

  const folder = join(host().dataDir, 'pdf-staging');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, `document-${randomUUID()}.html`);
  const fileUrl = pathToFileURL(path).href;
  const allows = (url: string) => url === fileUrl || url.startsWith('data:image/');
  return withStagedFile(path, html, () =>
    host().printToPdf({ fileUrl, pageSize: pageSize === 'Letter' ? 'Letter' : 'A4', allows }),
  );
}
