/** Reads stored orders and lines, and decodes them into the form in which they leave the register. */
import type { CustomerRow } from '../../db/rows/customers.ts';
import type { OrderItemAddonRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { fieldsOf, isList, parseJson, toNumber, toText } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { readLineHistory } from './audit.ts';

const MAX_REPLACEMENT_CHAIN = 100;

type ItemJsonColumn = 'variant_selection' | 'modifier_selection' | 'tax_breakdown' | 'tax_snapshot' | 'recipe_snapshot';
type DocumentJsonColumns = { tax_breakdown?: unknown; tax_snapshot?: unknown; payment_details?: unknown };

export type ParsedItem<Row> = Omit<Row, ItemJsonColumn> & Record<ItemJsonColumn, unknown>;

/** An order or a bill with its JSON columns decoded. `charges_breakdown` stays text. */
export type ParsedRow<Row> = Omit<Row, keyof DocumentJsonColumns> & DocumentJsonColumns;

interface LineExtras {
  addons: { id: string | null; name: string; price: Major; quantity: number }[];
  edit_version: number;
  superseded?: true;
  /** On a replacement line: the id of the line whose place it takes. */
  display_order?: number;
}

export type OrderLine = ParsedItem<OrderItemRow> & LineExtras;
export type OrderWithItems = ParsedRow<OrderRow> & { items: OrderLine[] };

/** An id may be the text of a path parameter. */
export function findOrder(id: number | string): OrderRow | undefined {
  return sql<OrderRow>('SELECT * FROM orders WHERE id = ?').get(id);
}

export function requireOrder(id: number | string): OrderRow {
  return findOrder(id) ?? refuse(404, 'Order not found');
}

export function findOrderItem(orderId: number | string, itemId: number | string): OrderItemRow | undefined {
  return sql<OrderItemRow>('SELECT * FROM order_items WHERE id = ? AND order_id = ?').get(itemId, orderId);
}

/** Every line, whatever its status, in the order of insertion. */
export function listOrderItems(orderId: number): OrderItemRow[] {
  return sql<OrderItemRow>('SELECT * FROM order_items WHERE order_id = ? ORDER BY id').all(orderId);
}

/** Active or not: a customer who has since been removed is still the order's. */
export function findOrderCustomer({ customer_id }: Pick<OrderRow, 'customer_id'>): CustomerRow | null {
  if (!customer_id) return null;
  return sql<CustomerRow>('SELECT * FROM customers WHERE id = ?').get(customer_id) ?? null;
}

export function getEffectiveOrderItems(orderId: number): OrderLine[] {
  return attachEffectiveAddons(listOrderItems(orderId).map(parseItemJson));
}

/** The order as the commands that change it answer with it. */
export function loadOrderWithItems(orderId: number): OrderWithItems {
  return { ...parseRowJson(requireOrder(orderId)), items: getEffectiveOrderItems(orderId) };
}

/** Text that is not JSON is passed on as it is. */
function decoded(stored: unknown): unknown {
  const value = parseJson(stored);
  return value === undefined ? stored : value;
}

export function parseItemJson<Row extends Partial<Record<ItemJsonColumn, unknown>>>(row: Row): ParsedItem<Row> {
  return {
    ...row,
    variant_selection: decoded(row.variant_selection),
    modifier_selection: decoded(row.modifier_selection),
    tax_breakdown: decoded(row.tax_breakdown),
    tax_snapshot: decoded(row.tax_snapshot),
    recipe_snapshot: decoded(row.recipe_snapshot),
  };
}

/** Decodes an order or a bill, and merges the taxes of its lines into one list. */
export function parseRowJson<Row extends DocumentJsonColumns>(row: Row): ParsedRow<Row> {
  return rowParser()(row);
}

/** `parseRowJson` for many rows, which reads the store's currency at most once. */
export function rowParser() {
  let digits: number | undefined;
  return <Row extends DocumentJsonColumns>(row: Row): ParsedRow<Row> => {
    let breakdown = decoded(row.tax_breakdown);
    if (isList(breakdown) && isList(breakdown[0])) {
      digits ??= getCurrencyFractionDigits(getSettingValue('currency'));
      breakdown = mergeTaxLines(breakdown, digits);
    }
    return {
      ...row,
      tax_breakdown: breakdown,
      tax_snapshot: decoded(row.tax_snapshot),
      ...('payment_details' in row && { payment_details: decoded(row.payment_details) }),
    };
  };
}

function mergeTaxLines(perLine: unknown[], digits: number) {
  const merged = new Map<string, { title: unknown; rate: unknown; amount: number }>();
  for (const { title, rate, amount } of perLine.filter(isList).flat().map(fieldsOf)) {
    const key = `${toText(title)}_${toText(rate)}`;
    const sum = merged.get(key) ?? { title, rate, amount: 0 };
    sum.amount += toNumber(amount) || 0;
    merged.set(key, sum);
  }
  return [...merged.values()]
    .filter(({ amount }) => amount !== 0)
    .map((sum) => ({ ...sum, amount: Number(sum.amount.toFixed(digits)) }));
}

/** Adds to each line its add-ons as sold and what the audit log says of it, in two statements for any number. */
export function attachEffectiveAddons<Line extends { id: number; status?: unknown }>(
  lines: readonly Line[],
): (Line & LineExtras)[] {
  if (lines.length === 0) return [];
  const ids = lines.map(({ id }) => id);
  const addonRows = sql<OrderItemAddonRow>(
    `SELECT * FROM order_item_addons WHERE order_item_id IN ${JSON_LIST} ORDER BY order_item_id, id`,
  ).all(JSON.stringify(ids));
  const addonsByLine = groupBy(addonRows, ({ order_item_id }) => order_item_id);
  const { editVersions, superseded, predecessors } = readLineHistory(ids);

  return lines.map((line) => {
    const extras: LineExtras = {
      addons: (addonsByLine.get(line.id) ?? []).map(({ addon_id, addon_name, price, quantity }) => ({
        id: addon_id,
        name: addon_name,
        price,
        quantity,
      })),
      edit_version: editVersions.get(line.id) ?? 0,
    };
    if (superseded.has(line.id) && (line.status === 'cancelled' || line.status === 'voided')) extras.superseded = true;
    const position = firstOfChain(line.id, predecessors);
    if (position !== line.id) extras.display_order = position;
    return { ...line, ...extras };
  });
}

function firstOfChain(itemId: number, predecessors: ReadonlyMap<number, number>): number {
  let first = itemId;
  for (let step = 0; step < MAX_REPLACEMENT_CHAIN; step++) {
    const older = predecessors.get(first);
    if (older === undefined) break;
    first = older;
  }
  return first;
}
