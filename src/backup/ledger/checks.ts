import { type Fields, fieldsOf, isRecord, toText } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';

/**
 * Stock is recorded twice: as each pool's quantity, and as the append-only ledger of its movements. These checks keep
 * a restore or import from breaking that pairing. Rows may come from a file, so nothing about them is assumed; each
 * check gives the first problem that it finds, or null.
 */

export interface StockRows {
  readonly products: readonly unknown[];
  readonly movements: readonly unknown[];
  readonly variants?: readonly unknown[];
  readonly addons?: readonly unknown[];
}

interface Link {
  id: number;
  change: number;
  stockAfter: number;
}

/** The movements of each pool, oldest first. */
type Chains = Map<string, Link[]>;

const POOL_KINDS = [
  { label: 'Product', rows: 'products', idsOf: (row: Fields) => [row.id], pool: (row: Fields) => poolKey(row.id) },
  {
    label: 'Variant',
    rows: 'variants',
    idsOf: (row: Fields) => [row.product_id, row.id],
    pool: (row: Fields) => poolKey(row.product_id, row.id),
  },
  { label: 'Add-on', rows: 'addons', idsOf: (row: Fields) => [row.id], pool: (row: Fields) => poolKey('', '', row.id) },
] as const;

/** What an import overwrites in a movement. It keeps the original of each in a column of the same name after "source_". */
const PROVENANCE_COLUMNS = ['actor_user_id', 'reference_type', 'reference_id', 'reason', 'created_at'] as const;

/** Everything that a movement records. */
export const MOVEMENT_COLUMNS = [
  'id',
  'product_id',
  'variant_id',
  'addon_id',
  'quantity_delta',
  'movement_type',
  'stock_after',
  'imported_by_user_id',
  'import_batch_id',
  ...PROVENANCE_COLUMNS.flatMap((column) => [column, `source_${column}`]),
];

