/*
 * Stores at most one recipe for a product and works out its costs on every read, from the
 * supplies' present unit costs. Quantities are stored in the unit they were entered in and
 * converted to the supply's base unit by `toItem`; `toRecipe` then adds them up for both single
 * reads and the list. A save checks the whole request first, replaces the rows in one transaction
 * and returns the recipe as read back.
 */
import { withTxn } from '../../db/connection.ts';
import type { RecipeItemRow, RecipeRow, SupplyRow } from '../../db/rows/stock.ts';
import { insertRow, one, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, fieldsOf, isList, toText } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { roundCurrencyCost, roundUnitCost } from '../../rules/stock/costs.ts';
import { componentCost, componentsCost } from '../../rules/stock/recipe-snapshot.ts';
import {
  assertSupplyUnit,
  convertEnteredQuantity,
  convertQuantity,
  enteredNumber,
  type SupplyUnit,
} from '../../rules/stock/units.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';
import { RecipeServiceError } from './errors.ts';
import { prefixedId } from './ids.ts';

type RecipeHead = RecipeRow & { product_name: string | null };
type Ingredient = Pick<RecipeItemRow, 'supply_id' | 'quantity' | 'unit'>;

/**
 * `unit` is the one the recipe was entered in, while `base_unit` is the one the supply is kept and
 * costed in.
 */
interface ItemRow extends Ingredient, Pick<SupplyRow, 'base_unit' | 'unit_cost' | 'takeaway_only'> {
  recipe_id: string;
  supply_name: string;
}

export interface RecipeItem extends Ingredient {
  supply_name: string;
  base_unit: SupplyUnit;
  quantity_in_base: number;
  supply_unit_cost: Major | null;
  component_cost: Major | null;
  takeaway_only: boolean;
}

export interface Recipe extends RecipeHead {
  /**
   * False exactly when both costs below are null.
   */
  cost_known: boolean;
  /** Of one yield. */
  total_cost: Major | null;
  /** Of one unit of the product. */
  unit_cost: Major | null;
  items: RecipeItem[];
}

/**
 * The left join keeps a recipe whose product row is gone; its `product_name` is then null.
 */
const HEADS = 'SELECT r.*, p.name AS product_name FROM recipes r LEFT JOIN products p ON p.id = r.product_id';
const ITEMS = `
  SELECT i.recipe_id, i.supply_id, i.quantity, i.unit, s.name AS supply_name, s.base_unit, s.unit_cost, s.takeaway_only
  FROM recipe_items i JOIN supplies s ON s.id = i.supply_id`;
/**
 * A save gives all items of a recipe the same `created_at`, so the id is needed to keep their
 * order the same between reads.
 */
const ITEM_ORDER = 'ORDER BY i.created_at, i.id';

/**
 * Inactive recipes are returned too, so a caller that sells from one must test `is_active` itself.
 */
export function getRecipeByProduct(productId: string): Recipe | null {
  return withItems(sql<RecipeHead>(`${HEADS} WHERE r.product_id = ?`).get(productId)) ?? null;
}

function getRecipe(id: string): Recipe | undefined {
  return withItems(sql<RecipeHead>(`${HEADS} WHERE r.id = ?`).get(id));
}

export function listRecipes(): Recipe[] {
  // The digits and all the items are read once up front, which avoids two more queries for each
  // recipe.
  const digits = resolveDbCurrencyFractionDigits();
  const items = groupBy(sql<ItemRow>(`${ITEMS} ${ITEM_ORDER}`).all(), (item) => item.recipe_id);
  return sql<RecipeHead>(`${HEADS} ORDER BY p.name COLLATE NOCASE`)
    .all()
    .map((head) => toRecipe(head, items.get(head.id) ?? [], digits));
}

/** Replaces the whole recipe: what the request leaves out goes back to its default. */
export function saveRecipe(requestedProductId: string, input: Fields): Recipe {
  const productId = requireProduct(requestedProductId.trim());
  // Read before the transaction opens, so a refused item leaves the stored recipe untouched.
  const ingredients = readIngredients(input.items);
  const { yield_quantity = 1 } = input;
  const timestamp = now();
  // Only a literal false makes the recipe inactive; leaving the field out makes an inactive recipe
  // active again.
  const head = {
    yield_quantity: readPositive(yield_quantity, 'yield_quantity', 'yield_invalid'),
    is_active: input.is_active === false ? 0 : 1,
    updated_at: timestamp,
  };

  return withTxn(() => {
    // A product that already has a recipe keeps the recipe's id and `created_at`. Its items are
    // deleted and inserted again, so their ids do not survive a save.
    const existingId = recipeIdOf(productId);
    const id = existingId ?? prefixedId('rcp');
    if (existingId) {
      updateRow<RecipeRow>('recipes', id, head);
      sql('DELETE FROM recipe_items WHERE recipe_id = ?').run(id);
    } else {
      insertRow<RecipeRow>('recipes', { id, product_id: productId, ...head, created_at: timestamp });
    }
    for (const ingredient of ingredients) {
      const row = { id: prefixedId('rci'), recipe_id: id, ...ingredient, created_at: timestamp };
      insertRow<RecipeItemRow>('recipe_items', row);
    }
    return one(getRecipe(id));
  });
}

