/** The texts of a label: in the first print language and, when there is one, in the second. */
export interface BilingualLabel {
  readonly primary: string;
  readonly secondary?: string | undefined;
}

export type BilingualFit = 'inline' | 'stacked';

const INLINE_SEPARATOR_COLUMNS = 2;

/** In UTF-16 code units: it only chooses the fit, and the wrap that follows measures real cells. */
function labelWidth(text: unknown): number {
  return typeof text === 'string' ? text.length : 0;
}

export function selectBilingualFit({ primary, secondary }: BilingualLabel, columns: number): BilingualFit {
  if (!secondary) return 'inline';
  const inlineWidth = labelWidth(primary) + INLINE_SEPARATOR_COLUMNS + labelWidth(secondary);
  return Number.isFinite(columns) && inlineWidth <= columns ? 'inline' : 'stacked';
}

export function bilingualLabelLines({ primary, secondary }: BilingualLabel, fit: BilingualFit): string[] {
  if (!secondary) return [primary];
  return fit === 'inline' ? [primary + ' '.repeat(INLINE_SEPARATOR_COLUMNS) + secondary] : [primary, secondary];
}

/** The same change made to each language's text. */
export function mapLabel({ primary, secondary }: BilingualLabel, change: (text: string) => string): BilingualLabel {
  return secondary ? { primary: change(primary), secondary: change(secondary) } : { primary: change(primary) };
}
