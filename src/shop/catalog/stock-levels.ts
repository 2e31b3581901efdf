/** Catalog requests give a stock level, which is booked as a ledger movement. A quantity is never written directly. */
import type { AddonRow } from '../../db/rows/catalog.ts';
import { sqlValue } from '../../db/sql.ts';
import { toNumber } from '../../rules/fields.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { INVENTORY_QUANTITY_PRECISION, movePool } from '../../rules/stock/pools.ts';
import { adjustProductStock } from '../stock/inventory.ts';

/** Who moves stock, and why. */
export interface StockCause {
  readonly actorUserId: string;
  readonly reason: string;
}

export interface StockReference {
  readonly referenceType: 'opening_balance' | 'manual_adjustment';
  readonly referenceId: string;
}

/**
 * Sales may take a level below zero, and lower still while a form is open. A client that sends back such a level as it
 * was shown sets none.
 */
export function isShownDeficit(sent: unknown, stored: Pick<AddonRow, 'stock_quantity'> | undefined): boolean {
  const level = toNumber(sent);
  return level < 0 && (stored?.stock_quantity ?? 0) <= level;
}

function storedLevel(table: 'products' | 'product_variants' | 'addons', id: string): number {
  return sqlValue<number | null>(`SELECT stock_quantity FROM ${table} WHERE id = ?`).get(id) ?? 0;
}

export function moveProductStock(productId: string, quantityDelta: number, cause: StockCause & StockReference): void {
  if (quantityDelta !== 0) adjustProductStock({ ...cause, productId, quantityDelta, movementType: 'adjustment' });
}

export function setProductStock(productId: string, level: number, cause: StockCause & StockReference): void {
  moveProductStock(productId, level - storedLevel('products', productId), cause);
}

export function setVariantStock(productId: string, variantId: string, level: number, cause: StockCause): void {
  const quantityDelta = level - storedLevel('product_variants', variantId);
  if (quantityDelta === 0) return;
  adjustProductStock({
    ...cause,
    productId,
    variantId,
    quantityDelta,
    movementType: 'adjustment',
    referenceType: 'manual_adjustment',
    referenceId: variantId,
  });
}

/** Tells whether the pool moved. A difference too small for the ledger to hold is no change. */
export function setAddonStock(
  addonId: string,
  level: number,
  cause: StockCause & Pick<StockReference, 'referenceType'>,
): boolean {
  const stored = storedLevel('addons', addonId);
  const quantityDelta = roundToPlaces(level - stored, INVENTORY_QUANTITY_PRECISION);
  if (movePool(stored, quantityDelta).recordedDelta === 0) return false;
  try {
    adjustProductStock({ ...cause, addonId, quantityDelta, movementType: 'adjustment', referenceId: addonId });
  } catch (error) {
    // The level has been checked, so a refusal of the ledger is this system's failure and not the caller's.
    throw new Error(`Could not book the stock of add-on ${addonId}`, { cause: error });
  }
  return true;
}
