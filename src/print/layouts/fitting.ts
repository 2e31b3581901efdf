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

/** Cuts only Arabic that the printer shapes; any other line is fitted by the encoder. */
export function truncateShapedLine(text: string, paper: Paper, length = paper.columns): string {
  const normalized = normalizeText(text, paper.capabilities);
  const shaped = paper.arabicShaping && hasArabicScript(normalized);
  return shaped ? truncate(normalized, Math.max(1, length), paper.capabilities) : normalized;
}

export function wrappedLines(text: string, paper: Paper, width = paper.columns): string[] {
  const { capabilities } = paper;
  return isRasterBound(text, capabilities) ? [text] : wrapToDisplayCells(normalizeText(text, capabilities), width);
}

export function centeredWrappedLines(text: string, paper: Paper): string[] {
  return wrappedLines(text, paper).map(centered);
}

/** Always leaves at least one blank before the text. */
export function rightAlign(text: string, width = 24): string {
  return ' '.repeat(Math.max(1, width - displayCellWidth(text))) + text;
}

export const barOf = ({ columns }: Paper) => '='.repeat(columns);
export const ruleOf = ({ columns }: Paper) => '-'.repeat(columns);
