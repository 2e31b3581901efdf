/** A new quantity for a placed line. It keeps its unit price, and its discount is carried by fixed rules. */
import type { OrderItemAddonRow, OrderItemRow } from '../../db/rows/sales.ts';
import { one, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import type { PricedAddon } from '../../rules/orders/line-amounts.ts';
import { refuse } from '../../rules/refusal.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import {
  extractOrderItemCostFromSnapshot,
  orderItemCost,
  parseRecipeSnapshot,
  scaleRecipeSnapshot,
} from '../../rules/stock/recipe-snapshot.ts';
import { DISCOUNT_TYPES, type Discount, discountAmount } from '../billing/discount-policy.ts';
import { moveStampRedemption } from '../customers/stamps/gifts.ts';
import { listLineAddons, type ResolvedAddon, resolveItemAddons } from '../orders/addons.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { insertOrderItems } from '../orders/line-insertion.ts';
import type { StockPlan } from '../orders/line-stock.ts';
import { findSoldProduct, lineTaxColumns } from '../orders/line-taxes.ts';
import { carryPriceOverride } from '../orders/price-overrides.ts';
import { findOrderCustomer, parseItemJson } from '../orders/records.ts';
import { validateProductQuantity } from '../orders/validation.ts';
import { getTenantFractionDigits } from '../settings/regional.ts';
import { validateItemNotes } from '../settings/text-limits.ts';
import { orderItemInventoryTarget } from '../stock/inventory.ts';
import { calculateItemTax } from '../tax/document-taxes.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';
import type { OrderAndLine } from './order-gates.ts';
import { pricedAddon } from './placed-lines.ts';

/**
 * Rounding removes floating-point residue from quantities: 0.3 - 0.1 gives 0.19999999999999998,
 * which becomes 0.2.
 */
const QUANTITY_PLACES = 6;

/**
 * The part of a logged discount that is copied to the audit entry of a continuing line.
 */
interface AppliedDiscount {
  discount_type: Discount['type'];
  discount_value: number;
  approved_by?: string;
}

const roundedQuantity = (quantity: number) => roundToPlaces(quantity, QUANTITY_PLACES);
/**
 * Scales stock already drawn to a new quantity. With 1.5 drawn for 3 units, a change to 2 leaves a
 * share of 1. Null counts as nothing drawn.
 */
const shareOf = (drawn: number | null, ratio: number) => roundedQuantity((drawn ?? 0) * ratio);

/** For a line that the kitchen has started. The dropped units are waste: no stock moves. Gives their number. */
export function reduceInPlace({ order, line }: OrderAndLine, quantity: number): number {
  // The product is needed for the quantity rules and the tax, so a line whose product cannot be
  // found is refused before anything is written.
  const product = findSoldProduct(line.product_id) ?? refuse(404, `Product ${line.product_id} not found`);
  validateProductQuantity(product, quantity);
  const addons = listLineAddons(line.id);
  const base = baseFor(line, addons.map(pricedAddon), quantity);
  // The discount is settled against the new base first, because the subtotal and then the tax are
  // built on it.
  const discount = resolveEditedItemDiscountAmount(line, base, quantity, false);
  const subtotal = Math.max(0, roundToPlaces(base - discount, getTenantFractionDigits()));
  const tax = calculateItemTax(getTenantTaxContext(), product, subtotal, findOrderCustomer(order));

  // Below 1 here, since applyEdit sends only reductions this way. From 4 units to 1 it is 0.25, so
  // the row keeps a quarter of its drawn stock and cost, and the rest is no longer attributed to
  // the line.
  const ratio = quantity / line.quantity;
  const { recipe, cost } = scaledCosts(line, ratio);
  updateRow<OrderItemRow>('order_items', line.id, {
    quantity,
    inventory_deducted_quantity: shareOf(line.inventory_deducted_quantity, ratio),
    recipe_snapshot: recipe ? JSON.stringify(recipe) : line.recipe_snapshot,
    ingredient_cost: cost.ingredientCost,
    ingredient_cost_known: cost.ingredientCostKnown,
    subtotal,
    discount_amount: discount,
    ...lineTaxColumns(subtotal, tax),
    updated_at: now(),
  });
  // An add-on's quantity is per unit of the line, so it stays as it is. Only the stock drawn for
  // it shrinks with the line.
  for (const { id, inventory_deducted_quantity: drawn } of addons) {
    updateRow<OrderItemAddonRow>('order_item_addons', id, { inventory_deducted_quantity: shareOf(drawn, ratio) });
  }
  return roundedQuantity(line.quantity - quantity);
}

