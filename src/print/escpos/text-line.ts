/** Prepares one text line: reads its styles, converts its text for the printer and fits it to the paper. */
import { displayCellWidth, fitThermalLine, wrapLine } from '../text/display-cells.ts';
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

/**
 * The rows that the line will print as, or the warning that says why it cannot. A line too long for the paper gives up
 * double width and is then wrapped; but a money line prints in one row, whole, or not at all.
 */
export function prepareTextLine(
  tokenLine: string,
  inMoneyRange: boolean,
  printer: TextPrinter,
): TextLine[] | PrintWarning {
  const { capabilities, physicalColumns } = printer;
  // Tokens are read before the text is transliterated, so that transliteration can never form one.
  const line = stripControlCharacters(tokenLine);
  const text = (printer.legacyUnicode ? normalizeThermalText : textAsSent)(stripTokens(line), capabilities);
  const financial = inMoneyRange || line.includes('{FINANCIAL}');

  const doubleWidth =
    line.includes('{DOUBLE_WIDTH}') && displayCellWidth(text) <= Math.max(1, Math.floor(physicalColumns / 2));
  const fits = displayCellWidth(text.trimEnd()) <= physicalColumns;

  const letters = withoutCurrencySigns(text);
  const printable =
    isAscii(letters) ||
    isThermalTextRepresentable(letters, capabilities) ||
    (capabilities.shaping.arabic && isArabicShapingSafeLine(text));
  if (!printable || (financial && !fits)) {
    return leftOut(text.trim(), line.includes('{STORE_NAME}'), financial);
  }

  const style = {
    centred: line.replaceAll('{STORE_NAME}', '').startsWith('{CENTER}') && line.includes('{/CENTER}'),
    bold: line.includes('{BOLD}'),
    doubleHeight: line.includes('{DOUBLE_HEIGHT}'),
    doubleWidth,
    fontB: line.includes('{FONT_B}'),
  };
  const rows = fits ? [fitThermalLine(text, physicalColumns)] : wrapLine(text, physicalColumns);
  return rows.map((row) => ({ ...style, text: row }));
}
