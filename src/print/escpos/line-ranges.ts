/** A run of token lines, counted from 0. */
export interface LineRange {
  lineIndex: number;
  lineCount: number;
}

function isWholeRange({ lineIndex, lineCount }: LineRange): boolean {
  return Number.isSafeInteger(lineIndex) && Number.isSafeInteger(lineCount);
}

export function liesWithin(range: LineRange, documentLength: number): boolean {
  const { lineIndex, lineCount } = range;
  return isWholeRange(range) && lineIndex >= 0 && lineCount >= 1 && lineIndex + lineCount <= documentLength;
}

export function overlap(a: LineRange, b: LineRange): boolean {
  return a.lineIndex < b.lineIndex + b.lineCount && b.lineIndex < a.lineIndex + a.lineCount;
}

export function coversLine(ranges: readonly LineRange[], lineIndex: number): boolean {
  return ranges.some(
    (range) => isWholeRange(range) && overlap(range, { lineIndex, lineCount: 1 }) && range.lineCount > 0,
  );
}
