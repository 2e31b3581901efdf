/** Choosing among a pack template's layouts for different paper widths, and squeezing one for extra-large text. */
import { type Fields, fieldsOf, isRecord } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { layoutColumnsForTextSize, type PrinterTextSize, physicalColumnsForTextSize } from '../text/text-size.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { recordsOf } from './order-records.ts';
import { cellCount, isPluginItemColumn, lineLimit, pluginLineGap } from './pack-columns.ts';

/**
 * A layout and the paper width it was designed for. An empty layout makes the item table fall back
 * to its default columns.
 */
export interface TemplateWidthProfile {
  columns: number;
  layout: Fields;
}

/**
 * Working state of one column during a reflow. `width` is changed in place by growing or
 * shrinking, while `declaredWidth` stays as the pack gave it.
 */
interface ReflowColumn {
  declared: Fields;
  declaredWidth: number;
  width: number;
}

/** How wide each kind of figure may grow again, in the order in which spare cells are handed out. */
const MONEY_COLUMN_CAPS = [
  ['amount', 9],
  ['rate', 7],
  ['quantity', 4],
  ['taxRate', 4],
] as const;

/** Which columns shrink, in order, and to what width, when even their minimum widths do not fit. The amount is last. */
const SHRINK_RULES: readonly [gives: (column: Fields) => boolean, minimum: number][] = [
  [isPluginItemColumn, 4],
  [({ key }) => key === 'quantity', 2],
  [({ key }) => key === 'rate' || key === 'taxRate', 4],
  [({ key }) => key !== 'amount', 1],
  [() => true, 1],
];

/** Narrowest first. */
function collectTemplateWidthProfiles(payload: Fields): TemplateWidthProfile[] {
  // An unreadable width becomes 0 here, so the range check below removes that profile together
  // with those outside 32 to 48.
  return recordsOf(payload.widthProfiles)
    .map((profile) => ({ columns: cellCount(profile.columns) ?? 0, layout: fieldsOf(profile.layout) }))
    .filter(({ columns }) => columns >= 32 && columns <= 48)
    .sort((a, b) => a.columns - b.columns);
}

/** The widest profile that fits the paper. A wider one is never squeezed: the default columns print instead. */
function selectTemplateWidthProfile(
  payload: Fields,
  physicalColumns: number,
  warnings: PrintWarning[],
): TemplateWidthProfile {
  const fitting = collectTemplateWidthProfiles(payload).filter(({ columns }) => columns <= physicalColumns);
  // The list is sorted, so its last entry has the greatest width. Searching for that width from
  // the front picks the profile declared first when several share it.
  const widest = fitting.find(({ columns }) => columns === fitting.at(-1)?.columns);
  if (widest) return widest;
  warnings.push({
    field: 'bill_template_width',
    text: String(physicalColumns),
    message: `Template has no ${physicalColumns}-column profile; rendered with the printer width instead of squeezing a wider profile.`,
  });
  return { columns: physicalColumns, layout: {} };
}

export function selectTemplateRenderProfile(
  payload: Fields,
  layoutColumns: number,
  textSize: PrinterTextSize,
  warnings: PrintWarning[],
): TemplateWidthProfile {
  // The profile is chosen by the paper's physical width, and its width is then converted for the
  // text size. The layout is reflowed just when that leaves fewer columns than it was designed
  // for.
  const profile = selectTemplateWidthProfile(payload, physicalColumnsForTextSize(layoutColumns, textSize), warnings);
  const columns = layoutColumnsForTextSize(profile.columns, textSize);
  return columns < profile.columns ? { columns, layout: reflowTemplateLayout(profile.layout, columns) } : profile;
}

function reflowTemplateLayout(layout: Fields, target: number): Fields {
  return isRecord(layout.lineItems)
    ? { ...layout, lineItems: reflowPluginLineItems(layout.lineItems, target) }
    : layout;
}

/**
 * The width from which a reflow starts, never above the declared one: an amount declared as 10
 * starts at 6, a quantity declared as 2 stays at 2.
 */
