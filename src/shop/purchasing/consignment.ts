/*
 * Works out what a shop holds of its suppliers' consignment goods, what has sold and what is owed.
 * No balance is stored: a pool's line is derived afresh from its consignment receipts, its
 * settlements and returns, and its sales in the inventory ledger. Settlements and returns lower
 * what is outstanding, and the last settlement also moves the ledger row from which sales count as
 * unpaid. The ids of ledger rows therefore set the order of events. A return writes a stock
 * movement and a removal row in one transaction, as the line would be wrong with just one of them.
 */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { ConsignmentSettlementRow } from '../../db/rows/stock.ts';
import { insertRow, one, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import {
  type ConsignmentEvent,
  currentRunStart,
  type Delivery,
  priceSoldUnits,
  remainingReceipts,
} from '../../rules/stock/consignment.ts';
import { isPositive } from '../../rules/stock/pools.ts';
import { enteredNumber, roundQuantity } from '../../rules/stock/units.ts';
import { PurchasingServiceError } from '../stock/errors.ts';
import { adjustProductStock } from '../stock/inventory.ts';
import { findStockItem, type PoolKey } from '../stock/stock-items.ts';

/** A pool that holds a supplier's goods, which the shop pays for only as they sell. */
export interface ConsignmentLine {
  supplier_id: string | null;
  product_id: string;
  variant_id: string | null;
  name: string;
  /** Received, and neither settled nor returned. */
  outstanding: number;
  /**
   * Kept between 0 and `outstanding`.
   */
  sold_unsettled: number;
  amount_due_minor: Minor;
  /**
   * Outstanding less sold, so it is derived and not counted.
   */
  on_shelf: number;
  /**
   * The item's own stock count. It can differ from `on_shelf`, and a return may exceed neither.
   */
  stock_quantity: number;
}

/**
 * The kind matters because a settlement moves the start of the sales window; see
 * `salesWindowStart`.
 */
type Removal = ConsignmentEvent & Pick<ConsignmentSettlementRow, 'kind'>;

/**
 * In SQL, NULL = NULL is not true, so both sides turn a missing variant into an empty text.
 * Without that, a product without variants would match no rows.
 */
const OF_POOL = "product_id = @productId AND COALESCE(variant_id, '') = COALESCE(@variantId, '')";

// An imported movement keeps its reference in columns without an index, so the pool's are collected in one pass.
const WITH_IMPORTED = `WITH imported AS MATERIALIZED (
  SELECT id, source_reference_type AS type, source_reference_id AS reference FROM inventory_movements
  WHERE ${OF_POOL} AND source_reference_type IN ('purchase_receipt', 'consignment_return'))`;

/**
 * SQL for the ledger row that belongs to a receipt or removal: by its own reference first, then by
 * an imported one, else 0, which lies before the whole ledger. MIN yields NULL when nothing
 * matches, which lets COALESCE move on. The outer query must start with WITH_IMPORTED and call its
 * table `r`. The reference type is written into the SQL, so pass fixed text only.
 */
const ledgerRowOf = (referenceType: string) => `COALESCE(
  (SELECT MIN(m.id) FROM inventory_movements m WHERE m.reference_type = '${referenceType}' AND m.reference_id = r.id),
  (SELECT MIN(m.id) FROM imported m WHERE m.type = '${referenceType}' AND m.reference = r.id),
  0)`;

/**
 * Oldest first; `consignmentLine` takes the last open delivery as the newest, so the order
 * matters.
 */
const DELIVERIES = `${WITH_IMPORTED}
  SELECT supplier_id, quantity, total_cost_cents, ${ledgerRowOf('purchase_receipt')} AS ledger_id
  FROM purchase_receipts r WHERE payment_mode = 'consignment' AND ${OF_POOL} ORDER BY created_at, rowid`;

/**
 * A removal with through_movement_id stands at that movement; one without it stands at the
 * movement that its return wrote.
 */
const REMOVALS = `${WITH_IMPORTED}
  SELECT kind, quantity, COALESCE(through_movement_id, ${ledgerRowOf('consignment_return')}) AS ledger_id
  FROM consignment_settlements r WHERE ${OF_POOL}`;

export function listConsignmentLines(): ConsignmentLine[] {
  // Lists the pools that ever had a consignment receipt; those without a line are dropped by the
  // flatMap.
  return sql<PoolKey>(
    `SELECT DISTINCT product_id AS productId, variant_id AS variantId FROM purchase_receipts
     WHERE payment_mode = 'consignment' AND product_id IS NOT NULL ORDER BY product_id, variant_id`,
  )
    .all()
    .flatMap((pool) => consignmentLine(pool) ?? []);
}

/** Sales do not say whose unit they took, so a pool's open consignment stock must belong to one supplier. */
export function assertNoOtherConsignmentSupplier(pool: PoolKey, supplierId: string | null): void {
  // Deliveries that are fully settled or returned no longer count, so the supplier can change
  // after that. A delivery without a supplier also clashes with one that names a supplier.
  if (historyOf(pool).open.some((delivery) => delivery.supplier_id !== supplierId)) {
    const message = 'This item still has consignment stock from another supplier; settle or return it first';
    throw new PurchasingServiceError(409, message, 'consignment_other_supplier');
  }
}

/** Hands unsold units back to their supplier. Gives the pool's line afterwards, or null when none are left. */
export function returnConsignment(input: Fields, actorUserId: string): ConsignmentLine | null {
  const pool = { productId: trimmedText(input.product_id), variantId: trimmedText(input.variant_id) || null };
  if (!pool.productId) throw new PurchasingServiceError(400, 'product_id is required', 'product_id_invalid');
  const entered = enteredNumber(input.quantity);
  if (!isPositive(entered)) {
    throw new PurchasingServiceError(400, 'quantity must be a positive number', 'quantity_invalid');
  }
  // Rounded before the checks, so the quantity compared is the one that is booked.
  const quantity = roundQuantity(entered);

  return withTxn(() => {
    // Read inside the transaction, so the limits below hold for the stock that is then changed.
    // Goods of a deleted product cannot be returned.
    const line = findStockItem(pool)?.productDeleted ? null : consignmentLine(pool);
    if (!line) throw new PurchasingServiceError(404, 'No consignment stock', 'consignment_not_found');
    // With 10 outstanding and 4 sold, at most 6 can go back, and fewer when the stock count is
    // lower.
    if (quantity > line.on_shelf || quantity > line.stock_quantity) {
      const message = 'Cannot return more than the unsold consignment stock';
      throw new PurchasingServiceError(409, message, 'return_exceeds_stock');
    }
    // Made up front because the movement and the removal row share it: REMOVALS finds the return's
    // place in the ledger through this id.
    const id = newRemovalId();
    adjustProductStock({
      ...pool,
      quantityDelta: -quantity,
      movementType: 'adjustment',
      referenceType: 'consignment_return',
      referenceId: id,
      reason: 'Returned to supplier',
      actorUserId,
    });
    recordRemoval(line, { id, kind: 'return', quantity, created_by: actorUserId });
    // Derived again, so that it includes the return just recorded.
    return consignmentLine(pool);
  });
}

/** Takes settled or returned units off what the line has outstanding. */
export function recordRemoval(line: ConsignmentLine, removal: Partial<ConsignmentSettlementRow>): void {
  const { supplier_id, product_id, variant_id } = line;
  // A caller may bring its own id, as a return does, but `created_at` comes last and cannot be
  // overridden.
  const row = { id: newRemovalId(), supplier_id, product_id, variant_id, ...removal, created_at: now() };
  insertRow<ConsignmentSettlementRow>('consignment_settlements', row);
}

function newRemovalId(): string {
  return `csg_${randomUUID()}`;
}

function historyOf({ productId, variantId }: PoolKey) {
  const deliveries = sql<Delivery>(DELIVERIES).all({ productId, variantId });
  const removals = sql<Removal>(REMOVALS).all({ productId, variantId });
  // Settled and returned units count alike here, as both have left the outstanding stock.
  const consumed = sumOf(removals, (removal) => removal.quantity);
  return { deliveries, removals, open: remainingReceipts(deliveries, consumed) };
}

function consignmentLine(pool: PoolKey): ConsignmentLine | null {
  const found = findStockItem(pool);
  const { deliveries, removals, open } = historyOf(pool);
  // Stands for the supplier of all open deliveries, which `assertNoOtherConsignmentSupplier` keeps
  // to one when goods are received.
  const newest = open.at(-1);
  if (!found || !newest) return null;

  const outstanding = roundQuantity(sumOf(open, (delivery) => delivery.remaining));
  // With 10 outstanding, 12 units sold count as 10, since the rest cannot be this supplier's.
  // Refunds that outweigh the sales give a negative figure, which counts as 0.
  const sold = Math.min(Math.max(0, soldSince(pool, salesWindowStart(deliveries, removals))), outstanding);
  // Deleting a product does not undo its sales: its line stays until they are paid for.
  if (found.productDeleted && sold === 0) return null;
  return {
    supplier_id: newest.supplier_id,
    product_id: pool.productId,
    variant_id: pool.variantId,
    name: found.item.name,
    outstanding,
    sold_unsettled: sold,
    amount_due_minor: priceSoldUnits(open, sold),
    on_shelf: roundQuantity(outstanding - sold),
    stock_quantity: found.item.stock_quantity,
  };
}

/** The ledger row after which sales still have to be paid to the supplier. */
function salesWindowStart(deliveries: Delivery[], removals: Removal[]): number {
  // The latest point wins. If the current run starts at row 40 and settlements reach rows 55 and
  // 90, sales count from the first row after 90.
  return removals
    .filter((removal) => removal.kind === 'settlement')
    .reduce((start, settlement) => Math.max(start, settlement.ledger_id), currentRunStart(deliveries, removals));
}

/** Net of cancellations and refunds, so it may be negative. */
function soldSince(pool: PoolKey, ledgerId: number): number {
  // Sales lower the stock, so the sum is negated: deltas of -5 and +2 make 3 sold. TOTAL gives 0
  // rather than NULL when nothing has moved. Movements that name an add-on are left out.
  const moved = sqlValue<number>(
    `SELECT TOTAL(quantity_delta) FROM inventory_movements
     WHERE ${OF_POOL} AND addon_id IS NULL AND movement_type IN ('sale', 'cancel_restore') AND id > @ledgerId`,
  ).get({ ...pool, ledgerId });
  return roundQuantity(-one(moved));
}
