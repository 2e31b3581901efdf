/** How layouts put a document together: rows make sections, and sections make token lines with their raster groups. */
import type { CutMode } from '../escpos/commands.ts';
import { buildEscPos, type FinancialLineRange } from '../escpos/encoder.ts';
import type { RasterGroup } from '../raster/line-groups.ts';
import type { RasterLineLayout } from '../raster/messages.ts';
import { stripTokens } from '../text/tokens.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { type Paper, pushWrapped, unstyled } from './fitting.ts';

/** One logical row, both as it prints in text and as it is drawn when the printer lacks its script. */
export interface Row {
  lines: string[];
  /** Whole, and without tokens or padding. */
  source: string;
  layout?: RasterLineLayout;
  /** The row must print exactly, or the job is refused. */
  money?: boolean;
}

/** Rows that print or fail together as an image. */
export interface Group {
  groupId: string;
  rows: Row[];
  /** With "rows", each row's `money` decides. */
  financial?: true | 'rows';
}

/** A bare token line belongs to no group. */
export type Section = Group | string;

export interface Sheet {
  lines: string[];
  rasterGroups: RasterGroup[];
  financialLineRanges: FinancialLineRange[];
}

export interface EncodingOptions extends Paper {
  useUnicode?: boolean;
  cutMode?: CutMode;
}

export interface EncodedSheet extends Sheet {
  /** Empty when a money row cannot print. */
  data: Buffer;
  warnings: PrintWarning[];
}

export interface LayoutPipelineResult<Document> extends EncodedSheet {
  document: Document;
}

export function rowOf(source: string, lines: string | string[] = source): Row {
  return { source, lines: [lines].flat() };
}

/** A row whose token line holds all that there is to draw. */
export function rowFromLine(line: string): Row {
  return rowOf(stripTokens(line), line);
}

export function wrappedRow(text: string, paper: Paper, style = unstyled): Row {
  const row = rowOf(text, []);
  pushWrapped(row.lines, text, paper, style);
  return row;
}

/** Lets a list be written with a condition before each entry that may be missing. */
export function present<T>(...entries: (T | null | undefined | false)[]): T[] {
  return entries.filter((entry): entry is T => entry !== null && entry !== undefined && entry !== false);
}

function rasterGroupOf({ groupId, rows, financial }: Group, lineIndex: number): RasterGroup {
  return {
    groupId,
    lineIndex,
    lineCount: rows.flatMap((row) => row.lines).length,
    sourceLines: rows.map((row) => row.source),
    sourceControlLines: rows.map((row) => row.lines[0] ?? ''),
    ...(rows.some((row) => row.layout) && { sourceLayouts: rows.map((row) => row.layout) }),
    ...(financial === 'rows' && { financialSourceLines: rows.map((row) => row.money === true) }),
    ...(financial && { financial: true }),
  };
}

/** A whole job, from initialising the printer to the cut. */
export function sheetOf(sections: readonly Section[]): Sheet {
  const sheet: Sheet = { lines: ['{INIT}'], rasterGroups: [], financialLineRanges: [] };
  for (const section of sections) {
    if (typeof section === 'string') sheet.lines.push(section);
    else if (section.rows.length > 0) {
      sheet.rasterGroups.push(rasterGroupOf(section, sheet.lines.length));
      for (const { lines, money } of section.rows) {
        if (money) sheet.financialLineRanges.push({ lineIndex: sheet.lines.length, lineCount: lines.length });
        sheet.lines.push(...lines);
      }
    }
  }
  sheet.lines.push('{CUT}');
  return sheet;
}

export function encodeSheet(sheet: Sheet, options: EncodingOptions, warnings: PrintWarning[] = []): EncodedSheet {
  const { useUnicode, cutMode, arabicShaping, columns, capabilities } = options;
  const { lines, financialLineRanges } = sheet;
  const data = buildEscPos(
    lines,
    useUnicode,
    { cutMode, arabicShaping, columns, capabilities, financialLineRanges },
    warnings,
  );
  return { ...sheet, data, warnings };
}
