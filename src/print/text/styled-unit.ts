/*
 * Turns a unit's text, or its label in one or two languages, into lines for the width of the
 * context. The label helpers decide between one line and two, the cell helpers measure and wrap
 * them, and what had to be given up comes back as warnings beside the lines.
 */
import { type BilingualLabel, bilingualLabelLines, selectBilingualFit } from './bilingual-labels.ts';
import { displayCellWidth, wrapToDisplayCells } from './display-cells.ts';
import type { PrintWarning } from './warnings.ts';

export interface StyledUnit {
  /** Names the unit in warnings. */
  field: string;
  text?: string;
  /**
   * Wins over `text` for the lines, although a warning quotes `text` when both are set.
   */
  label?: BilingualLabel;
  widthMultiplier?: 1 | 2;
  financial?: boolean;
}

export interface LayoutContext {
  logicalColumns: number;
}

export interface StyledUnitLayout {
  readonly lines: readonly string[];
  /** The multiplier that was really used. */
  readonly widthMultiplier: 1 | 2;
  readonly warnings: readonly PrintWarning[];
}

/** Lays a label out whole: double width is given up before the text is wrapped, and nothing is ever cut. */
export function layoutStyledUnit(unit: StyledUnit, context: LayoutContext): StyledUnitLayout {
  const columns = Math.max(1, Math.floor(context.logicalColumns));
  const requested = unit.widthMultiplier ?? 1;
  const styleColumns = Math.max(1, Math.floor(columns / requested));
  const label = unit.label ?? { primary: unit.text ?? '' };
  // The fit is chosen at the requested width. Two texts of 8 cells need 18 inline, more than the
  // 16 double-width columns of a 32-column line, so they are stacked and stay double.
  const variants = bilingualLabelLines(label, selectBilingualFit(label, styleColumns));
  const longest = Math.max(...variants.map(displayCellWidth));
  const downgraded = requested === 2 && longest > styleColumns;
  const lines = variants.flatMap((variant) => wrapToDisplayCells(variant, downgraded ? columns : styleColumns));

  const messages: string[] = [];
  if (downgraded) {
    messages.push(
      longest <= columns
        ? 'Double-width style was downgraded so the complete text remains printable.'
        : 'Double-width style was downgraded and the complete text was wrapped.',
    );
  }
  // Counted against the variants, because a stacked pair has two lines without any wrapping.
  if (lines.length > variants.length) messages.push('Text was wrapped to the printer width without truncation.');

  const text = unit.text ?? label.primary;
  const kind = unit.financial ? 'financial' : 'line';
  return {
    lines,
    widthMultiplier: downgraded ? 1 : requested,
    warnings: messages.map((message) => ({ field: unit.field, text, message, kind })),
  };
}
