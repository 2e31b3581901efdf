/** Reads a product's variant list. Each entry is a whole row: what it leaves out is reset. */
import type { ProductVariantRow } from '../../../db/rows/catalog.ts';
import { type Fields, isFiniteNumber, isList, isRecord, trimmedText } from '../../../rules/fields.ts';
import { normalizeNullableString, type Reject } from '../field-rules.ts';
import { findVariant } from '../lookups.ts';
import { isShownDeficit } from '../stock-levels.ts';
import { normalizeBarcode } from './barcodes.ts';
import { readDeductionQuantity, readLinkTarget, SELF_LINK, validateLinkTarget } from './stock-links.ts';

const MAX_PRODUCT_VARIANTS = 64;

export type VariantEntry = ReturnType<typeof readEntry>;

interface ListContext {
  readonly productId: string | undefined;
  readonly namedIds: Set<string>;
}

export function normalizeVariants(value: unknown, productId: string | undefined, reject: Reject): VariantEntry[] {
  if (!isList(value)) reject('variants must be an array');
  if (value.length > MAX_PRODUCT_VARIANTS) reject(`variants must contain at most ${MAX_PRODUCT_VARIANTS} entries`);
  const list = { productId, namedIds: new Set<string>() };
  return value.map((entry, index) => {
    if (!isRecord(entry)) return reject(`variants[${index}] must be an object`);
    return readEntry(entry, index, list, (message) => reject(`variants[${index}].${message}`));
  });
}

function readEntry(entry: Fields, position: number, list: ListContext, reject: Reject) {
  const { price, track_inventory = false, is_active = true, sort_order = position } = entry;
  const name = trimmedText(entry.name) || reject('name is required');
  if (!isFiniteNumber(price) || price < 0) reject('price must be a non-negative finite number');
  const stored = findNamedVariant(entry.id, list, reject);
  if (typeof track_inventory !== 'boolean') reject('track_inventory must be a boolean');
  if (typeof is_active !== 'boolean') reject('is_active must be a boolean');
  if (typeof sort_order !== 'number' || !Number.isInteger(sort_order) || sort_order < 0) {
    reject('sort_order must be a non-negative integer');
  }
  return {
    id: stored?.id,
    name,
    sku: normalizeNullableString(entry.sku),
    barcode: normalizeBarcode(entry.barcode),
    price,
    track_inventory: Number(track_inventory),
    is_active: Number(is_active),
    sort_order,
    online_price: normalizeOptionalAmount(entry, 'online_price', reject),
    cost_price: normalizeOptionalAmount(entry, 'cost_price', reject),
    /** Null leaves the pool as it is. */
    stock_quantity: isShownDeficit(entry.stock_quantity, stored)
      ? null
      : normalizeOptionalAmount(entry, 'stock_quantity', reject),
    low_stock_threshold: normalizeOptionalAmount(entry, 'low_stock_threshold', reject),
    ...readRecipeLink(entry, list.productId, reject),
    recipe_multiplier: readRecipeMultiplier(entry.recipe_multiplier, stored, reject),
  };
}

function findNamedVariant(value: unknown, list: ListContext, reject: Reject): ProductVariantRow | undefined {
  if (value === undefined || value === null) return undefined;
  const id = trimmedText(value) || reject('id must be a variant id string');
  if (list.namedIds.has(id)) reject('id is duplicated in the request');
  list.namedIds.add(id);
  const variant = findVariant(id);
  return variant && variant.product_id === list.productId ? variant : reject('id does not belong to this product');
}

function normalizeOptionalAmount(entry: Fields, field: string, reject: Reject): number | null {
  const value = entry[field] ?? null;
  if (value === null || (isFiniteNumber(value) && value >= 0)) return value;
  return reject(`${field} must be a non-negative finite number or null`);
}

function readRecipeLink(entry: Fields, productId: string | undefined, reject: Reject) {
  const targetId = readLinkTarget(entry.inventory_product_id, reject);
  if (targetId) validateLinkTarget(targetId, reject);
  if (targetId === productId) reject(SELF_LINK);
  const quantity = entry.inventory_deduction_quantity ?? (targetId ? 1 : null);
  return {
    inventory_product_id: targetId,
    inventory_deduction_quantity: quantity === null ? null : readDeductionQuantity(quantity, reject),
  };
}

function readRecipeMultiplier(value: unknown, stored: ProductVariantRow | undefined, reject: Reject): number {
  if (value === undefined) return stored?.recipe_multiplier ?? 1;
  return isFiniteNumber(value) && value > 0 ? value : reject('recipe_multiplier must be a positive finite number');
}
