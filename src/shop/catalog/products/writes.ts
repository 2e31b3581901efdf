import { withTxn } from '../../../db/connection.ts';
import type { ProductVariantRow } from '../../../db/rows/catalog.ts';
import { generateShortId } from '../../../db/short-ids.ts';
import { insertRow, JSON_LIST, one, sql, sqlValue, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { PRODUCT_STOCK_VALIDATION_CODES } from '../../../rules/diagnostics/fact-values.ts';
import { type Fields, isFiniteNumber, isNone, isOneOf, trimmedText } from '../../../rules/fields.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { PRODUCT_LINKS, replaceAddonGroupLinks } from '../addon-links.ts';
import { requireLiveProduct } from '../lookups.ts';
import { loadVariants } from '../relations.ts';
import { serializeProduct } from '../serialization.ts';
import { moveProductStock, type StockCause, setProductStock, setVariantStock } from '../stock-levels.ts';
import { type ProductColumns, readNewProduct, readProductChanges } from './form.ts';
import { assertNoInventoryTarget } from './stock-links.ts';
import type { VariantEntry } from './variant-list.ts';

const MAX_STOCK_REASON_LENGTH = 500;
const STOCK_ACTIONS = ['set', 'increase', 'decrease'] as const;

export function createProduct(body: Fields, actorUserId: string) {
  const { columns, stockLevel, variants, addonGroupIds } = readNewProduct(body);
  const because = (fallback: string) => ({ actorUserId, reason: stockReason(body.reason, fallback) });
  const id = generateShortId('products');
  withTxn(() => {
    const timestamp = now();
    insertRow<ProductColumns>('products', { ...columns, id, created_at: timestamp, updated_at: timestamp });
    if (addonGroupIds) replaceAddonGroupLinks(PRODUCT_LINKS, id, addonGroupIds);
    setProductStock(id, stockLevel ?? 0, { ...because('opening'), referenceType: 'opening_balance', referenceId: id });
    if (variants) writeProductVariants(id, variants, because('Variant opening balance'));
  });
  return savedProduct(id);
}

export function updateProduct(id: string, body: Fields, actorUserId: string) {
  const { columns, stockLevel, variants, addonGroupIds } = readProductChanges(body, requireLiveProduct(id));
  const cause = { actorUserId, reason: stockReason(body.reason, 'Manual product stock update') };
  withTxn(() => {
    updateRow<ProductColumns>('products', id, { ...columns, updated_at: now() });
    if (addonGroupIds) replaceAddonGroupLinks(PRODUCT_LINKS, id, addonGroupIds);
    if (typeof stockLevel === 'number') {
      setProductStock(id, stockLevel, { ...cause, referenceType: 'manual_adjustment', referenceId: id });
    }
    if (variants) writeProductVariants(id, variants, cause);
  });
  return savedProduct(id);
}

/** The row stays, with its variants, links and movements, for the order lines that point to it. */
export function deleteProduct(id: string): void {
  requireLiveProduct(id);
  assertNoInventoryTarget([id]);
  updateRow<ProductColumns>('products', id, { deleted_at: now() });
}

/** Moves the product's own pool by hand. The pools of its variants move with the variant list. */
export function changeProductStock(id: string, body: Fields, actorUserId: string) {
  const { action, quantity } = readStockChange(body);
  requireLiveProduct(id);
  const cause = {
    actorUserId,
    reason: stockReason(body.reason, 'Manual stock adjustment'),
    referenceType: 'manual_adjustment',
    referenceId: `${id}:${now()}`,
  } as const;
  withTxn(() => {
    if (action === 'set') setProductStock(id, quantity, cause);
    else moveProductStock(id, action === 'increase' ? quantity : -quantity, cause);
  });
  return serializeProduct(requireLiveProduct(id));
}

/** Counts products with 0% cashback. Zero is the column's default, so many miss the store-wide rate by accident. */
export function countGlobalRateCandidates(): number {
  return one(sqlValue<number>('SELECT COUNT(*) FROM products WHERE cb_percent = 0 AND deleted_at IS NULL').get());
}

export function applyGlobalRate(): number {
  const follow = sql(
    'UPDATE products SET cb_percent = NULL, updated_at = ? WHERE cb_percent = 0 AND deleted_at IS NULL',
  );
  return follow.run(now()).changes;
}

/** Makes the entries the product's variants. One that is left out turns inactive, and stays for the order history. */
function writeProductVariants(productId: string, entries: readonly VariantEntry[], cause: StockCause): void {
  const timestamp = now();
  const writtenIds = entries.map(({ id: storedId, stock_quantity: level, ...columns }) => {
    const id = storedId ?? generateShortId('product_variants');
    const row = { ...columns, updated_at: timestamp };
    if (storedId) updateRow<ProductVariantRow>('product_variants', id, row);
    else insertRow<ProductVariantRow>('product_variants', { ...row, id, product_id: productId, created_at: timestamp });
    if (level !== null) setVariantStock(productId, id, level, cause);
    return id;
  });
  sql(
    `UPDATE product_variants SET is_active = 0, updated_at = ?
     WHERE product_id = ? AND is_active = 1 AND id NOT IN ${JSON_LIST}`,
  ).run(timestamp, productId, JSON.stringify(writtenIds));
}

function savedProduct(id: string) {
  return serializeProduct(requireLiveProduct(id), { variants: loadVariants([id]) });
}

/** An invalid reason is replaced by the fallback, not refused. */
function stockReason(value: unknown, fallback: string): string {
  const reason = trimmedText(value);
  return reason && reason.length <= MAX_STOCK_REASON_LENGTH ? reason : fallback;
}

function readStockChange({ action, quantity }: Fields) {
  const refusal = (validation_code: (typeof PRODUCT_STOCK_VALIDATION_CODES)[number], message: string) =>
    rejection('hb.backend.product.stock.validation', 400, message, {}, { facts: { validation_code } });

  if (isNone(action) || quantity === undefined) throw refusal('action_required', 'Action and quantity are required');
  if (!isOneOf(STOCK_ACTIONS, action)) throw refusal('action_invalid', 'Invalid action. Use: set, increase, decrease');
  if (!isFiniteNumber(quantity) || quantity < 0) {
    throw refusal('quantity_invalid', 'quantity must be a non-negative number');
  }
  return { action, quantity };
}
