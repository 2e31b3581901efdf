/*
 * Applies one shelf count to supplies and to product pools. Both lists are read first, then
 * written in one transaction, where the ledger rows share the same count id, time, reason and
 * actor. Supplies pass on the counted quantity itself, while a product pool passes on the
 * difference from its book stock, because adjustProductStock works with deltas.
 */
import { withTxn } from '../../db/connection.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, isFiniteNumber, isList, toText, trimmedText } from '../../rules/fields.ts';
import { roundQuantity } from '../../rules/stock/units.ts';
import { SupplyServiceError } from './errors.ts';
import { prefixedId } from './ids.ts';
import { adjustProductStock } from './inventory.ts';
import { findStockItem, type PoolKey } from './stock-items.ts';
import { recordSupplyMovementInTxn, type SupplyMovement } from './supply-movements.ts';

/**
 * Shared by both lists: 300 supplies with 201 products are refused.
 */
const MAX_COUNT_BATCH_SIZE = 500;

/** The reason on the ledger rows of the count with which a shift opens. The day's stock facts tell them apart by it. */
export const SHIFT_HANDOVER_REASON = 'Shift handover count';

export interface CountRequest {
  /** Entries of `supply_id`, `quantity` and `unit`. */
  readonly counts?: unknown;
  /** Entries of `product_id`, `variant_id` and `quantity`. */
  readonly productCounts?: unknown;
  readonly reason?: unknown;
  readonly actorUserId: string;
}

export interface CountResult {
  count_id: string;
  movements: SupplyMovement[];
  /** How many product and variant pools changed. */
  product_lines: number;
}

/** Sets every book quantity to what was found on the shelf, all under one count id, or changes nothing. */
export function recordSupplyCounts({ counts, productCounts, reason, actorUserId }: CountRequest): CountResult {
  // A missing or null list counts as empty, so a request may carry only one of the two.
  const supplyEntries = counts ?? [];
  const productEntries = productCounts ?? [];
  if (!isList(supplyEntries) || !isList(productEntries)) throw invalid('counts must be an array');
  const size = supplyEntries.length + productEntries.length;
  if (size === 0) throw invalid('counts must be a non-empty array');
  if (size > MAX_COUNT_BATCH_SIZE) throw invalid(`counts may include at most ${MAX_COUNT_BATCH_SIZE} supplies`);
  const supplies = readSupplyEntries(supplyEntries);
  // A pool whose count matches the book is dropped, as adjustProductStock refuses a zero delta; it
  // then gets no ledger row and is not in product_lines.
  const changedPools = readPoolEntries(productEntries).filter((pool) => pool.quantityDelta !== 0);

  const count_id = prefixedId('cnt', 8);
  const batch = { reason, actorUserId, referenceType: 'stock_count', referenceId: count_id, createdAt: now() } as const;
  return withTxn(() => {
    const movements = supplies.map((entry) => recordSupplyMovementInTxn({ ...entry, ...batch, movementType: 'count' }));
    for (const pool of changedPools) adjustProductStock({ ...pool, ...batch, movementType: 'adjustment' });
    return { count_id, movements, product_lines: changedPools.length };
  });
}

function readSupplyEntries(entries: unknown[]): { supplyId: string; quantity: unknown; unit?: string }[] {
  // A supply listed twice would be set twice, so the repeat is refused by its trimmed id.
  const seen = new Set<string>();
  return entries.map(fieldsOf).map(({ supply_id, quantity, unit = null }, index) => {
    const supplyId = trimmedText(supply_id);
    if (!supplyId) throw invalid(`counts[${index}].supply_id is required`);
    if (seen.has(supplyId)) throw invalid(`counts[${index}].supply_id appears more than once`, 'count_batch_duplicate');
    seen.add(supplyId);
    // The quantity goes on to recordSupplyMovementInTxn as received, still `unknown`; a missing or
    // null unit becomes undefined.
    return { supplyId, quantity, unit: unit === null ? undefined : toText(unit) };
  });
}

function readPoolEntries(entries: unknown[]): (PoolKey & { quantityDelta: number })[] {
  const seen = new Set<string>();
  return entries.map(fieldsOf).map(({ product_id, variant_id, quantity }, index) => {
    const entry = `product_counts[${index}]`;
    const pool = { productId: trimmedText(product_id), variantId: trimmedText(variant_id) || null };
    if (!pool.productId) throw invalid(`${entry}.product_id is required`);
    if (!isFiniteNumber(quantity) || quantity < 0) {
      throw invalid(`${entry}.quantity must be a non-negative number`, 'movement_quantity_invalid');
    }
    // The key holds the trimmed ids, with an empty variant turned into null. A product and its
    // variant therefore differ, while a variant given as "" or as null means the same pool.
    const key = JSON.stringify(pool);
    if (seen.has(key)) throw invalid(`${entry} appears more than once`, 'count_batch_duplicate');
    seen.add(key);

    const found = findStockItem(pool);
    if (!found?.keepsOwnStock || found.productDeleted) {
      throw invalid(`${entry} is not a product that tracks its own stock`);
    }
    // Book 12 and counted 9.5 give -2.5. The delta holds only while the stock stays as read here,
    // so nothing may change the pool before the transaction applies it.
    return { ...pool, quantityDelta: roundQuantity(quantity - found.item.stock_quantity) };
  });
}

function invalid(message: string, diagnosticCode = 'count_batch_invalid'): SupplyServiceError {
  return new SupplyServiceError(400, message, diagnosticCode);
}