export function deleteRecipe(productId: string): void {
  const id = recipeIdOf(productId);
  if (!id) throw new RecipeServiceError(404, 'Recipe not found', undefined, 'recipe_not_found');
  // The items go first, so that none is left pointing at a missing recipe, and the transaction
  // keeps the two deletes together.
  withTxn(() => {
    sql('DELETE FROM recipe_items WHERE recipe_id = ?').run(id);
    sql('DELETE FROM recipes WHERE id = ?').run(id);
  });
}

function recipeIdOf(productId: string): string | undefined {
  return sqlValue<string>('SELECT id FROM recipes WHERE product_id = ?').get(productId);
}

function withItems(head: RecipeHead | undefined): Recipe | undefined {
  if (!head) return undefined;
  const items = sql<ItemRow>(`${ITEMS} WHERE i.recipe_id = ? ${ITEM_ORDER}`).all(head.id);
  return toRecipe(head, items, resolveDbCurrencyFractionDigits());
}

function toRecipe(head: RecipeHead, rows: ItemRow[], fractionDigits: number): Recipe {
  const items = rows.map(toItem);
  // A supply's unit cost is per base unit, so it must be paired with the converted quantity and
  // not the entered one.
  const total = componentsCost(
    items.map((item) => ({ quantity: item.quantity_in_base, unit_cost: item.supply_unit_cost })),
  );
  // A null total means that the cost is unknown. A total of zero is still a Decimal object and
  // therefore truthy, so `&&` lets it through as a known cost of 0. The cost of one unit is
  // divided from the unrounded total: 8 for a yield of 4 gives 2.
  return {
    ...head,
    cost_known: total !== null,
    total_cost: total && roundUnitCost(total),
    unit_cost: total && roundCurrencyCost(total.div(head.yield_quantity), fractionDigits),
    items,
  };
}

function toItem({ supply_id, supply_name, base_unit, quantity, unit, unit_cost, takeaway_only }: ItemRow): RecipeItem {
  const quantity_in_base = convertQuantity(quantity, unit, base_unit);
  return {
    supply_id,
    supply_name,
    base_unit,
    quantity,
    unit,
    quantity_in_base,
    supply_unit_cost: unit_cost,
    component_cost: componentCost({ quantity: quantity_in_base, unit_cost }),
    takeaway_only: takeaway_only === 1,
  };
}

/**
 * Returns the id it was given, so that a save can check and assign in one step.
 */
function requireProduct(productId: string): string {
  if (!productId) throw new RecipeServiceError(400, 'product_id is required', 'product_missing');
  if (!sqlValue<1>('SELECT 1 FROM products WHERE id = ?').get(productId)) {
    throw new RecipeServiceError(404, 'Product not found', 'product_missing', 'product_not_found');
  }
  return productId;
}

function readIngredients(items: unknown): Ingredient[] {
  if (!isList(items) || items.length === 0) {
    throw new RecipeServiceError(400, 'items must contain at least one supply', 'items_missing');
  }
  const seen = new Set<string>();
  return items.map(fieldsOf).map((item) => {
    // Both spellings of the key are accepted, and an empty `supply_id` falls through to
    // `supplyId`. Ids are trimmed before the duplicate test, so the same id with a space after it
    // counts as a repeat.
    const supplyId = toText(item.supply_id || item.supplyId || '').trim();
    if (!supplyId) throw new RecipeServiceError(400, 'each item requires a supply_id', 'supply_id_missing');
    if (seen.has(supplyId)) throw new RecipeServiceError(400, 'duplicate supply_id in recipe', 'duplicate_supply');
    seen.add(supplyId);
    return readIngredient(supplyId, item);
  });
}

function readIngredient(supplyId: string, item: Fields): Ingredient {
  // A deleted supply is refused like an unknown one.
  const baseUnit = sqlValue<SupplyUnit>('SELECT base_unit FROM supplies WHERE id = ? AND deleted_at IS NULL').get(
    supplyId,
  );
  if (!baseUnit)
    throw new RecipeServiceError(404, `Supply ${supplyId} not found`, 'supply_missing', 'supply_not_found');
  const quantity = readPositive(item.quantity, 'item.quantity', 'quantity_invalid');
  const unit = assertSupplyUnit(item.unit, 'item.unit');
  // Tried now so that a sale can never fail on units.
  convertEnteredQuantity(quantity, unit, baseUnit);
  // The converted value is dropped and the entered pair is kept, because `toItem` converts again
  // on each read.
  return { supply_id: supplyId, quantity, unit };
}

function readPositive(value: unknown, field: string, code: string): number {
  const number = enteredNumber(value, 0);
  // This must come before the next test: NaN is not `<= 0` and would pass it.
  if (!Number.isFinite(number)) throw new RecipeServiceError(400, `${field} must be a finite number`, code);
  if (number <= 0) throw new RecipeServiceError(400, `${field} must be greater than zero`, code);
  return number;
}
