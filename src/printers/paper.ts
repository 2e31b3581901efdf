/** What the layouts and the encoder are told of a printer. */
import type { ThermalCapabilities } from '../print/escpos/capabilities.ts';
import { type PrinterDescription, resolvePrinterContext } from '../print/escpos/profiles.ts';
import type { EncodingOptions } from '../print/layouts/sheet.ts';
import type { Fields } from '../rules/fields.ts';

/** The encoding options that a till may set. */
export interface TextOptions {
  useUnicode?: boolean;
  /** Overrides the printer's profile. */
  arabicShaping?: boolean;
}

export interface PaperOptions extends EncodingOptions {
  capabilities: ThermalCapabilities;
}

export function readTextOptions({ useUnicode, arabicShaping }: Fields): TextOptions {
  return {
    useUnicode: Boolean(useUnicode),
    arabicShaping: typeof arabicShaping === 'boolean' ? arabicShaping : undefined,
  };
}

export function paperFor(
  printer: PrinterDescription,
  { useUnicode = false, arabicShaping }: TextOptions = {},
): PaperOptions {
  const { profile, columns, capabilities } = resolvePrinterContext(printer, arabicShaping);
  return { columns, capabilities, useUnicode, cutMode: profile.cutMode, arabicShaping: capabilities.shaping.arabic };
}

/** The same printer with text alone. The raster width stays, because the logo is sized by it. */
function nativeFallbackCapabilities(capabilities: ThermalCapabilities): ThermalCapabilities {
  return { ...capabilities, raster: { ...capabilities.raster, enabled: false } };
}

export function nativePaper(paper: PaperOptions): PaperOptions {
  return { ...paper, capabilities: nativeFallbackCapabilities(paper.capabilities) };
}
