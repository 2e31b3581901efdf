/** What a sold line takes from the stock: its pool, its add-ons' pools and its recipe's supplies. */
import type { ProductRow } from '../../db/rows/catalog.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { type InventoryDeduction, resolveInventoryDeduction } from '../../rules/stock/pools.ts';
import type { OrderItemCost, RecipeSnapshot } from '../../rules/stock/recipe-snapshot.ts';
import type { ResolvedVariant } from '../catalog/variant-resolution.ts';
import { adjustProductStock } from '../stock/inventory.ts';
import { resolveOrderItemCost } from '../stock/line-cost.ts';
import { applyRecipeSnapshot, buildRecipeSnapshot } from '../stock/recipe-snapshots.ts';
import { type AddonDraw, moveOrderItemAddonStock } from './addons.ts';

interface SoldLine {
  product: ProductRow;
  variant: ResolvedVariant | null;
  quantity: number;
}

export interface StockPlan {
  deduction: InventoryDeduction | null;
  recipe: RecipeSnapshot | null;
  /** The cost that the line keeps, where it has no recipe and is not to be costed at today's prices. */
  cost?: OrderItemCost;
}

/** By today's catalog. */
export function planLineStock({ product, variant, quantity }: SoldLine, orderType: OrderRow['type']): StockPlan {
  const multiplier = variant?.recipe_multiplier ?? 1;
  return {
    deduction: resolveInventoryDeduction(product, quantity, variant),
    recipe: buildRecipeSnapshot(product.id, quantity, multiplier, { dineIn: orderType === 'dine_in' }),
  };
}

/** The line's record of the plan, which a later return follows, and of its cost. */
export function lineStockColumns(line: SoldLine, { deduction, recipe, cost }: StockPlan): Partial<OrderItemRow> {
  const sold = { productId: line.product.id, variantId: line.variant?.id, quantity: line.quantity };
  const { ingredientCost, ingredientCostKnown } =
    cost && !recipe ? cost : resolveOrderItemCost(recipe, deduction, sold);
  return {
    inventory_deducted_quantity: deduction?.deductedQuantity ?? 0,
    inventory_product_id: deduction?.productId ?? null,
    inventory_variant_id: deduction?.variantId ?? null,
    recipe_snapshot: recipe && JSON.stringify(recipe),
    ingredient_cost: ingredientCost,
    ingredient_cost_known: ingredientCostKnown,
  };
}

/** A sale is never refused for lack of stock. */
export function drawLineStock(
  itemId: number,
  { deduction, recipe }: StockPlan,
  addons: readonly AddonDraw[],
  { actorUserId, at }: { actorUserId: string; at: string },
): void {
  const origin = { referenceId: String(itemId), actorUserId, createdAt: at };
  if (deduction) {
    const { deductedQuantity, ...pool } = deduction;
    const quantityDelta = -deductedQuantity;
    adjustProductStock({ ...pool, ...origin, quantityDelta, movementType: 'sale', referenceType: 'order_item' });
  }
  moveOrderItemAddonStock(addons, { ...origin, direction: 'deplete' });
  if (recipe) applyRecipeSnapshot(recipe, { ...origin, direction: 'deplete' });
}
