/** Rows that carry money. An amount is never cut or wrapped: one that cannot fit its line stops the layout. */
import type { ThermalCapabilities } from '../escpos/capabilities.ts';
import {
  displayCellWidth,
  padToDisplayCells,
  truncateToDisplayCells,
  wrapLine,
  wrapToDisplayCells,
} from '../text/display-cells.ts';
import { cutLabel, isRasterBound, normalizeText, rightAlign, truncate } from './fitting.ts';
import type { MoneyFormat } from './money-text.ts';

export const QUANTITY_CELLS = 4;
/** In a narrower column, a name that does not fit would be a stack of letters. */
const LEAST_NAME_CELLS = 6;

/** The item table: a name column, the quantity, and an amount column. */
export interface ItemGrid {
  columns: number;
  nameLen: number;
  amtLen: number;
  money: MoneyFormat;
  capabilities?: ThermalCapabilities;
}

export interface PricedAddon {
  name: string;
  /** 0 for a free add-on. */
  price: number;
  quantity?: number;
}

/** Without the blanks of the currency prefix, also those between it and a minus sign. */
function normalizeFinancialValue(value: string): string {
  return value.trim().replace(/^-\s+/, '-');
}

export function assertFinancialValueFitsColumns(value: string, cols: number, field = 'financial value'): void {
  const compact = normalizeFinancialValue(value);
  const width = displayCellWidth(compact);
  if (width > cols) {
    throw new Error(`Receipt ${field} "${compact}" (${width} cells) overflows available line width (${cols} columns)`);
  }
}

/** `start`, followed by the first of the values that fits, aligned right; undefined when none fits. */
function besides(start: string, values: string[], cols: number): string | undefined {
  const room = cols - displayCellWidth(start);
  const value = values.find((candidate) => displayCellWidth(candidate) < room);
  return value === undefined ? undefined : start + rightAlign(value, room);
}

const alone = (value: string, cols: number) => padToDisplayCells(value, cols, 'right');

/** Wrapping collapses blanks, so a text that fits is left as it is. */
const wrapIfNeeded = (text: string, width: number) =>
  displayCellWidth(text) <= width ? [text] : wrapToDisplayCells(text, width);

export function itemNameWidth(cols: number, amtLen: number): number {
  return Math.max(1, cols - QUANTITY_CELLS - amtLen);
}

function itemAmountWidth(amounts: string[], cols: number): number {
  const widest = amounts.reduce((width, amount) => Math.max(width, displayCellWidth(amount) + 1), 10);
  return Math.min(widest, Math.max(1, cols - 5));
}

/** The grid whose amount column holds every amount of the given lines. */
export function itemGrid(
  lines: readonly { amount: number; addons: readonly { price: number }[] }[],
  { columns, money, capabilities }: Omit<ItemGrid, 'nameLen' | 'amtLen'>,
): ItemGrid {
  const amounts = lines.flatMap(({ amount, addons }) => [amount, ...addons.map(({ price }) => price).filter(Boolean)]);
  const amtLen = itemAmountWidth(amounts.map(money), columns);
  return { columns, money, capabilities, amtLen, nameLen: itemNameWidth(columns, amtLen) };
}

/** A quantity label that is too wide for its column first uses free space on the right, and only then moves left. */
export function itemTableHeaderRow(labels: Record<'item' | 'quantity' | 'amount', string>, grid: ItemGrid): string {
  const { nameLen, amtLen, capabilities } = grid;
  const fit = (label: string, length: number, atMost: number) =>
    truncateToDisplayCells(cutLabel(label, length, capabilities), atMost);
  const amount = fit(labels.amount, Math.max(1, amtLen - 1), amtLen);
  const amountStart = nameLen + QUANTITY_CELLS + amtLen - displayCellWidth(amount);
  const quantity = fit(labels.quantity, QUANTITY_CELLS, Math.max(1, amountStart - 2));
  const quantityStart = Math.min(nameLen, Math.max(1, amountStart - 1 - displayCellWidth(quantity)));
  const item = fit(labels.item, nameLen, quantityStart < nameLen ? quantityStart - 1 : nameLen);
  return padToDisplayCells(padToDisplayCells(item, quantityStart) + quantity, amountStart) + amount;
}

