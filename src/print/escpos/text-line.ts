/** Prepares one text line: reads its styles, converts its text for the printer and fits it to the paper. */
import { displayCellWidth, fitThermalLine, truncateCell } from '../text/display-cells.ts';
import { stripControlCharacters, stripTokens } from '../text/tokens.ts';
import type { PrintWarning } from '../text/warnings.ts';
import {
  hasArabicScript,
  isArabicShapingSafeLine,
  isThermalTextRepresentable,
  normalizeThermalText,
  type ThermalCapabilities,
  textAsSent,
} from './capabilities.ts';
import { isAscii } from './code-pages.ts';
import { withoutCurrencySigns } from './currency-signs.ts';

export interface TextPrinter {
  capabilities: ThermalCapabilities;
  /** Every line goes out as UTF-8, currency signs included, and no code page is ever selected. */
  legacyUnicode: boolean;
  /** Infinite when the job names no width. */
  physicalColumns: number;
}

export interface TextLine {
  text: string;
  centred: boolean;
  bold: boolean;
  doubleHeight: boolean;
  doubleWidth: boolean;
  fontB: boolean;
}

function makeUnsupportedLineWarning(isStoreName: boolean, text: string): string {
  const reason = hasArabicScript(text)
    ? 'it contains Persian/Arabic script and the printer does not declare Arabic shaping support'
    : 'it contains unsupported characters';
  return `${isStoreName ? 'Store name' : 'Receipt line'} was not printed because ${reason}: ${text}`;
}

function leftOut(text: string, isStoreName: boolean, financial: boolean): PrintWarning {
  return {
    field: financial ? 'financial row' : isStoreName ? 'store name' : 'receipt line',
    text,
    message: makeUnsupportedLineWarning(isStoreName, text),
    kind: financial ? 'financial' : 'line',
  };
}

/** The line as it will print, or the warning that says why it cannot. A money line prints whole or not at all. */
export function prepareTextLine(
  tokenLine: string,
  inMoneyRange: boolean,
  printer: TextPrinter,
): TextLine | PrintWarning {
  const { capabilities, physicalColumns } = printer;
  // Tokens are read before the text is transliterated, so that transliteration can never form one.
  const line = stripControlCharacters(tokenLine);
  const text = (printer.legacyUnicode ? normalizeThermalText : textAsSent)(stripTokens(line), capabilities);
  const financial = inMoneyRange || line.includes('{FINANCIAL}');

  const width = displayCellWidth(text);
  const halfColumns = Math.max(1, Math.floor(physicalColumns / 2));
  const fitsOnlyNarrow = width > halfColumns && width <= physicalColumns;
  const doubleWidth = line.includes('{DOUBLE_WIDTH}') && !fitsOnlyNarrow;
  const budget = doubleWidth ? halfColumns : physicalColumns;

  const letters = withoutCurrencySigns(text);
  const printable =
    isAscii(letters) ||
    isThermalTextRepresentable(letters, capabilities) ||
    (capabilities.shaping.arabic && isArabicShapingSafeLine(text));
  if (!printable || (financial && displayCellWidth(text.trimEnd()) > budget)) {
    return leftOut(text.trim(), line.includes('{STORE_NAME}'), financial);
  }

  return {
    text: financial || isAscii(letters) ? fitThermalLine(text, budget) : truncateCell(text, budget),
    centred: line.replaceAll('{STORE_NAME}', '').startsWith('{CENTER}') && line.includes('{/CENTER}'),
    bold: line.includes('{BOLD}'),
    doubleHeight: line.includes('{DOUBLE_HEIGHT}'),
    doubleWidth,
    fontB: line.includes('{FONT_B}'),
  };
}
