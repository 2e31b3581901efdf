/** Documents that the page builds itself: saved as a PDF, or turned into bytes for a printer that it drives over USB. */
import { writeFile } from 'node:fs/promises';
import { isKotDocument, isPrintDocument } from '../../print/documents/guards.ts';
import { MAX_PDF_HTML_BYTES, renderHtmlToPdfBuffer } from '../../printers/html-to-pdf.ts';
import {
  rasterizeKotDocumentForWebUsb,
  rasterizePrintDocumentForWebUsb,
  type WebUsbBillOptions,
  type WebUsbTicketOptions,
} from '../../printers/raster/webusb.ts';
import { listPrinterRows } from '../../printers/records.ts';
import { errorMessage } from '../../rules/errors.ts';
import { type Fields, fieldsOf, isOneOf, isRecord, isSafeInteger, trimmedText } from '../../rules/fields.ts';
import { chooseWhereToSave, PDF_FILES } from '../file-dialogs.ts';
import { type Channel, failure, usingDatabase } from './channel.ts';

const MIN_RASTER_COLUMNS = 32;
const MAX_RASTER_COLUMNS = 48;
const MAX_FILE_NAME_CHARS = 80;

/**
 * Raster answers carry `ok`, where the PDF answers carry `success`, so `failure` cannot be used
 * for them.
 */
const refused = (error: string) => ({ ok: false, error });
const rasterFailure = (error: unknown) => refused(errorMessage(error));
const isText = (value: unknown) => typeof value === 'string';
const isFilledText = (value: unknown): value is string => isText(value) && value !== '';
const isFlag = (value: unknown) => typeof value === 'boolean';

/**
 * The raster functions are async, so even an error thrown while checking the request becomes a
 * rejection that `rasterFailure` turns into an answer.
 */
export const documentChannels: readonly Channel[] = [
  ['get-printers', () => usingDatabase(listPrinterRows)],
  ['save-html-as-pdf', ([request]) => saveHtmlAsPdf(fieldsOf(request))],
  ['rasterize-print-document', ([request]) => rasterizeBill(fieldsOf(request)).catch(rasterFailure)],
  ['rasterize-kot-document', ([request]) => rasterizeTicket(fieldsOf(request)).catch(rasterFailure)],
];

/**
 * Checks the request, asks for a path, then renders and writes. Cancelling is reported as
 * `canceled` without an error text, so the page can tell it from a failure.
 */
async function saveHtmlAsPdf({ html, defaultFileName, pageSize }: Fields) {
  if (!isFilledText(html)) return failure('Invalid PDF request');
  // The limit is in UTF-8 bytes, not characters: one '₹' counts as three. It is tested before the
  // dialog, so nobody picks a path for a document that will be refused.
  if (Buffer.byteLength(html) > MAX_PDF_HTML_BYTES) return failure('Document too large to export');
  try {
    const path = await chooseWhereToSave(pdfFileName(defaultFileName), PDF_FILES);
    if (!path) return { success: false, canceled: true };
    // Rendering finishes before `writeFile` is called, so a failed rendering leaves a file already
    // at that path untouched.
    await writeFile(path, await renderHtmlToPdfBuffer({ html, pageSize }));
    return { success: true, path };
  } catch (error) {
    return failure(errorMessage(error));
  }
}

function pdfFileName(wanted: unknown): string {
  // Each run of other characters becomes one hyphen, which keeps path separators out of the name.
  // `\w` covers ASCII only, so 'Café/bill 1' becomes 'Caf-bill 1'.
  const plain = trimmedText(wanted).replace(/[^\w. -]+/g, '-');
  // The cut comes before the extension is added, so the final name can have 84 characters.
  const name = plain.slice(0, MAX_FILE_NAME_CHARS) || 'document.pdf';
  return name.endsWith('.pdf') ? name : `${name}.pdf`;
}

async function rasterizeBill({ document, template, profileId, options }: Fields) {
  const isKnownTemplate = isOneOf(['classic', 'compact'], template);
  // The guards also narrow the unknown fields to the types that the rasterizer takes, so they must
  // stay ahead of the call.
  if (!isPrintDocument(document) || !isKnownTemplate || !isFilledText(profileId) || !isRecord(options)) {
    return refused('Invalid raster document request');
  }
  if (!areBillOptions(options)) return refused('Invalid raster document options');
  return rasterizePrintDocumentForWebUsb(document, template, profileId, options);
}

async function rasterizeTicket({ document, profileId, options }: Fields) {
  if (!isKotDocument(document) || !isFilledText(profileId) || !isRecord(options)) {
    return refused('Invalid raster KOT request');
  }
  if (!areTicketOptions(options)) return refused('Invalid raster KOT options');
  return rasterizeKotDocumentForWebUsb(document, profileId, options);
}

/**
 * Both ends are included: 32 and 48 pass, while 31, 49 and 40.5 do not.
 */
function isValidRasterColumns(columns: unknown): boolean {
  return isSafeInteger(columns) && columns >= MIN_RASTER_COLUMNS && columns <= MAX_RASTER_COLUMNS;
}

function areTicketOptions(options: Fields): options is Fields & WebUsbTicketOptions {
  // Only `timezone` may be left out. The default serves this check alone: the caller passes on the
  // original options, and a null still fails.
  const { columns, language, locale, timezone = '', useUnicode, arabicShaping } = options;
  return (
    isValidRasterColumns(columns) &&
    [language, locale, timezone].every(isText) &&
    [useUnicode, arabicShaping].every(isFlag)
  );
}

/**
 * Bill options are ticket options with three more fields, so a rule added for tickets applies to
 * bills too.
 */
function areBillOptions(options: Fields): options is Fields & WebUsbBillOptions {
  const { currency, currencySymbol, trimDecimals } = options;
  return areTicketOptions(options) && isText(currency) && isText(currencySymbol) && isFlag(trimDecimals);
}
