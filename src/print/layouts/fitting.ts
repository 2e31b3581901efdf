/** Fitting text to a line. Text that will be drawn as an image is left whole: the painter measures it in its own font. */
import {
  GENERIC_THERMAL_CAPABILITIES,
  hasArabicScript,
  isThermalTextRepresentable,
  normalizeThermalText,
  type ThermalCapabilities,
  textAsSent,
} from '../escpos/capabilities.ts';
import { displayCellWidth, truncateCell, truncateToDisplayCells, wrapToDisplayCells } from '../text/display-cells.ts';
import { centered } from '../text/tokens.ts';

/** What every layout knows of its printer. */
export interface Paper {
  /** Layout columns: already halved for extra-large text. */
  columns: number;
  /** The generic ones when absent. */
  capabilities?: ThermalCapabilities;
  arabicShaping?: boolean;
}

const DIGIT_GROUP_BLANK = /(?<=\d)\s(?=\d{3}(?!\d))/g;
/** A placeholder for a space. It is also one cell wide, but is not white space, so no line wraps at it. */
const UNBREAKABLE = '\uE000';

export const unstyled = (line: string) => line;

export function isRasterBound(text: string, capabilities: ThermalCapabilities | undefined): boolean {
  return capabilities?.raster.enabled === true && !isThermalTextRepresentable(text, capabilities);
}

/** The text as it will be sent. Without capabilities the job may go out as Unicode, so the currency signs stay. */
export function normalizeText(text: string, capabilities: ThermalCapabilities | undefined): string {
  if (!capabilities) return normalizeThermalText(text, GENERIC_THERMAL_CAPABILITIES);
  return isRasterBound(text, capabilities) ? text : textAsSent(text, capabilities);
}

/** Cuts with "..". */
export function truncate(text: string, length: number, capabilities?: ThermalCapabilities): string {
  return isRasterBound(text, capabilities) ? text : truncateCell(normalizeText(text, capabilities), length);
}

/** Cuts without a mark. */
export function cutLabel(text: string, length: number, capabilities?: ThermalCapabilities): string {
  return isRasterBound(text, capabilities) ? text : truncateToDisplayCells(normalizeText(text, capabilities), length);
}

/** Cuts only Arabic that the printer shapes and that holds no number; any other line is wrapped by the encoder. */
export function truncateShapedLine(text: string, paper: Paper, length = paper.columns): string {
  const normalized = normalizeText(text, paper.capabilities);
  const shaped = paper.arabicShaping && hasArabicScript(normalized) && !/\p{Nd}/u.test(normalized);
  return shaped ? truncate(normalized, Math.max(1, length), paper.capabilities) : normalized;
}

export function pushWrapped(lines: string[], text: string, { columns, capabilities }: Paper, style = unstyled): void {
  const whole = isRasterBound(text, capabilities);
  lines.push(...(whole ? [text] : wrapToDisplayCells(normalizeText(text, capabilities), columns)).map(style));
}

export function pushCenteredWrapped(lines: string[], text: string, paper: Paper): void {
  pushWrapped(lines, text, paper, centered);
}

/** Keeps a wrap from breaking "1 212,50" at its space, which would look like two separate amounts. */
export function keepingAmountsWhole(text: string): string {
  return text.replace(DIGIT_GROUP_BLANK, UNBREAKABLE);
}

/** Undoes `keepingAmountsWhole`, once the text is wrapped. */
export function withAmountBlanks(line: string): string {
  return line.replaceAll(UNBREAKABLE, ' ');
}

/** Wraps a text that may hold amounts. */
export function wrapKeepingAmounts(text: string, { columns, capabilities }: Paper): string[] {
  return wrapToDisplayCells(keepingAmountsWhole(normalizeText(text, capabilities)), columns).map(withAmountBlanks);
}

/** Always leaves at least one blank before the text. */
export function rightAlign(text: string, width = 24): string {
  return ' '.repeat(Math.max(1, width - displayCellWidth(text))) + text;
}

export const barOf = ({ columns }: Paper) => '='.repeat(columns);
export const ruleOf = ({ columns }: Paper) => '-'.repeat(columns);
