/** Amounts as thermal paper shows them: Latin digits, and only ASCII unless the locale requires another character. */
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { numberFormatter } from '../../rules/regional/formatters.ts';
import { figure } from '../documents/wording.ts';
import { normalizeThermalText, selectThermalCodePage, type ThermalCapabilities } from '../escpos/capabilities.ts';
import { isAscii } from '../escpos/code-pages.ts';
import { CURRENCY_ASCII_MAP } from '../escpos/currency-signs.ts';
import { padToDisplayCells } from '../text/display-cells.ts';
import { normalizeText } from './fitting.ts';

/** Major units to money text. The text often begins with the blanks of its prefix. */
export type MoneyFormat = (amount: unknown) => string;

export interface MoneyOptions {
  locale: string;
  currency: string;
  currencySymbol: string;
  trimDecimals?: boolean;
  useUnicode?: boolean;
  capabilities?: ThermalCapabilities;
  /** For the raster path, which draws the symbol. */
  preserveCurrencySymbol?: boolean;
}

const PERSIAN_RIAL = '\u0631\u06CC\u0627\u0644';
const ARABIC_LETTER = '\u0628';
const PREFIX_CELLS = 3;

export function getSafeLatnLocale(locale: string): string {
  const numberingSystem = /-nu-[a-z0-9]+/i;
  if (numberingSystem.test(locale)) return locale.replace(numberingSystem, '-nu-latn');
  return locale.includes('-u-') ? `${locale}-nu-latn` : `${locale || 'en-US'}-u-nu-latn`;
}

export const plainBlanks = (text: string) => text.replace(/[\u00A0\u202F]/g, ' ');

export function formatCurrency(
  amount: unknown,
  prefix: string,
  locale = 'en-US',
  trimDecimals = false,
  digits = 2,
): string {
  const value = figure(amount);
  const isWhole = Math.round(value * 10 ** digits) % 10 ** digits === 0;
  const options = { minimumFractionDigits: trimDecimals && isWhole ? 0 : digits, maximumFractionDigits: digits };
  const number = plainBlanks(numberFormatter(getSafeLatnLocale(locale), options).format(value));
  // The Swiss group separator, the Nordic minus and the mark before an Arabic minus would make the row unprintable.
  return prefix + number.replaceAll('\u2019', "'").replaceAll('\u2212', '-').replaceAll('\u200E', '');
}

/**
 * Whether every row keeps the symbol as it is written. A printer that shapes Arabic gets Arabic rows as text, not as
 * images, and there the encoder may replace the symbol with ASCII: "E£" then takes the three cells of "EGP".
 */
function printsAsWritten(symbol: string, capabilities: ThermalCapabilities | undefined): boolean {
  if (!capabilities?.shaping.arabic) return true;
  return [symbol, ARABIC_LETTER + symbol].every((row) => normalizeText(row, capabilities) === row);
}

/**
 * What prints before every amount: the symbol when the printer has it, else ASCII, in three cells either way.
 * Exported for tests.
 */
export function resolveCurrencyPrefix(
  configuredSymbol: string,
  useUnicode: boolean,
  capabilities?: ThermalCapabilities,
  preserveConfiguredSymbol = false,
  currencyCode?: string,
): string {
  if (preserveConfiguredSymbol && printsAsWritten(configuredSymbol, capabilities)) return configuredSymbol;
  const symbol = configuredSymbol.replaceAll(PERSIAN_RIAL, 'IRR');
  const printable = capabilities ? selectThermalCodePage(symbol, capabilities) !== null : useUnicode || isAscii(symbol);
  if (symbol.trim() && printable) {
    return padToDisplayCells(capabilities ? normalizeThermalText(symbol, capabilities) : symbol, PREFIX_CELLS, 'right');
  }
  const fallback = currencyCode || symbol.slice(0, 3).toUpperCase() || 'Rs';
  const isYuan = symbol === '¥' && currencyCode && currencyCode !== 'JPY';
  return padToDisplayCells(isYuan ? fallback : (CURRENCY_ASCII_MAP.get(symbol) ?? fallback), PREFIX_CELLS, 'right');
}

export function moneyFormat(options: MoneyOptions): MoneyFormat {
  const { currencySymbol, useUnicode = false, capabilities, preserveCurrencySymbol, currency } = options;
  const prefix = resolveCurrencyPrefix(
    currencySymbol,
    useUnicode,
    capabilities,
    preserveCurrencySymbol === true,
    currency,
  );
  const digits = getCurrencyFractionDigits(currency);
  return (amount) => formatCurrency(amount, prefix, options.locale, options.trimDecimals === true, digits);
}
