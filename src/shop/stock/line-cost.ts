import type { Decimal } from 'decimal.js';
import type { ProductRow } from '../../db/rows/catalog.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { costDecimal, costPerUnitOfPack, roundCurrencyCost } from '../../rules/stock/costs.ts';
import { type InventoryDeduction, isPositive } from '../../rules/stock/pools.ts';
import {
  extractOrderItemCostFromSnapshot,
  type OrderItemCost,
  orderItemCost,
  type RecipeSnapshot,
} from '../../rules/stock/recipe-snapshot.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';

export interface SoldItem {
  readonly productId: string;
  readonly variantId?: string | null;
  readonly quantity: number;
}

/**
 * What a new line costs the shop: by its recipe, else by the last price paid for the pool that it draws, else by the
 * catalog. A recipe whose cost is unknown does not fall back, and a price of 0 means "never entered", not "free".
 */
export function resolveOrderItemCost(
  recipeSnapshot: RecipeSnapshot | null,
  deduction: InventoryDeduction | null,
  sold?: SoldItem,
): OrderItemCost {
  if (recipeSnapshot) return extractOrderItemCostFromSnapshot(recipeSnapshot);
  const digits = resolveDbCurrencyFractionDigits();
  const cost = (deduction && poolCost(deduction, digits)) ?? (sold && catalogCost(sold));
  return orderItemCost(cost ? roundCurrencyCost(cost, digits) : null);
}

function poolCost({ productId, variantId, deductedQuantity }: InventoryDeduction, digits: number): Decimal | null {
  const pool = sql<Pick<ProductRow, 'last_pack_cost_cents' | 'pack_size'>>(
    `SELECT last_pack_cost_cents, pack_size FROM ${variantId ? 'product_variants' : 'products'} WHERE id = ?`,
  ).get(variantId || productId);
  const packCost = pool?.last_pack_cost_cents ?? 0;
  if (!pool || !isPositive(packCost) || !isPositive(deductedQuantity)) return null;
  return costPerUnitOfPack(packCost, pool.pack_size, digits).times(deductedQuantity);
}

function catalogCost({ productId, variantId, quantity }: SoldItem): Decimal | null {
  const variantCost = variantId
    ? sqlValue<Major>('SELECT cost_price FROM product_variants WHERE id = ? AND cost_price > 0').get(variantId)
    : undefined;
  const unitCost = variantCost ?? sqlValue<Major | null>('SELECT cost FROM products WHERE id = ?').get(productId) ?? 0;
  return isPositive(unitCost) && isPositive(quantity) ? costDecimal(unitCost).times(quantity) : null;
}