/**
 * Writes the line that takes a pending line's place, or that holds the extra units beside a started one, and gives its
 * id. Takes the old line as it was read before the edit.
 */
export function continueLine({ order, line }: OrderAndLine, total: number, actorUserId: string): number {
  // A pending line is replaced whole, so the new line gets the full total. A started line stays,
  // so the new one gets the difference: from 3 to 5 that is 2. This rests on the status read
  // before the cancellation.
  const extraLineOnly = line.status !== 'pending';
  const quantity = extraLineOnly ? roundedQuantity(total - line.quantity) : total;
  validateItemNotes(line.special_instructions);
  // A lower quantity is always valid, whatever the catalog says now. A higher one needs the item to be still on sale.
  const ratio = total < line.quantity ? total / line.quantity : undefined;
  // A set ratio means a lower quantity: add-ons are copied and their stock scaled. Otherwise the
  // catalog is consulted. The test is safe for any accepted edit because the total is above zero,
  // so the ratio cannot be 0.
  const addons = ratio ? keptAddons(line, ratio) : reorderedAddons({ order, line }, quantity);
  const discount = resolveEditedItemDiscountAmount(line, baseFor(line, addons, quantity), quantity, extraLineOnly);

  const { product_id, variant_id, variant_selection, modifier_selection, special_instructions } = parseItemJson(line);
  // The old unit price and the resolved discount are handed over as fixed figures. The old line's
  // stock and cost figures go along only for a lower quantity; without them the insertion has no
  // preserved plan.
  const request = {
    product_id,
    variant_id,
    variant_selection,
    modifier_selection,
    special_instructions,
    quantity,
    addons,
    preserveUnitPrice: { unitPrice: line.unit_price, discount },
    preserveSelections: ratio ? keptStock(line, ratio) : undefined,
  };
  const itemId = one(insertOrderItems(order, [request], { actorUserId })[0]);
  carryPriceOverride(line.id, itemId);
  // The redemption follows the line that replaces the old one. An extra line leaves it with the
  // started line, which keeps the gift.
  if (!extraLineOnly) moveStampRedemption(line.id, itemId);

  // The discount's details are looked up by line id, so the new line needs its own entry. Without
  // it, a later quantity edit would no longer know that the discount was a percentage. An extra
  // line that receives no discount gets no entry.
  const details = discount > 0 && getAppliedItemDiscountDetails(line.id);
  if (details) {
    recordOrderAudit({ orderId: order.id, orderItemId: itemId, actorUserId, action: 'item_discount_applied', details });
  }
  return itemId;
}

/**
 * Add-on quantities are per unit, so they are multiplied by the line's quantity as well. A price
 * of 5 with two add-ons at 1.50 and a quantity of 3 gives (5 + 3) * 3 = 24.
 */
function baseFor({ unit_price }: OrderItemRow, addons: readonly PricedAddon[], quantity: number): Major {
  return (unit_price + sumOf(addons, (addon) => addon.price * addon.quantity)) * quantity;
}

/**
 * Copies the add-ons from the line's own rows without asking the catalog. A ratio of 1 keeps the
 * drawn quantities as they are, apart from rounding.
 */
function keptAddons(line: OrderItemRow, ratio: number): ResolvedAddon[] {
  return listLineAddons(line.id).map((row) => ({
    id: row.addon_id,
    name: row.addon_name,
    ...pricedAddon(row),
    inventory_deducted_quantity: shareOf(row.inventory_deducted_quantity, ratio),
  }));
}

/** Today's catalog validates the add-ons and decides their stock, but they keep the prices they were sold for. */
function reorderedAddons({ order, line }: OrderAndLine, quantity: number): ResolvedAddon[] {
  const sold = keptAddons(line, 1);
  const stock = { deferStockDeduction: isUnreleasedOrderRow(order) };
  // The sold price is put back by add-on id: one sold at 1.00 and now listed at 1.50 stays at
  // 1.00. The resolved price stands only where no sold add-on has that id.
  return resolveItemAddons(line.product_id, sold, quantity, stock).map((addon) => ({
    ...addon,
    price: sold.find(({ id }) => id === addon.id)?.price ?? addon.price,
  }));
}

