import { GENERIC_THERMAL_CAPABILITIES } from '../escpos/capabilities.ts';
import { printLabel } from '../labels/catalogue.ts';
import { displayCellWidth, wrapToDisplayCells } from '../text/display-cells.ts';
import { bold, centered, doubleHeight } from '../text/tokens.ts';
import { normalizeText, type Paper, truncateShapedLine } from './fitting.ts';
import type { MenuDocument, MenuRow } from './menu-document.ts';
import { plainBlanks } from './money-text.ts';
import { type EncodedSheet, type EncodingOptions, encodeSheet, sheetOf } from './sheet.ts';

/** The menu records no raster groups: its lines are drawn one by one, so they are wrapped here even in other scripts. */
export function renderMenuViaDocument(
  menu: MenuDocument,
  options: EncodingOptions & { language?: string },
): Pick<EncodedSheet, 'data' | 'warnings' | 'lines'> {
  const { language, capabilities = GENERIC_THERMAL_CAPABILITIES } = options;
  const paper = { ...options, capabilities };
  const sheet = sheetOf([
    ...wrap(menu.businessName.text, paper.columns, paper).map(centered),
    centered(doubleHeight(bold(printLabel(language, 'print.menu.title')))),
    centered(truncateShapedLine(plainBlanks(menu.printedAt), paper)),
    '',
    ...menu.sections.flatMap(({ name, products }) => [
      ...(name ? [bold(truncateShapedLine(`--- ${name.text} ---`, paper))] : []),
      ...products.flatMap((row) => productLines(row, paper)),
      '',
    ]),
    ...wrap(`${printLabel(language, 'print.menu.totalItems')}: ${menu.itemCount}`, paper.columns, paper).map(centered),
    '{CENTER}Powered by Harbrin{/CENTER}',
    '{FEED}',
  ]);
  const { data, warnings, lines } = encodeSheet(sheet, paper);
  return { data, warnings, lines };
}

function wrap(text: string, width: number, { capabilities }: Paper): string[] {
  return wrapToDisplayCells(normalizeText(text, capabilities), width);
}

function productLines({ name, price, details }: MenuRow, paper: Paper): string[] {
  const indented = paper.columns - 2;
  const shownPrice = truncateShapedLine(plainBlanks(price), paper, indented);
  const room = paper.columns - displayCellWidth(shownPrice);
  const [first = '', ...rest] = wrap(name.text, room - 1, paper);
  const continuation = [...rest, ...details.flatMap((detail) => wrap(detail.text, indented, paper))];
  return [
    first + '.'.repeat(Math.max(0, room - displayCellWidth(first))) + shownPrice,
    ...continuation.map((line) => `  ${truncateShapedLine(line, paper, indented)}`),
  ];
}
