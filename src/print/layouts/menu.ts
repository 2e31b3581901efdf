/*
 * Lays out a finished menu document as a printable sheet and encodes it. The business name, title
 * and print time come first, then each section with its products, and at the end the item count
 * and the closing lines. Every product is a group of its own, whose first line joins name and
 * price with dots. Layout and encoding share one `paper`, so both work from the same columns and
 * capabilities.
 */
import { GENERIC_THERMAL_CAPABILITIES } from '../escpos/capabilities.ts';
import { printLabel } from '../labels/catalogue.ts';
import { displayCellWidth } from '../text/display-cells.ts';
import { bold, centered, doubleHeight } from '../text/tokens.ts';
import { isRasterBound, type Paper, truncateShapedLine, wrapKeepingAmounts } from './fitting.ts';
import type { MenuDocument, MenuRow } from './menu-document.ts';
import { plainBlanks } from './money-text.ts';
import { summaryLayout } from './receipt-rows.ts';
import { type EncodedSheet, type EncodingOptions, encodeSheet, type Row, rowOf, sheetOf } from './sheet.ts';

export function renderMenuViaDocument(
  menu: MenuDocument,
  options: EncodingOptions & { language?: string },
): Pick<EncodedSheet, 'data' | 'warnings' | 'lines' | 'rasterGroups'> {
  const { language, capabilities = GENERIC_THERMAL_CAPABILITIES } = options;
  // The default capabilities are written back, because the wrapping here and `encodeSheet` must
  // judge alike which texts become images.
  const paper = { ...options, capabilities };
  const sheet = sheetOf([
    ...wrapKeepingAmounts(menu.businessName.text, paper).map(centered),
    centered(doubleHeight(bold(printLabel(language, 'print.menu.title')))),
    centered(truncateShapedLine(plainBlanks(menu.printedAt), paper)),
    '',
    ...menu.sections.flatMap(({ name, products }, section) => [
      ...(name ? [bold(truncateShapedLine(`--- ${name.text} ---`, paper))] : []),
      ...products.map((row, index) => ({ groupId: `menu-${section}-${index}`, rows: productRows(row, paper) })),
      '',
    ]),
    ...wrapKeepingAmounts(`${printLabel(language, 'print.menu.totalItems')}: ${menu.itemCount}`, paper).map(centered),
    '{CENTER}Powered by Harbrin{/CENTER}',
    '{FEED}',
  ]);
  const { data, warnings, lines, rasterGroups } = encodeSheet(sheet, paper);
  return { data, warnings, lines, rasterGroups };
}

/** The dots are counted here only for the printer's own font. For an image the painter counts them. */
function productRows(product: MenuRow, paper: Paper): Row[] {
  // Two cells are kept for the indent that continuation lines and details get.
  const indented = paper.columns - 2;
  const wrap = (text: string, columns: number) => wrapKeepingAmounts(text, { ...paper, columns });
  const indent = (line: string) => `  ${truncateShapedLine(line, paper, indented)}`;
  const name = plainBlanks(product.name.text);
  const price = truncateShapedLine(plainBlanks(product.price), paper, indented);
  const room = paper.columns - displayCellWidth(price);
  // One cell less than the room left by the price, so a name that fits is followed by at least one
  // dot. On 32 columns a price of 5 cells leaves 27, the name wraps at 26, and "Tea" gets 24 dots:
  // 3 + 24 + 5 = 32.
  const [first = '', ...rest] = wrap(name, room - 1);
  // The floor of 0 matters because `repeat` throws on a negative count.
  const priceLine = first + '.'.repeat(Math.max(0, room - displayCellWidth(first))) + price;
  // Carries name and price as separate parts for a row drawn as an image, where the dots counted
  // above do not apply.
  const layout = { ...summaryLayout(name, price), dotLeader: true };
  return [
    { ...rowOf(`${name} ${price}`, [priceLine, ...rest.map(indent)]), layout },
    ...product.details.map(({ text }) => {
      const plain = plainBlanks(text);
      // In an image the no-break blanks keep an amount whole, and in order beside Arabic.
      return rowOf(`  ${isRasterBound(plain, paper.capabilities) ? text : plain}`, wrap(plain, indented).map(indent));
    }),
  ];
}
