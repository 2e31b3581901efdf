/** Decides which lines of a document print as images, and has them painted. A group prints whole or fails whole. */
import { errorMessage } from '../../rules/errors.ts';
import { isThermalTextRepresentable, type ThermalCapabilities, textAsSent } from '../escpos/capabilities.ts';
import { coversLine, type LineRange, liesWithin, overlap } from '../escpos/line-ranges.ts';
import { applyTextSizeToLine, applyTextSizeToLines, type PrinterTextSize } from '../text/text-size.ts';
import { rawBytesOf, stripTokens } from '../text/tokens.ts';
import { isCountUpTo, type RasterBand, type RasterSemanticUnit } from './bands.ts';
import { type RasterRow, requestForRasterLine } from './line-requests.ts';
import type { RasterFailureCode, RasterLineLayout, RasterRenderRequest, RasterRenderResult } from './messages.ts';
import { placePixels } from './pixels.ts';

/** Lines that belong together, as a layout records them. Ranges with one id print or fail together. */
export interface RasterGroup extends LineRange {
  groupId: string;
  /** The clean, uncut text of each row. Without control lines there is one row to a line. */
  sourceLines?: string[];
  /** The token line on which each row begins. */
  sourceControlLines?: string[];
  sourceLayouts?: (RasterLineLayout | undefined)[];
  /** Overrides `financial` row by row. */
  financialSourceLines?: boolean[];
  financial?: boolean;
}

export interface RasterUnitPlacement {
  lineIndex: number;
  /** 1 when absent. */
  lineCount?: number;
  unit: RasterSemanticUnit;
}

interface FailureCause {
  financial: boolean;
  code: RasterFailureCode | 'invalid-range';
  detail: string;
}

export interface RasterFailure extends LineRange, FailureCause {
  text: string;
}

export interface RasterRenderer {
  render(request: RasterRenderRequest): Promise<RasterRenderResult>;
}

interface RasterJob {
  renderer: RasterRenderer;
  lines: readonly string[];
  capabilities: ThermalCapabilities;
  requestPrefix: string;
}

interface PaintedRange extends LineRange {
  bands: RasterBand[];
}

const linesOf = (lines: readonly string[], { lineIndex, lineCount }: LineRange) =>
  lines.slice(lineIndex, lineIndex + lineCount);
const rowTexts = (lines: readonly string[], group: RasterGroup) =>
  (group.sourceLines ?? linesOf(lines, group).map(stripTokens)).filter(Boolean);
const singleLine = (lineIndex: number): RasterGroup => ({ groupId: `line-${lineIndex}`, lineIndex, lineCount: 1 });
const isTallAndBold = (line: string) => line.includes('{DOUBLE_HEIGHT}') && line.includes('{BOLD}');
const isRule = (line: string) => /^[-=]{8,}$/.test(stripTokens(line));

/** For lines that come without groups: a kitchen item keeps its add-ons and instruction; any other line stands alone. */
function semanticLineGroups(lines: readonly string[]): RasterGroup[] {
  const groups: RasterGroup[] = [];
  let item: RasterGroup | undefined;
  for (const [lineIndex, line] of lines.entries()) {
    if (item && !isTallAndBold(line) && !line.includes('{CUT}') && !isRule(line)) {
      item.lineCount++;
      continue;
    }
    const startsItem = isTallAndBold(line) && !line.includes('{/CENTER}');
    item = startsItem ? { groupId: `kot-item-${lineIndex}`, lineIndex, lineCount: 1 } : undefined;
    groups.push(item ?? singleLine(lineIndex));
  }
  return groups;
}

/** Groups are derived before the lines are enlarged, since afterwards every bold line looks like a kitchen item. */
export function applyTextSizeToRasterInput(
  lines: readonly string[],
  groups: readonly RasterGroup[] | undefined,
  textSize: PrinterTextSize,
): { lines: readonly string[]; groups: readonly RasterGroup[] | undefined } {
  if (textSize === 'normal') return { lines, groups };
  return {
    lines: applyTextSizeToLines(lines, textSize),
    groups: (groups ?? semanticLineGroups(lines)).map((group) => ({
      ...group,
      sourceControlLines: group.sourceControlLines?.map((line) => applyTextSizeToLine(line, textSize)),
    })),
  };
}

