/** What the layouts and the encoder are told of a printer. */
import { getSettingValue } from '../db/settings/settings-store.ts';
import type { ThermalCapabilities } from '../print/escpos/capabilities.ts';
import { type PrinterDescription, resolvePrinterContext } from '../print/escpos/profiles.ts';
import type { EncodingOptions } from '../print/layouts/sheet.ts';
import type { Fields } from '../rules/fields.ts';
import { localeOfCountry } from '../rules/regional/countries.ts';
import { tenantLanguage } from './languages.ts';

/** Their readers know "oe" for "ö" and "c" for "ç". Where these are letters of their own, the word is drawn. */
const RESPELLED_LANGUAGES = /^(?:de|sq|en)\b/;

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
  language = languageOfNames(tenantLanguage(), localeOfCountry(getSettingValue('country'))),
): PaperOptions {
  const { profile, columns, capabilities } = resolvePrinterContext(printer, arabicShaping);
  return {
    columns,
    capabilities: {
      ...capabilities,
      transliteration: { enabled: RESPELLED_LANGUAGES.test(language) },
      raster: { ...capabilities.raster, language },
    },
    useUnicode,
    cutMode: profile.cutMode,
    arabicShaping: capabilities.shaping.arabic,
  };
}

/** A shop that is run in English still names what it sells in the language of its country. */
export function languageOfNames(language: string, locale: string): string {
  return language === 'en' ? locale : language;
}

/** The same printer with text alone, respelled if need be. The raster width stays, because the logo is sized by it. */
function nativeFallbackCapabilities(capabilities: ThermalCapabilities): ThermalCapabilities {
  return { ...capabilities, transliteration: { enabled: true }, raster: { ...capabilities.raster, enabled: false } };
}

export function nativePaper(paper: PaperOptions): PaperOptions {
  return { ...paper, capabilities: nativeFallbackCapabilities(paper.capabilities) };
}
