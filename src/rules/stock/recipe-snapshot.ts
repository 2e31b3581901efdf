import type { Decimal } from 'decimal.js';
import { isFiniteNumber, isList, isRecord, parseJson } from '../fields.ts';
import type { Major } from '../money.ts';
import { roundToPlaces } from '../rounding.ts';
import { plainSum } from '../tax/decimals.ts';
import { costDecimal, roundCurrencyCost, roundUnitCost } from './costs.ts';
import type { SupplyUnit } from './units.ts';

/** A recipe as it was when a line was sold. Snapshots from before costs were recorded lack the cost fields. */
export interface RecipeSnapshot {
  recipe_id: string;
  product_id: string;
  yield_quantity: number;
  cost_known?: boolean;
  total_ingredient_cost?: Major | null;
  components: RecipeComponent[];
}

export interface RecipeComponent {
  supply_id: string;
  supply_name: string;
  base_unit: SupplyUnit;
  /** What the whole line consumes, in the base unit. */
  quantity: number;
  unit_cost?: Major | null;
  line_cost?: Major | null;
}

/** The frozen cost of one whole sold line. */
export interface OrderItemCost {
  readonly ingredientCost: Major | null;
  readonly ingredientCostKnown: 0 | 1;
}

interface Costed {
  readonly quantity: number;
  readonly unit_cost?: Major | null;
}

const SCALED_QUANTITY_PLACES = 6;

export function orderItemCost(cost: Major | null): OrderItemCost {
  return { ingredientCost: cost, ingredientCostKnown: cost === null ? 0 : 1 };
}

export function componentCost({ quantity, unit_cost }: Costed): Major | null {
  return isFiniteNumber(unit_cost) ? roundUnitCost(costDecimal(quantity).times(unit_cost)) : null;
}

/** The unrounded cost of all components; null when there are none or one of them has no cost. */
export function componentsCost(components: readonly Costed[]): Decimal | null {
  const costs: Decimal[] = [];
  for (const { quantity, unit_cost } of components) {
    if (!isFiniteNumber(unit_cost)) return null;
    costs.push(costDecimal(quantity).times(unit_cost));
  }
  return costs.length > 0 ? plainSum(costs) : null;
}

/** The snapshot of a line whose quantity changed by `ratio`. Cost fields that it lacks stay missing. */
export function scaleRecipeSnapshot(snapshot: RecipeSnapshot, ratio: number, fractionDigits: number): RecipeSnapshot {
  const components = snapshot.components.map((component) => {
    const scaled = { ...component, quantity: roundToPlaces(component.quantity * ratio, SCALED_QUANTITY_PLACES) };
    const line_cost = componentCost(scaled);
    return line_cost !== null || 'line_cost' in component ? { ...scaled, line_cost } : scaled;
  });
  if (snapshot.cost_known === undefined) return { ...snapshot, components };
  const total = snapshot.cost_known === true ? componentsCost(components) : null;
  return {
    ...snapshot,
    cost_known: total !== null,
    total_ingredient_cost: total && roundCurrencyCost(total, fractionDigits),
    components,
  };
}

/** Never throws: a stored snapshot that cannot be read counts as none. */
export function parseRecipeSnapshot(raw: unknown): RecipeSnapshot | null {
  const parsed = parseJson(raw);
  return isRecipeSnapshot(parsed) ? parsed : null;
}

function isRecipeSnapshot(value: unknown): value is RecipeSnapshot {
  return isRecord(value) && isList(value.components);
}

export function extractOrderItemCostFromSnapshot(snapshot: RecipeSnapshot | null): OrderItemCost {
  const total = snapshot?.cost_known === true ? snapshot.total_ingredient_cost : null;
  return orderItemCost(isFiniteNumber(total) ? total : null);
}