/** The offset within its group's lines at which each row begins; null when the rows do not fit the lines. */
function mapPhysicalSourceLines({ sourceLines, sourceControlLines }: RasterGroup, lines: string[]): number[] | null {
  if (!sourceLines || !sourceControlLines) {
    return (sourceLines ?? lines).length === lines.length ? [...lines.keys()] : null;
  }
  if (sourceControlLines.length !== sourceLines.length) return null;
  const starts: number[] = [];
  for (const controlLine of sourceControlLines) starts.push(lines.indexOf(controlLine, (starts.at(-1) ?? -1) + 1));
  return starts[0] === 0 && !starts.includes(-1) ? starts : null;
}

function rowsOf(range: RasterGroup, lines: string[], groupIsFinancial: boolean): (RasterRow & LineRange)[] | undefined {
  return mapPhysicalSourceLines(range, lines)?.map((start, row, starts) => {
    return {
      lineIndex: range.lineIndex + start,
      lineCount: (starts[row + 1] ?? lines.length) - start,
      controlLine: lines[start] ?? '',
      sourceText: range.sourceLines?.[row],
      layout: range.sourceLayouts?.[row],
      financial: range.financialSourceLines?.[row] ?? groupIsFinancial,
    };
  });
}

async function renderRasterSemanticUnit(
  renderer: RasterRenderer,
  request: RasterRenderRequest,
  financial: boolean,
): Promise<{ ok: true; unit: RasterSemanticUnit } | ({ ok: false } & FailureCause)> {
  const failed = (code: RasterFailureCode, detail: string) => ({ ok: false as const, code, detail, financial });
  try {
    const result = await renderer.render(request);
    if (!result.ok) return failed(result.code, result.detail);
    if (result.unit.complete && result.unit.bands.length > 0) return { ok: true, unit: { ...result.unit, financial } };
    return failed('render-failed', 'Raster renderer returned an incomplete semantic unit');
  } catch (error) {
    return failed('render-failed', errorMessage(error));
  }
}

/** What was asked for narrower than the paper begins at the left edge, as text does. */
function onPaper(band: RasterBand, asked: RasterRenderRequest, widthDots: number): RasterBand {
  if (asked.align === 'center') return { ...band, centred: true };
  if (asked.widthDots === widthDots || band.widthDots !== asked.widthDots) return band;
  return { ...band, widthDots, pixels: placePixels(band.pixels, band.widthDots, band.heightDots, widthDots, 0) };
}

/**
 * Paints row after row. Two kinds of line are left between the painted ranges: raw bytes (the logo), which are an image already,
 * and rules, which are as wide as the paper only in the printer's own characters.
 */
async function paintGroup(
  job: RasterJob,
  ranges: RasterGroup[],
  financial: boolean,
): Promise<PaintedRange[] | FailureCause> {
  const painted: PaintedRange[] = [];
  for (const range of ranges) {
    const rows = rowsOf(range, linesOf(job.lines, range), financial);
    if (!rows) {
      return {
        financial,
        code: 'invalid-range',
        detail: 'Raster semantic source rows do not map to physical print lines',
      };
    }
    let open: PaintedRange | undefined;
    for (const row of rows) {
      if (rawBytesOf(row.controlLine) !== null || isRule(row.controlLine)) {
        open = undefined;
        continue;
      }
      if (!open) {
        open = { lineIndex: row.lineIndex, lineCount: 0, bands: [] };
        painted.push(open);
      }
      open.lineCount += row.lineCount;
      const { raster } = job.capabilities;
      const request = requestForRasterLine(row, raster, job.requestPrefix);
      if (!request) continue;
      const answer = await renderRasterSemanticUnit(job.renderer, request, row.financial);
      if (!answer.ok) return { financial: answer.financial, code: answer.code, detail: answer.detail };
      open.bands.push(...answer.unit.bands.map((band) => onPaper(band, request, raster.widthDots)));
    }
  }
  return painted;
}

