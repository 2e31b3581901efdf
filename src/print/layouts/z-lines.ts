import { isThermalTextRepresentable, type ThermalCapabilities, textAsSent } from '../escpos/capabilities.ts';
import { type BilingualLabel, mapLabel } from '../text/bilingual-labels.ts';
import { displayCellWidth, padToDisplayCells, wrapToDisplayCells } from '../text/display-cells.ts';
import { layoutStyledUnit } from '../text/styled-unit.ts';
import { bold, centered, safePrinterText } from '../text/tokens.ts';
import { rightAlign } from './fitting.ts';

export const financial = (line: string) => `{FINANCIAL}${line}`;
export const withZPrefix = (label: BilingualLabel, prefix: string) => mapLabel(label, (text) => prefix + text);
export const withZSuffix = (label: BilingualLabel, suffix: string) => mapLabel(label, (text) => text + suffix);

/** The kinds of line on a Z report. It has no raster pass, so every text is measured as the printer will be sent it. */
export class ZLines {
  constructor(
    readonly columns: number,
    readonly capabilities: ThermalCapabilities,
  ) {}

  /** One typographic sign must not cost a whole line. */
  native(text: string): string {
    const sent = textAsSent(safePrinterText(text), this.capabilities);
    return isThermalTextRepresentable(sent, this.capabilities) ? sent : sent.replaceAll('×', 'x').replaceAll('—', '-');
  }

  text(label: BilingualLabel, width = this.columns): readonly string[] {
    const unit = { field: 'Z report label', label: mapLabel(label, (text) => this.native(text)) };
    return layoutStyledUnit(unit, { logicalColumns: width }).lines;
  }

  heading(label: BilingualLabel): string[] {
    return this.text(label).map(bold);
  }

  indented(label: BilingualLabel): string[] {
    return this.text(label, this.columns - 2).map((line) => `  ${line}`);
  }

  labelValue(label: BilingualLabel, value: string): string[] {
    return this.withValue(this.text(label), this.native(value));
  }

  /** One entry of a list: indented, and always financial. */
  row(label: BilingualLabel, value: string): string[] {
    return this.withValue(this.indented(label), value).map(financial);
  }

  /** A bold heading with its amount on the next line. */
  total(label: BilingualLabel, amount: string, style = bold): string[] {
    return [...this.heading(label), style(this.flushRight(amount))].map(financial);
  }

  /** The verdict, or the day's profit. */
  outcome(label: BilingualLabel): string[] {
    return this.heading(label).map((line) => centered(financial(line)));
  }

  private withValue(labelLines: readonly string[], value: string): string[] {
    const [label = '', ...more] = labelLines;
    const room = this.columns - displayCellWidth(label);
    if (more.length === 0 && displayCellWidth(value) < room) return [label + rightAlign(value, room)];
    return [...labelLines, ...wrapToDisplayCells(value, this.columns).map((piece) => this.flushRight(piece))];
  }

  private flushRight(value: string): string {
    return padToDisplayCells(value.trimStart(), this.columns, 'right');
  }
}
