/** The rows of a Z report. Each is laid out as text, and is drawn whole where the printer lacks one of its characters. */
import {
  GENERIC_THERMAL_CAPABILITIES,
  isThermalTextRepresentable,
  type ThermalCapabilities,
  textAsSent,
} from '../escpos/capabilities.ts';
import { type BilingualLabel, bilingualLabelLines, mapLabel, selectBilingualFit } from '../text/bilingual-labels.ts';
import { displayCellWidth, padToDisplayCells, wrapToDisplayCells } from '../text/display-cells.ts';
import { bold, centered, safePrinterText } from '../text/tokens.ts';
import { keepingAmountsWhole, rightAlign, unstyled, withAmountBlanks } from './fitting.ts';
import { summaryLayout } from './receipt-rows.ts';
import { type Row, rowOf, type Section } from './sheet.ts';

export interface ZContext {
  columns: number;
  capabilities: ThermalCapabilities;
}

const FINANCIAL = '{FINANCIAL}';
const marked = (financial: boolean) => (line: string) => (financial ? FINANCIAL + line : line);
const asMoney = marked(true);

export const literalZLabel = (text: string): BilingualLabel => ({ primary: text });
export const withZPrefix = (label: BilingualLabel, prefix: string) => mapLabel(label, (text) => prefix + text);
export const withZSuffix = (label: BilingualLabel, suffix: string) => mapLabel(label, (text) => text + suffix);

export function zLayoutContext(columns: number, capabilities = GENERIC_THERMAL_CAPABILITIES): ZContext {
  return { columns, capabilities };
}

/** Replaces "×" and "—" with ASCII where needed, so that one such sign does not make a whole line unprintable. */
export function nativeZText(text: string, { capabilities }: ZContext): string {
  const sent = textAsSent(safePrinterText(text), capabilities);
  return isThermalTextRepresentable(sent, capabilities) ? sent : sent.replaceAll('×', 'x').replaceAll('—', '-');
}

/**
 * One row, not yet wrapped, for each text of the label that has a line of its own. An image shows the text as it is written;
 * but what prints is left as it is sent, or a row would be drawn for a mere "€" or "×".
 */
export function zLabelRows(label: BilingualLabel, context: ZContext): Row[] {
  const sent = mapLabel(label, (text) => nativeZText(text, context));
  const fit = selectBilingualFit(sent, context.columns);
  const written = bilingualLabelLines(mapLabel(label, safePrinterText), fit);
  return bilingualLabelLines(sent, fit).map((text, i) => {
    const prints = isThermalTextRepresentable(text, context.capabilities);
    return rowOf(prints ? text : (written[i] ?? text), text);
  });
}

export function zLaidOutLabel(label: BilingualLabel, context: ZContext): Row[] {
  const wrap = (text: string) => wrapToDisplayCells(keepingAmountsWhole(text), context.columns).map(withAmountBlanks);
  return zLabelRows(label, context).map((row) => ({ ...row, lines: row.lines.flatMap(wrap) }));
}

/** Each row is a group of its own, so that only those which need it are drawn. */
export function pushZRows(sections: Section[], rows: readonly Row[], style = unstyled): void {
  for (const row of rows) {
    const lines = row.lines.map(style);
    const financial = lines.some((line) => line.includes(FINANCIAL)) || undefined;
    sections.push({ groupId: `z-report-${sections.length}`, rows: [{ ...row, lines }], financial });
  }
}

export function pushZReportHeading(
  sections: Section[],
  label: BilingualLabel,
  context: ZContext,
  financial = false,
): void {
  pushZRows(sections, zLaidOutLabel(label, context), (line) => marked(financial)(bold(line)));
}

export function pushZReportEmpty(sections: Section[], label: BilingualLabel, context: ZContext): void {
  pushZRows(sections, indented(label, context));
}

export function pushZReportLabelValue(
  sections: Section[],
  label: BilingualLabel,
  value: string,
  context: ZContext,
  financial = false,
): void {
  pushZRows(
    sections,
    withValue(zLaidOutLabel(label, context), nativeZText(value, context), context),
    marked(financial),
  );
}

export function pushZReportTextValue(
  sections: Section[],
  label: BilingualLabel,
  value: string,
  context: ZContext,
): void {
  pushZRows(sections, zLaidOutLabel(withZSuffix(label, ` ${value}`), context));
}

/** One entry of a list: indented, and always financial. */
export function pushZReportRow(sections: Section[], label: BilingualLabel, value: string, context: ZContext): void {
  pushZRows(sections, withValue(indented(label, context), value, context), asMoney);
}

/** A bold heading with its amount on the next line. */
export function pushZReportTotal(
  sections: Section[],
  label: BilingualLabel,
  amount: string,
  context: ZContext,
  style = bold,
): void {
  pushZReportHeading(sections, label, context, true);
  pushZRows(sections, [rowOf(amount.trim(), flushRight(amount, context))], (line) => asMoney(style(line)));
}

/** The result of the cash count, or the day's profit. */
export function pushZReportOutcome(sections: Section[], label: BilingualLabel, context: ZContext): void {
  pushZRows(sections, zLaidOutLabel(label, context), (line) => centered(asMoney(bold(line))));
}

function indented(label: BilingualLabel, context: ZContext): Row[] {
  const indent = (line: string) => `  ${line}`;
  return zLaidOutLabel(label, { ...context, columns: context.columns - 2 }).map(({ source, lines }) =>
    rowOf(indent(source), lines.map(indent)),
  );
}

/** The value stands beside a label of one line, and otherwise below it. An image of the row keeps it at the right edge. */
function withValue(labelRows: readonly Row[], value: string, context: ZContext): Row[] {
  const last = labelRows.at(-1) ?? rowOf('');
  const [label = '', ...more] = labelRows.flatMap(({ lines }) => lines);
  const room = context.columns - displayCellWidth(label);
  const isBeside = more.length === 0 && displayCellWidth(value) < room;
  const below = wrapToDisplayCells(value, context.columns).map((piece) => flushRight(piece, context));
  return labelRows.with(-1, {
    source: `${last.source} ${value.trimStart()}`,
    lines: isBeside ? [label + rightAlign(value, room)] : [...last.lines, ...below],
    layout: summaryLayout(last.source, value),
  });
}

function flushRight(value: string, { columns }: ZContext): string {
  return padToDisplayCells(value.trimStart(), columns, 'right');
}
