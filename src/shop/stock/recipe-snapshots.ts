/*
 * Fixes what one order line takes from the supplies, then books it. `buildRecipeSnapshot` reads
 * the recipe and its costs once; `applyRecipeSnapshot` works from the snapshot alone, so a restore
 * gives back the quantities that were taken even if the recipe has changed in between.
 */
import { roundCurrencyCost } from '../../rules/stock/costs.ts';
import { isPositive } from '../../rules/stock/pools.ts';
import { componentCost, componentsCost, type RecipeSnapshot } from '../../rules/stock/recipe-snapshot.ts';
import { roundQuantity } from '../../rules/stock/units.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';
import { RecipeServiceError } from './errors.ts';
import { getRecipeByProduct } from './recipes.ts';
import { applySupplyStockChange, type MovementOrigin } from './supply-ledger.ts';

const DIRECTIONS = {
  deplete: { movementType: 'recipe_depletion', sign: -1, reason: 'Recipe depletion' },
  restore: { movementType: 'recipe_restore', sign: 1, reason: 'Recipe restore' },
} as const;

/**
 * The product's recipe scaled to one line, at today's costs; null when the line draws no recipe. The multiplier is the
 * sold variant's, from the catalog and never from the till.
 */
export function buildRecipeSnapshot(
  productId: string,
  orderQuantity: number,
  recipeMultiplier = 1,
  { dineIn = false }: { dineIn?: boolean } = {},
): RecipeSnapshot | null {
  const recipe = getRecipeByProduct(productId);
  // A missing recipe gives undefined here, so this one test covers both no recipe and an inactive
  // one.
  if (recipe?.is_active !== 1) return null;
  const items = recipe.items.filter((item) => !(dineIn && item.takeaway_only));
  // A dine-in line whose ingredients are all for takeaway draws nothing, just like a product
  // without a recipe.
  if (items.length === 0 || !isPositive(orderQuantity)) return null;
  if (!isPositive(recipeMultiplier)) {
    throw new RecipeServiceError(400, 'recipe multiplier must be a positive finite number');
  }

  // Three ordered with a multiplier of 2 and a yield of 4 give 3 * 2 / 4 = 1.5, so an ingredient
  // of 200 base units uses 300.
  const scale = (orderQuantity * recipeMultiplier) / recipe.yield_quantity;
  const components = items.map(({ supply_id, supply_name, base_unit, quantity_in_base, supply_unit_cost }) => {
    // Rounded before it is costed, so that the line cost belongs to the quantity that is booked.
    const used = { quantity: roundQuantity(quantity_in_base * scale), unit_cost: supply_unit_cost };
    return { supply_id, supply_name, base_unit, ...used, line_cost: componentCost(used) };
  });
  const total = componentsCost(components);
  return {
    recipe_id: recipe.id,
    product_id: recipe.product_id,
    yield_quantity: recipe.yield_quantity,
    cost_known: total !== null,
    total_ingredient_cost: total && roundCurrencyCost(total, resolveDbCurrencyFractionDigits()),
    components,
  };
}

export interface SnapshotMove extends Omit<MovementOrigin, 'referenceType'> {
  readonly direction: keyof typeof DIRECTIONS;
}

/** Takes a line's ingredients from the supplies, or gives them back. Must run inside the caller's transaction. */
export function applyRecipeSnapshot(snapshot: RecipeSnapshot, { direction, ...origin }: SnapshotMove): void {
  const { movementType, sign, reason } = DIRECTIONS[direction];
  for (const component of snapshot.components) {
    // The direction alone decides the sign. A component that rounds to zero leaves no ledger row.
    const magnitude = roundQuantity(Math.abs(component.quantity));
    if (magnitude === 0) continue;
    applySupplyStockChange({
      ...origin,
      supplyId: component.supply_id,
      quantityDelta: sign * magnitude,
      movementType,
      unit: component.base_unit,
      reason,
      referenceType: 'order_item',
    });
  }
}