export function itemRows(item: { name: string; quantity: number; amount: number }, grid: ItemGrid): string[] {
  const { nameLen, columns } = grid;
  const name = normalizeText(item.name, grid.capabilities);
  const quantity = String(item.quantity);
  const amount = grid.money(item.amount);
  const compact = normalizeFinancialValue(amount);
  assertFinancialValueFitsColumns(quantity, columns, 'item quantity');
  assertFinancialValueFitsColumns(compact, columns, 'item amount');

  const withQuantity = (text: string, nameCells: number, quantityCells: number) =>
    padToDisplayCells(text, nameCells) + padToDisplayCells(quantity, quantityCells);
  if (nameLen >= 2 && quantity.length <= QUANTITY_CELLS) {
    const isAbove = nameLen < LEAST_NAME_CELLS && displayCellWidth(name) >= nameLen;
    const [first = '', ...rest] = isAbove ? [] : wrapIfNeeded(name, nameLen - 1);
    const inline = besides(withQuantity(first, nameLen, QUANTITY_CELLS), [amount, compact], columns);
    if (inline) return [...(isAbove ? wrapIfNeeded(name, columns) : []), inline, ...rest];
  }
  const quantityCells = Math.max(QUANTITY_CELLS, quantity.length + 1);
  const nameCells = columns - quantityCells;
  if (nameCells >= 2) {
    const [first = '', ...rest] = wrapIfNeeded(name, nameCells - 1);
    return [withQuantity(first, nameCells, quantityCells), ...rest, alone(compact, columns)];
  }
  const figures = besides(quantity, [compact], columns) ?? [alone(quantity, columns), alone(compact, columns)];
  return wrapToDisplayCells(name, columns).concat(figures);
}

export function quantitySuffix(quantity = 1): string {
  return quantity > 1 ? ` x${quantity}` : '';
}

export function addonLabel({ name, quantity }: Omit<PricedAddon, 'price'>): string {
  return `  + ${name}${quantitySuffix(quantity)}`;
}

export function addonRows(addon: PricedAddon, grid: ItemGrid): string[] {
  const { nameLen, columns } = grid;
  const label = addonLabel({ ...addon, name: normalizeText(addon.name, grid.capabilities) });
  if (!addon.price) return wrapToDisplayCells(label, columns).map((line) => padToDisplayCells(line, columns));

  const price = grid.money(addon.price);
  const compact = normalizeFinancialValue(price);
  assertFinancialValueFitsColumns(compact, columns, 'addon price');
  if (displayCellWidth(label) <= nameLen || (nameLen >= 6 && nameLen <= columns - 4)) {
    const [first = '', ...rest] = wrapIfNeeded(label, nameLen);
    const onGrid = besides(padToDisplayCells(first, nameLen), [price, compact], columns);
    if (onGrid) return [onGrid, ...rest.map((line) => `    ${line}`)];
  }
  const inline = besides(label, [price, compact], columns);
  return inline ? [inline] : [...wrapToDisplayCells(label, columns), alone(compact, columns)];
}

/** The label on the left and the value on the right, or on a line of its own when the two do not fit. */
export function financialRows(
  label: string,
  value: string,
  cols: number,
  capabilities?: ThermalCapabilities,
): string[] {
  const trimmed = value.trimStart();
  const compact = normalizeFinancialValue(value);
  assertFinancialValueFitsColumns(compact, cols, 'financial amount');
  const text = normalizeText(label, capabilities);
  const inline = besides(text, [value, trimmed, compact], cols);
  if (inline) return [inline];
  const labelLines = isRasterBound(label, capabilities) ? [text] : wrapLine(text, cols);
  return [...labelLines, alone(displayCellWidth(trimmed) <= cols ? trimmed : compact, cols)];
}

/** "@12.5%"; empty without a rate. */
export function rateToken(rate: number | string | null | undefined): string {
  const text = String(rate ?? '').trim();
  return text && `@${text}%`;
}

/** When the row is too long, the title is cut and not the rate: the rate must print whole, like the amount. */
export function taxBreakdownRows(
  title: string,
  rate: number | string | null,
  value: string,
  cols: number,
  capabilities?: ThermalCapabilities,
): string[] {
  const token = rateToken(rate);
  assertFinancialValueFitsColumns(token, cols, 'tax rate');
  const suffix = token && ` ${token}`;
  const row = (label: string) => financialRows(label, value, cols, capabilities);
  const titleWidth = displayCellWidth(normalizeText(title, capabilities));
  const stackedBudget = cols - 1 - displayCellWidth(suffix);
  const inlineBudget = stackedBudget - displayCellWidth(value.trimStart());
  if (titleWidth <= inlineBudget) return row(title + suffix);

  const wholeLine = Math.max(1, cols - 1);
  if (!token) {
    return row(
      truncate(title, inlineBudget >= 1 ? Math.min(Math.max(1, cols - 12), inlineBudget) : wholeLine, capabilities),
    );
  }
  const budget = [inlineBudget, stackedBudget].find((cells) => cells >= Math.min(titleWidth, 6));
  if (budget !== undefined) return row(truncate(title, budget, capabilities) + suffix);
  return [truncate(title, wholeLine, capabilities), ...row(token)];
}