/**
 * Rejects groups that overlap or lie outside the document, and collects the rest by id. An ungrouped line gets a group
 * of its own.
 */
function gatherGroups(lines: readonly string[], given: readonly RasterGroup[]) {
  const invalid = (group: RasterGroup, texts: string[], detail: string): RasterFailure => ({
    lineIndex: Number.isInteger(group.lineIndex) ? group.lineIndex : 0,
    lineCount: isCountUpTo(group.lineCount) ? group.lineCount : 1,
    text: texts.join('\n'),
    financial: group.financial === true,
    code: 'invalid-range',
    detail,
  });
  const inside = given.filter((group) => liesWithin(group, lines.length));
  const overlapping = inside.filter((group, i) => inside.some((other, j) => i !== j && overlap(group, other)));
  const failures = [
    ...given
      .filter((group) => !liesWithin(group, lines.length))
      .map((group) =>
        invalid(group, group.sourceLines ?? [], 'Raster semantic group range is outside the print document'),
      ),
    ...overlapping.map((group) =>
      invalid(group, rowTexts(lines, group), 'Raster semantic groups overlap in the print document'),
    ),
  ];

  const loose = [...lines.keys()].filter((index) => !coversLine(inside, index)).map(singleLine);
  const usable = [...inside.filter((group) => !overlapping.includes(group)), ...loose];
  const rangesById = new Map<string, RasterGroup[]>();
  for (const group of usable.sort((a, b) => a.lineIndex - b.lineIndex)) {
    rangesById.set(group.groupId, [...(rangesById.get(group.groupId) ?? []), group]);
  }
  return { failures, rangesById };
}

/**
 * Whether the encoder sends a group's rows as they were laid out. The cells of a row are measured one by one, but the line
 * is sent as a whole: beside an Arabic amount, "Müsli" goes out as "Muesli" and would push the amount off the paper.
 */
function keepsItsColumns({ sourceControlLines = [], sourceLayouts }: RasterGroup, capabilities: ThermalCapabilities) {
  return sourceControlLines.every((line, row) => !sourceLayouts?.[row] || textAsSent(line, capabilities) === line);
}

/** Paints every group that holds text the printer cannot print natively. Both lists of the answer go to the encoder. */
export async function renderUnsupportedRasterLines(
  renderer: RasterRenderer,
  lines: readonly string[],
  capabilities: ThermalCapabilities,
  requestPrefix: string,
  rasterGroups: readonly RasterGroup[] = semanticLineGroups(lines),
): Promise<{ units: RasterUnitPlacement[]; failures: RasterFailure[] }> {
  const { failures, rangesById } = gatherGroups(lines, rasterGroups);
  const units: RasterUnitPlacement[] = [];
  for (const [groupId, ranges] of rangesById) {
    const texts = ranges.flatMap((range) => rowTexts(lines, range));
    const printsAsText =
      texts.every((text) => isThermalTextRepresentable(text, capabilities)) &&
      ranges.every((range) => keepsItsColumns(range, capabilities));
    if (printsAsText) continue;
    const financial = ranges.some((range) => range.financial === true);
    const outcome = await paintGroup({ renderer, lines, capabilities, requestPrefix }, ranges, financial);
    if (!Array.isArray(outcome)) {
      failures.push(
        ...ranges.map(({ lineIndex, lineCount }) => ({ lineIndex, lineCount, text: texts.join('\n'), ...outcome })),
      );
      continue;
    }
    for (const { lineIndex, lineCount, bands } of outcome) {
      const unitId = outcome.length > 1 ? `${groupId}-${lineIndex}` : groupId;
      units.push({ lineIndex, lineCount, unit: { unitId, financial, complete: true, bands } });
    }
  }
  return { units, failures };
}
