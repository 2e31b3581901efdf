/*
 * Turns a stored closure into a Z report and takes one of two routes. With a default printer the
 * report goes out as a print job; without one, laid-out lines are returned for the till to print.
 * Both routes share one snapshot, so they report the same figures.
 */
import { registerPrinterFromBody } from '../../print/escpos/profiles.ts';
import { Z_REPORT_LANGUAGE_POLICY_KEY } from '../../print/labels/language-settings.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { requirePrintableClosure, shapeZReportSnapshot } from '../../shop/closing/z-snapshot.ts';
import { printZReport } from '../jobs/z-report.ts';
import { resolveTenantReceiptLanguages } from '../languages.ts';
import { getDefaultPrinter } from '../targets.ts';
import { buildZReportSections } from '../z-report-lines.ts';

/** Prints a stored Z on the default printer, or hands it back to a till that prints by itself. It changes nothing. */
export async function printClosure(rawId: string, body: unknown, viewerId: string, signal?: AbortSignal) {
  const closure = requirePrintableClosure(rawId, viewerId);
  // Without a body this stays undefined in the answer, while the snapshot gets false. With a body,
  // the boolean true counts and the string "true" does not.
  const isReprint = body === undefined ? undefined : fieldsOf(body).isReprint === true;
  const { primary, additional } = resolveTenantReceiptLanguages(Z_REPORT_LANGUAGE_POLICY_KEY);
  const snapshot = shapeZReportSnapshot(closure, isReprint ?? false, viewerId);
  const z = { ...snapshot, __language: primary, __additionalLanguage: additional };

  const printer = getDefaultPrinter();
  if (!printer) {
    const ownPrinter = registerPrinterFromBody(body) ?? refuse(409, 'No default printer configured');
    // Characters per line: "80mm" gives 42, and any other width gives 32.
    const columns = ownPrinter.paper_width === '80mm' ? 42 : 32;
    const lines = buildZReportSections(z, undefined, { columns }).sections;
    return { success: true, registerPrinter: true, isReprint, lines, columns };
  }

  const { ok, detail, bytes, warnings = [] } = await printZReport(z, signal, printer);
  // `refuse` never returns, so a failed job cannot reach the success answers below.
  if (!ok) refuse(502, detail || 'Printer did not respond or print failed', { detail, warnings });
  // Spreading the buffer gives plain numbers that survive JSON as an array: the bytes 1b 40 become
  // [27, 64].
  if (printer.connection_type === 'webusb' && bytes) {
    return { success: true, webusb: true, isReprint, bytes: [...bytes], warnings };
  }
  return { success: true, isReprint, warnings };
}