/**
 * Describes the stock the shorter line should hold, taken from what the old one drew. The
 * deduction names the inventory target where there is one and the line's own product otherwise. If
 * nothing was drawn, it is null rather than a deduction of zero.
 */
function keptStock(line: OrderItemRow, ratio: number): StockPlan {
  const pool = orderItemInventoryTarget(line);
  const deductedQuantity = shareOf(line.inventory_deducted_quantity, ratio);
  const source = { productId: pool?.productId ?? line.product_id, variantId: pool?.variantId ?? undefined };
  return { deduction: deductedQuantity > 0 ? { ...source, deductedQuantity } : null, ...scaledCosts(line, ratio) };
}

/**
 * Prefers the recipe snapshot, scaling it and taking the cost from the result, so that both agree.
 * Without one, a known stored cost is scaled: 6.00 for 3 units becomes 4.00 for 2. An unknown cost
 * is passed on as null, so it does not turn into a cost of zero.
 */
function scaledCosts({ recipe_snapshot, ingredient_cost, ingredient_cost_known }: OrderItemRow, ratio: number) {
  const decimals = getTenantFractionDigits();
  const stored = parseRecipeSnapshot(recipe_snapshot);
  const recipe = stored && scaleRecipeSnapshot(stored, ratio, decimals);
  if (recipe) return { recipe, cost: extractOrderItemCostFromSnapshot(recipe) };
  const isKnown = ingredient_cost_known === 1 && ingredient_cost !== null;
  return { recipe, cost: orderItemCost(isKnown ? roundToPlaces(ingredient_cost * ratio, decimals) : null) };
}

/** A percentage is recalculated. A fixed amount, including a gift, stays the same and is never given twice. */
function resolveEditedItemDiscountAmount(
  line: OrderItemRow,
  base: Major,
  quantity: number,
  extraLineOnly: boolean,
): Major {
  // Must come before the audit lookup. Taking a discount back leaves its item_discount_applied
  // entry in the log, and only the zero amount on the line shows that it no longer applies.
  if (!(line.discount_amount > 0)) return 0;
  const decimals = getTenantFractionDigits();
  const applied = getAppliedItemDiscountDetails(line.id);
  // Worked out afresh on the new base, for an extra line too: 10 percent gives 3 on a base of 30
  // and 2 on a base of 20.
  if (applied?.discount_type === 'percentage') {
    return Math.min(base, discountAmount({ type: 'percentage', value: applied.discount_value }, base, decimals));
  }
  // The started line still carries the whole fixed amount, so the extra line gets none of it.
  if (extraLineOnly) return 0;
  // Used only when the log holds no usable details. The amount then follows the quantity: 6 on 3
  // units becomes 4 on 2. The zero check avoids a division by zero.
  const scaled = line.quantity > 0 ? line.discount_amount * (quantity / line.quantity) : line.discount_amount;
  // The logged value takes precedence over the stored amount, which may have been cut to fit a
  // small base. A fixed 5 on a base of 4 gives 4, and gives 5 again once the base allows it.
  return Math.min(base, roundToPlaces(applied?.discount_value ?? scaled, decimals));
}

/** The line stores only the amount of its discount. The type and the entered value are in the audit log. */
function getAppliedItemDiscountDetails(itemId: number): AppliedDiscount | null {
  // The highest id is the latest discount applied to the line. The unary plus keeps SQLite from
  // using an index on action for that condition, which leaves the search to the order_item_id
  // condition.
  const newest = sqlValue<string | null>(
    `SELECT details_json FROM order_audit_log WHERE order_item_id = ? AND +action = 'item_discount_applied'
     ORDER BY id DESC LIMIT 1`,
  ).get(itemId);
  // Log details are stored as free JSON, so type and value are checked again before use. When
  // either does not fit, the null result makes the caller scale the stored amount instead.
  const { discount_type, discount_value, approved_by } = fieldsOf(parseJson(newest));
  if (!isOneOf(DISCOUNT_TYPES, discount_type) || typeof discount_value !== 'number') return null;
  return { discount_type, discount_value, ...(typeof approved_by === 'string' && { approved_by }) };
}