const DECIMAL = /^\s*([+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*)?$/i;

/** Every pool's movements form an unbroken chain from zero, which ends at the pool's quantity. */
export function validateInventoryLedgerRows(stock: StockRows): string | null {
  const chains: Chains = new Map();
  for (const movement of stock.movements) {
    const problem = addToChain(chains, fieldsOf(movement));
    if (problem) return problem;
  }
  const inIdOrder = hasUsableIds(stock.movements);
  for (const chain of chains.values()) {
    if (inIdOrder) chain.sort((one, other) => one.id - other.id);
    const problem = checkChain(chain);
    if (problem) return problem;
  }
  for (const kind of POOL_KINDS) {
    for (const row of stock[kind.rows] ?? []) {
      const problem = checkPool(kind, row, chains);
      if (problem) return `${kind.label} ${problem}`;
    }
  }
  return null;
}

/** A replacement holds every current movement unchanged, and changes a product's stock only along with its movements. */
export function validateInventoryLedgerReplacement(current: StockRows, replacement: StockRows): string | null {
  if (!containsHistory(replacement.movements, current.movements)) {
    return 'Inventory movement history cannot be erased by a replacement';
  }

  const movedProducts = new Set(replacement.movements.map((movement) => idText(fieldsOf(movement).product_id)));
  const replacing = new Map(replacement.products.map(fieldsOf).map((row) => [idText(row.id), row]));
  for (const product of current.products.map(fieldsOf)) {
    const id = idText(product.id);
    const next = replacing.get(id);
    if (!id || !next || movedProducts.has(id)) continue;
    const [before, after] = [readNumber(product.stock_quantity), readNumber(next.stock_quantity)];
    if (Number.isFinite(before) && Number.isFinite(after) && !matches(before, after)) {
      return 'Product stock replacement is missing matching inventory movement history';
    }
  }
  return null;
}

/** Whether the ids say in which order the movements happened. When not, the order in which they are listed does. */
export function hasUsableIds(movements: readonly unknown[]): boolean {
  return movements.every((movement) => {
    const id = readNumber(fieldsOf(movement).id);
    return Number.isInteger(id) && id > 0;
  });
}

/** Null and the empty text are 0; a missing field is not a number. */
export function readNumber(value: unknown): number {
  if (typeof value === 'string') return DECIMAL.test(value) ? Number(value) : Number.NaN;
  return typeof value === 'number' || typeof value === 'boolean' || value === null ? Number(value) : Number.NaN;
}

function addToChain(chains: Chains, movement: Fields): string | null {
  const change = readNumber(movement.quantity_delta);
  const stockAfter = readNumber(movement.stock_after);
  const hasOneOwner = !idText(movement.product_id) !== !idText(movement.addon_id);
  if (!hasOneOwner || !Number.isFinite(change) || change === 0 || !Number.isFinite(stockAfter)) {
    return 'Inventory movement history contains an invalid stock state';
  }
  if (movement.movement_type === 'sale' && change > 0) return 'Sale movements must reduce product stock';

  const key = poolKey(movement.product_id, movement.variant_id, movement.addon_id);
  const chain = chains.get(key) ?? [];
  chain.push({ id: readNumber(movement.id), change, stockAfter });
  chains.set(key, chain);
  return null;
}

function checkChain(chain: readonly Link[]): string | null {
  let previous: number | undefined;
  for (const { change, stockAfter } of chain) {
    if (previous === undefined) {
      if (!matches(change, stockAfter)) return 'Inventory movement history is missing an opening balance';
    } else if (!matches(previous + change, stockAfter, Math.max(Math.abs(previous), Math.abs(change)))) {
      return 'Inventory movement history contains a broken stock chain';
    }
    previous = stockAfter;
  }
  return null;
}

function checkPool(kind: (typeof POOL_KINDS)[number], row: unknown, chains: Chains): string | null {
  if (!isRecord(row) || !kind.idsOf(row).every(idText) || !Object.hasOwn(row, 'stock_quantity')) {
    return 'stock quantity is missing from the inventory snapshot';
  }
  const quantity = readNumber(row.stock_quantity);
  if (!Number.isFinite(quantity)) return 'stock quantity is invalid in the inventory snapshot';
  const latest = chains.get(kind.pool(row))?.at(-1);
  if (!latest) return quantity === 0 ? null : 'stock has no matching inventory movement history';
  return matches(quantity, latest.stockAfter) ? null : 'stock does not match the latest inventory movement';
}

/** Equal but for rounding. The error of a sum grows with its terms, not its result: 100.1 − 100 is far from exactly 0.1. */
function matches(computed: number, stored: number, largestTerm = Math.abs(computed)): boolean {
  return Math.abs(computed - stored) <= 10 * Number.EPSILON * Math.max(1, largestTerm, Math.abs(stored));
}

function idText(id: unknown): string {
  return toText(id ?? '');
}

function poolKey(productId: unknown, variantId?: unknown, addonId?: unknown): string {
  return JSON.stringify([idText(productId), idText(variantId), idText(addonId)]);
}

/** Both ledgers nearly always have the same rows in the same order, so keys are built only for rows that differ. */
function containsHistory(replacement: readonly unknown[], current: readonly unknown[]): boolean {
  const differs = (_movement: unknown, index: number) =>
    index >= Math.min(current.length, replacement.length) || !isIdentical(current[index], replacement[index]);
  const sought = current.filter(differs);
  if (sought.length === 0) return true;
  const offered = groupBy(replacement.filter(differs), historyKey);
  return [...groupBy(sought, historyKey)].every(([key, rows]) => (offered.get(key)?.length ?? 0) >= rows.length);
}

function isIdentical(one: unknown, other: unknown): boolean {
  const [first, second] = [fieldsOf(one), fieldsOf(other)];
  return MOVEMENT_COLUMNS.every((column) => first[column] === second[column]);
}

/** Equal for two rows that record the same movement, also when one comes from a schema without the source columns. */
function historyKey(movement: unknown): string {
  const row = fieldsOf(movement);
  const text = (value: unknown) => (value === undefined || value === null ? null : toText(value));
  const number = (value: unknown) =>
    value !== null && Number.isFinite(readNumber(value)) ? readNumber(value) : text(value);
  return JSON.stringify([
    [row.id, row.quantity_delta, row.stock_after].map(number),
    [row.product_id, row.variant_id, row.addon_id, row.movement_type, row.imported_by_user_id, row.import_batch_id].map(
      text,
    ),
    PROVENANCE_COLUMNS.map((column) => [text(row[column]), text(sourceOf(row, column))]),
  ]);
}

export function sourceOf(movement: Fields, column: (typeof PROVENANCE_COLUMNS)[number]): unknown {
  return movement[`source_${column}`] ?? movement[column];
}
