/** A product or variant may sell from another product's pool. A sale follows one link only, so chains are refused. */

import type { ProductRow } from '../../../db/rows/catalog.ts';
import { sqlValue } from '../../../db/sql.ts';
import { type Fields, isFiniteNumber, isNone } from '../../../rules/fields.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import type { Reject } from '../field-rules.ts';
import { findLiveProduct } from '../lookups.ts';

export const SELF_LINK = 'inventory_product_id cannot reference the product itself';

type LinkColumns = Partial<Pick<ProductRow, 'inventory_product_id' | 'inventory_deduction_quantity'>>;

export function readLinkTarget(value: unknown, reject: Reject): string | null {
  if (isNone(value)) return null;
  return typeof value === 'string' ? value : reject('inventory_product_id must be a product id string or null');
}

export function readDeductionQuantity(value: unknown, reject: Reject): number {
  if (isFiniteNumber(value) && value > 0) return value;
  return reject('inventory_deduction_quantity must be a positive finite number');
}

export function validateLinkTarget(targetId: string, reject: Reject): void {
  const target = findLiveProduct(targetId) ?? reject('inventory_product_id must reference an existing product');
  if (target.inventory_product_id) reject('inventory_product_id target cannot itself be linked to another product');
}

/** The sent columns of a product's own link. */
export function validateInventoryLinkFields(body: Fields, stored: ProductRow | undefined, reject: Reject): LinkColumns {
  const { inventory_product_id: sentLink, inventory_deduction_quantity: sentQuantity } = body;
  if (sentLink === undefined && sentQuantity === undefined) return {};

  const requested = sentLink === undefined ? undefined : readLinkTarget(sentLink, reject);
  const targetId = requested === undefined ? stored?.inventory_product_id : requested;
  const quantity =
    sentQuantity === undefined || (sentQuantity === null && !targetId)
      ? sentQuantity
      : readDeductionQuantity(sentQuantity, reject);

  if (targetId) {
    if (targetId === stored?.id) reject(SELF_LINK);
    validateLinkTarget(targetId, reject);
    if (stored && requested && isInventoryTarget([stored.id])) {
      reject('A product that is already an inventory target cannot be linked to another product');
    }
    if (isLinkedByAnother(targetId, stored?.id)) {
      reject('inventory_product_id target is already linked by another product');
    }
  }
  return { inventory_product_id: requested, inventory_deduction_quantity: quantity };
}

/** Refuses while other items use these products' stock: after the deletion nobody could see or adjust it. */
export function assertNoInventoryTarget(productIds: readonly string[]): void {
  if (!isInventoryTarget(productIds)) return;
  throw rejection(
    'hb.backend.product.delete.inventory_target',
    409,
    'Cannot delete a product that is the inventory target for another product or product variant. Remove the inventory link first.',
  );
}

/** Whether a live product outside this set, or an active variant of one, draws on a product within it. */
function isInventoryTarget(productIds: readonly string[]): boolean {
  const found = sqlValue<1>(
    `WITH targets (id) AS (SELECT value FROM json_each(?))
     SELECT 1 FROM products p
     WHERE p.deleted_at IS NULL AND p.id NOT IN targets
       AND (p.inventory_product_id IN targets
         OR p.id IN (SELECT product_id FROM product_variants WHERE is_active = 1 AND inventory_product_id IN targets))`,
  ).get(JSON.stringify(productIds));
  return found === 1;
}

function isLinkedByAnother(targetId: string, productId: string | undefined): boolean {
  const found = sqlValue<1>(
    'SELECT 1 FROM products WHERE inventory_product_id = ? AND deleted_at IS NULL AND id IS NOT ?',
  ).get(targetId, productId ?? null);
  return found === 1;
}
