/** What one printer can print as native text, and the decisions that follow from it. */
import type { RasterCapabilities } from '../raster/bands.ts';
import type { PrinterTextSize } from '../text/text-size.ts';
import { codePageHolds, isAscii, type ThermalCodePage } from './code-pages.ts';
import { normalizeCurrencyToAscii, withoutCurrencySigns } from './currency-signs.ts';

export interface ThermalCapabilities {
  readonly encoding: {
    /** In the order in which they are tried for a line. */
    readonly codePages: readonly ThermalCodePage[];
    /** Selected when a job starts; it plays no part in choosing a line's code page. */
    readonly preferredCodePage: ThermalCodePage;
    /** Whether the printer reads two bytes beyond ASCII as one Chinese character until it is told not to. */
    readonly startsInChinese?: boolean;
  };
  /** Whether the printer itself shapes Arabic that it is sent as UTF-8. */
  readonly shaping: { readonly arabic: boolean };
  readonly representability: { readonly scripts: readonly ('ascii' | 'latin')[] };
  readonly transliteration: { readonly enabled: boolean };
  readonly warnings: {
    readonly unsupportedText: 'skip';
    readonly financialText: 'refuse';
    /** "ascii" replaces an order-type label that cannot print; any other value keeps it. */
    readonly orderTypeFallback: string;
  };
  readonly raster: RasterCapabilities;
  /** Absent for normal text. */
  readonly textSize?: Exclude<PrinterTextSize, 'normal'>;
}

export const GENERIC_THERMAL_CAPABILITIES: ThermalCapabilities = {
  encoding: { codePages: ['ascii'], preferredCodePage: 'ascii' },
  shaping: { arabic: false },
  representability: { scripts: ['ascii'] },
  transliteration: { enabled: true },
  warnings: { unsupportedText: 'skip', financialText: 'refuse', orderTypeFallback: 'ascii' },
  raster: { enabled: false, widthDots: 0, maxBandHeight: 0, modes: [] },
};

export const LATIN_THERMAL_CAPABILITIES: ThermalCapabilities = {
  ...GENERIC_THERMAL_CAPABILITIES,
  encoding: { codePages: ['cp437', 'cp850', 'cp858', 'windows1252', 'ascii'], preferredCodePage: 'cp437' },
  representability: { scripts: ['ascii', 'latin'] },
};

const LATIN_ASCII_MAP: Readonly<Record<string, string>> = {
  Ä: 'AE',
  Ö: 'OE',
  Ü: 'UE',
  ä: 'ae',
  ö: 'oe',
  ü: 'ue',
  ß: 'ss',
  Ç: 'C',
  ç: 'c',
  Ë: 'E',
  ë: 'e',
};

const ARABIC_SCRIPT = /[\u0600-\u06FF\u0750-\u077F\u08A0-\u08FF\uFB50-\uFDFF\uFE70-\uFEFF]/g;
const SHAPING_COMPANIONS = /\u200C|\u200D|\u200F|\u2026/g;
const NON_LATIN_LETTER = /(?!\p{Script=Latin})\p{L}/u;

const printsLatin = (capabilities: ThermalCapabilities) => capabilities.representability.scripts.includes('latin');

export function mergeThermalCapabilities(
  capabilities = GENERIC_THERMAL_CAPABILITIES,
  arabicShaping?: unknown,
): ThermalCapabilities {
  return typeof arabicShaping === 'boolean' ? { ...capabilities, shaping: { arabic: arabicShaping } } : capabilities;
}

/** Transliterates, unless the printer can print the whole text as it is. */
export function normalizeThermalText(text: string, capabilities: ThermalCapabilities): string {
  if (!capabilities.transliteration.enabled) return text;
  if (printsLatin(capabilities) && capabilities.encoding.codePages.some((page) => codePageHolds(page, text)))
    return text;
  return text.replace(/[\u00C0-\u00FF]/g, (letter) => LATIN_ASCII_MAP[letter] ?? letter);
}

export function hasArabicScript(text: string): boolean {
  return text.search(ARABIC_SCRIPT) >= 0;
}

/** Arabic, with nothing beside it that a shaping printer would garble. */
export function isArabicShapingSafeLine(text: string): boolean {
  return (
    hasArabicScript(text) &&
    isAscii(withoutCurrencySigns(text).replace(ARABIC_SCRIPT, '').replace(SHAPING_COMPANIONS, ''))
  );
}

export function selectThermalCodePage(text: string, capabilities: ThermalCapabilities): ThermalCodePage | null {
  const normalized = normalizeThermalText(text, capabilities);
  return capabilities.encoding.codePages.find((page) => codePageHolds(page, normalized)) ?? null;
}

export function isThermalTextRepresentable(text: string, capabilities: ThermalCapabilities): boolean {
  const normalized = normalizeThermalText(text, capabilities);
  if (hasArabicScript(normalized)) return capabilities.shaping.arabic && isArabicShapingSafeLine(normalized);
  // cp437 holds a few Greek letters, but not enough to print a word.
  if (printsLatin(capabilities) && NON_LATIN_LETTER.test(normalized)) return false;
  return (
    selectThermalCodePage(normalized, capabilities) !== null &&
    capabilities.representability.scripts.includes('ascii') &&
    (isAscii(normalized) || printsLatin(capabilities))
  );
}

/**
 * The text as the encoder sends it, which is what a layout must measure: transliterated, and with ASCII in place of the
 * currency signs when no code page holds the text with them. A code-page printer that shapes Arabic is sent Arabic
 * lines as UTF-8, including the signs.
 */
export function textAsSent(text: string, capabilities: ThermalCapabilities): string {
  const leavesAsUtf8 =
    capabilities.shaping.arabic &&
    capabilities.encoding.codePages.some((page) => page !== 'ascii') &&
    isArabicShapingSafeLine(withoutCurrencySigns(normalizeThermalText(text, capabilities)));
  const keepsSigns = leavesAsUtf8 || selectThermalCodePage(text, capabilities) !== null;
  return normalizeThermalText(keepsSigns ? text : normalizeCurrencyToAscii(text), capabilities);
}

export function thermalTextFallback(value: string, fallback: string, capabilities: ThermalCapabilities): string {
  return isThermalTextRepresentable(value, capabilities) ? normalizeThermalText(value, capabilities) : fallback;
}

/** An order type that would print only transliterated reads better as its English code. */
export function shouldUseOrderTypeFallback(localized: string, capabilities: ThermalCapabilities): boolean {
  return (
    capabilities.warnings.orderTypeFallback === 'ascii' &&
    !isThermalTextRepresentable(localized, { ...capabilities, transliteration: { enabled: false } })
  );
}
