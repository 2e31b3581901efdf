/** The kinds of line on a Z report. It has no raster pass, so every text is measured as it is sent to the printer. */
import {
  GENERIC_THERMAL_CAPABILITIES,
  isThermalTextRepresentable,
  type ThermalCapabilities,
  textAsSent,
} from '../escpos/capabilities.ts';
import { type BilingualLabel, mapLabel } from '../text/bilingual-labels.ts';
import { displayCellWidth, padToDisplayCells, wrapToDisplayCells } from '../text/display-cells.ts';
import { layoutStyledUnit } from '../text/styled-unit.ts';
import { bold, centered, safePrinterText } from '../text/tokens.ts';
import { keepingAmountsWhole, rightAlign, withAmountBlanks } from './fitting.ts';

export interface ZContext {
  columns: number;
  capabilities: ThermalCapabilities;
}

const marked = (financial: boolean) => (line: string) => (financial ? `{FINANCIAL}${line}` : line);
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

export function zLaidOutLabel(label: BilingualLabel, context: ZContext, field = 'Z report label'): string[] {
  const sent = mapLabel(label, (text) => keepingAmountsWhole(nativeZText(text, context)));
  return layoutStyledUnit({ field, label: sent }, { logicalColumns: context.columns }).lines.map(withAmountBlanks);
}

export function pushZReportHeading(lines: string[], label: BilingualLabel, context: ZContext, financial = false): void {
  lines.push(...zLaidOutLabel(label, context, 'Z report section').map(bold).map(marked(financial)));
}

export function pushZReportEmpty(lines: string[], label: BilingualLabel, context: ZContext): void {
  lines.push(...indented(label, context));
}

export function pushZReportLabelValue(
  lines: string[],
  label: BilingualLabel,
  value: string,
  context: ZContext,
  financial = false,
): void {
  lines.push(...withValue(zLaidOutLabel(label, context), nativeZText(value, context), context).map(marked(financial)));
}

export function pushZReportTextValue(lines: string[], label: BilingualLabel, value: string, context: ZContext): void {
  lines.push(...zLaidOutLabel(withZSuffix(label, ` ${value}`), context));
}

/** One entry of a list: indented, and always financial. */
export function pushZReportRow(lines: string[], label: BilingualLabel, value: string, context: ZContext): void {
  lines.push(...withValue(indented(label, context), value, context).map(asMoney));
}

/** A bold heading with its amount on the next line. */
export function pushZReportTotal(
  lines: string[],
  label: BilingualLabel,
  amount: string,
  context: ZContext,
  style = bold,
): void {
  pushZReportHeading(lines, label, context, true);
  lines.push(asMoney(style(flushRight(amount, context))));
}

/** The result of the cash count, or the day's profit. */
export function pushZReportOutcome(lines: string[], label: BilingualLabel, context: ZContext): void {
  lines.push(...zLaidOutLabel(label, context).map((line) => centered(asMoney(bold(line)))));
}

function indented(label: BilingualLabel, context: ZContext): string[] {
  return zLaidOutLabel(label, { ...context, columns: context.columns - 2 }).map((line) => `  ${line}`);
}

function withValue(labelLines: readonly string[], value: string, context: ZContext): string[] {
  const [label = '', ...more] = labelLines;
  const room = context.columns - displayCellWidth(label);
  if (more.length === 0 && displayCellWidth(value) < room) return [label + rightAlign(value, room)];
  return [...labelLines, ...wrapToDisplayCells(value, context.columns).map((piece) => flushRight(piece, context))];
}

function flushRight(value: string, { columns }: ZContext): string {
  return padToDisplayCells(value.trimStart(), columns, 'right');
}