function compactPluginColumnFloor(key: unknown, width: number): number {
  return Math.min(width, key === 'quantity' ? 3 : key === 'taxRate' ? 4 : 6);
}

/**
 * Hands out spare cells until the widths add up to `available`. With 22 available, an item
 * (declared 20), quantity (4) and amount (10) start at 6, 3 and 6. The item rises to its cap of
 * 10, the amount takes the last 3 cells to reach 9, and the quantity stays at 3.
 */
function growColumns(columns: ReflowColumn[], available: number): void {
  const spare = () => available - sumOf(columns, ({ width }) => width);
  const raise = (column: ReflowColumn | undefined, cap: number) => {
    // The outer maximum matters when a column already exceeds its cap: without it, raising would
    // shrink the column.
    if (column) column.width += Math.max(0, Math.min(spare(), Math.min(cap, column.declaredWidth) - column.width));
  };
  const item = columns.find(({ declared }) => isPluginItemColumn(declared));
  raise(item, Math.ceil(available * 0.45));
  for (const [key, cap] of MONEY_COLUMN_CAPS) {
    const column = columns.find(({ declared }) => declared.key === key);
    raise(column, cap);
  }
  // What remains goes to the item, or to the first column if there is none, even past its cap or
  // declared width, so that the row is filled.
  const taker = item ?? columns[0];
  if (taker) taker.width += spare();
}

/**
 * Takes cells away rule by rule until the excess is gone. With 20 available, item 6, quantity 3,
 * rate 6, tax rate 4 and amount 6 are 5 too wide: the item gives 2, the quantity 1 and the rate 2,
 * and the amount is untouched.
 */
function shrinkColumns(columns: ReflowColumn[], available: number): void {
  for (const [gives, minimum] of SHRINK_RULES) {
    for (const column of columns.filter(({ declared }) => gives(declared))) {
      // Measured again for each column, because the one before may already have removed the
      // excess.
      const excess = sumOf(columns, ({ width }) => width) - available;
      column.width -= Math.max(0, Math.min(excess, column.width - minimum));
    }
  }
}

/** A wrapping name that lost width gets more lines, so that it keeps room for the same text. */
function resized({ declared, declaredWidth, width }: ReflowColumn): Fields {
  const maxLines = lineLimit(declared);
  // A name declared 20 wide with 2 lines that is now 9 wide gets 5 lines, from 40 / 9 rounded up.
  const wrapsNarrower = isPluginItemColumn(declared) && declared.wrap === true && width < declaredWidth;
  return {
    ...declared,
    width,
    ...(wrapsNarrower && maxLines && { maxLines: Math.ceil((maxLines * declaredWidth) / width) }),
  };
}

/** Exported for tests. */
export function reflowPluginLineItems(lineItems: Fields, target: number): Fields {
  const columns = recordsOf(lineItems.columns).flatMap((declared): ReflowColumn[] => {
    const declaredWidth = cellCount(declared.width);
    if (!declared.key || !declaredWidth) return [];
    return [{ declared, declaredWidth, width: compactPluginColumnFloor(declared.key, declaredWidth) }];
  });
  const gaps = columns.length - 1;
  const declaredGap = pluginLineGap(lineItems);
  // The empty list has to be caught first, since `gaps` is then -1. A table that already fits is
  // returned untouched, with its own gap.
  if (columns.length === 0 || sumOf(columns, (column) => column.declaredWidth) + declaredGap * gaps <= target)
    return lineItems;

  // A squeezed table keeps at most one blank between columns, and none if the pack declared none
  // or there are fewer than two cells per column.
  const gap = gaps === 0 || declaredGap === 0 || target < 2 * columns.length ? 0 : 1;
  // At least one cell per column, which is the lowest width the last shrink rule can reach.
  const available = Math.max(columns.length, target - gap * gaps);
  if (sumOf(columns, ({ width }) => width) < available) growColumns(columns, available);
  else shrinkColumns(columns, available);
  // The new gap must go out with the new widths, because `pluginLineGap` reads it again when the
  // rows are composed.
  return { ...lineItems, columns: columns.map(resized), gap };
}
