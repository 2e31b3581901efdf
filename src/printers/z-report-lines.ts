/** A Z report under the store's current settings. Refuses until setup has stored a country. */
import { getSettingValue, isSettingTrue } from '../db/settings/settings-store.ts';
import { GENERIC_THERMAL_CAPABILITIES } from '../print/escpos/capabilities.ts';
import { buildEscPos } from '../print/escpos/encoder.ts';
import { layOutZReport, type ZReportPrinter, type ZReportSections } from '../print/layouts/z-report.ts';
import type { ZReportSnapshot } from '../print/layouts/z-snapshot.ts';
import type { PrintWarning } from '../print/text/warnings.ts';
import { getRegionalSnapshot } from '../shop/settings/regional.ts';

export function buildZReportSections(z: ZReportSnapshot, language?: string, printer?: ZReportPrinter): ZReportSections {
  const store = {
    regional: getRegionalSnapshot(),
    trimDecimals: isSettingTrue('printer_trim_decimals'),
    businessName: getSettingValue('business_name') ?? '',
    businessAddress: getSettingValue('business_address') ?? '',
    taxRegistrationNumber: getSettingValue('tax_registration_number') ?? '',
  };
  return layOutZReport(z, store, language, printer);
}

/** Without the drawer pulse. Empty, with a financial warning, when a money line cannot print. */
export function buildZReportBody(
  z: ZReportSnapshot,
  language: string | undefined,
  printer: ZReportPrinter,
  warnings: PrintWarning[],
): Buffer {
  const { capabilities = GENERIC_THERMAL_CAPABILITIES } = printer;
  const { sections, columns } = buildZReportSections(z, language, { ...printer, capabilities });
  return buildEscPos(sections, false, { cutMode: 'full', columns, capabilities }, warnings);
}
