/** A release examines each line against the catalog as it is now, and takes its stock. Prices and taxes stay as sold. */
import type { AddonRow, ProductRow } from '../../db/rows/catalog.ts';
import type { OrderItemAddonRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { INVENTORY_QUANTITY_PRECISION } from '../../rules/stock/pools.ts';
import type { RecipeSnapshot } from '../../rules/stock/recipe-snapshot.ts';
import { findAddon, findAddonGroup, findLiveProduct } from '../catalog/lookups.ts';
import { resolveOrderItemVariant } from '../catalog/variant-resolution.ts';
import { type AddonDraw, brokenGroupRule, linkedAddonGroups, listLineAddons } from '../orders/addons.ts';
import { drawLineStock, lineStockColumns, planLineStock } from '../orders/line-stock.ts';
import { listOrderItems } from '../orders/records.ts';
import { InventoryServiceError, RecipeServiceError, SupplyServiceError } from '../stock/errors.ts';

/** A line can no longer go to the kitchen. Staff read the message on the blocked order. */
class ReleaseHoldError extends Error {
  override readonly name = 'ReleaseHoldError';
}

const HOLD_ERRORS = [ReleaseHoldError, InventoryServiceError, RecipeServiceError, SupplyServiceError];

/** Whether staff can fix the error in the catalog. Any other error is a failure of the system. */
export function isCatalogOrStockHoldError(error: unknown): error is Error {
  if (HOLD_ERRORS.some((kind) => error instanceof kind)) return true;
  return error instanceof Refusal && (error.status === 400 || error.status === 404);
}

/** Must run in a savepoint of its own: a hold on a later line has to undo what the earlier ones took. */
export function releaseLines(order: OrderRow, actorUserId: string | undefined, at: string): void {
  if (!actorUserId) hold('No staff user exists to attribute inventory depletion for this order.');
  const lines = listOrderItems(order.id).filter(({ status }) => !isTerminalItemStatus(status));
  if (lines.length === 0) hold('Order has no active items to release to the kitchen.');
  for (const line of lines) releaseLine(line, order, { actorUserId, at });
}

function releaseLine(line: OrderItemRow, order: OrderRow, origin: { actorUserId: string; at: string }): void {
  const product = productOnSale(line);
  const sold = { product, variant: resolveOrderItemVariant(product, line), quantity: line.quantity };
  const addons = recordAddonDraws(line, product);

  const plan = planLineStock(sold, order.type);
  if (plan.deduction && !findLiveProduct(plan.deduction.productId)) {
    hold(`Linked inventory product for "${product.name}" is unavailable.`);
  }
  if (plan.recipe) assertSuppliesExist(plan.recipe, product);

  drawLineStock(line.id, plan, addons, origin);
  updateRow<OrderItemRow>('order_items', line.id, {
    ...lineStockColumns(sold, plan),
    status: 'pending',
    updated_at: origin.at,
  });
}

function productOnSale(line: OrderItemRow): ProductRow {
  const product =
    findLiveProduct(line.product_id) ?? hold(`Product "${line.product_name}" is no longer available in the catalog.`);
  if (product.is_active !== 1) hold(`Product "${product.name}" is currently inactive.`);

  const inactiveCategory = sqlValue<string>('SELECT name FROM categories WHERE id = ? AND COALESCE(is_active, 0) = 0');
  const category = inactiveCategory.get(product.category_id);
  if (category !== undefined) hold(`Category "${category}" for "${product.name}" is currently inactive.`);
  return product;
}

/** Checks the line's add-ons and notes on each what it takes from its pool. */
function recordAddonDraws(line: OrderItemRow, product: ProductRow): AddonDraw[] {
  const groups = linkedAddonGroups(product.id);
  const chosen = listLineAddons(line.id).map((row) => {
    const addon = addonOnSale(row, product);
    if (!groups.some(({ id }) => id === addon.addon_group_id)) {
      hold(`Add-on "${addon.name}" is no longer linked to "${product.name}".`);
    }
    const quantity = row.quantity || 1;
    const needed = roundToPlaces(line.quantity * quantity, INVENTORY_QUANTITY_PRECISION);
    const draw = { inventory_deducted_quantity: addon.track_inventory === 1 ? Math.max(0, needed) : 0 };
    updateRow<OrderItemAddonRow>('order_item_addons', row.id, draw);
    return { id: addon.id, ...draw, groupId: addon.addon_group_id, count: Math.max(1, Math.floor(quantity)) };
  });

  for (const group of groups.filter(({ is_active }) => is_active === 1)) {
    const counts = chosen.filter(({ groupId }) => groupId === group.id).map(({ count }) => count);
    const broken = brokenGroupRule(group, counts);
    if (!broken) continue;
    const messages = {
      single: `Add-on group "${group.name}" on "${product.name}" no longer allows multiple quantities.`,
      maximum: `Add-on group "${group.name}" on "${product.name}" exceeds maximum allowed (${broken.limit}).`,
      minimum: `Required add-on group "${group.name}" on "${product.name}" needs at least ${broken.limit} selection(s).`,
    };
    hold(messages[broken.rule]);
  }
  return chosen;
}

function addonOnSale({ addon_id, addon_name }: OrderItemAddonRow, product: ProductRow): AddonRow {
  if (!addon_id) hold(`Add-on "${addon_name}" on "${product.name}" is missing a catalog reference.`);
  const addon =
    findAddon(addon_id) ?? hold(`Add-on "${addon_name}" on "${product.name}" was removed from the catalog.`);
  const groupIsOff = addon.addon_group_id && findAddonGroup(addon.addon_group_id)?.is_active !== 1;
  if (addon.is_active !== 1 || groupIsOff) hold(`Add-on "${addon.name}" on "${product.name}" is currently inactive.`);
  return addon;
}

function assertSuppliesExist({ components }: RecipeSnapshot, product: ProductRow): void {
  const liveSupply = sqlValue<1>('SELECT 1 FROM supplies WHERE id = ? AND deleted_at IS NULL');
  const missing = components.find(({ supply_id }) => !liveSupply.get(supply_id));
  if (missing) hold(`Recipe supply "${missing.supply_name}" for "${product.name}" is unavailable.`);
}

function hold(reason: string): never {
  throw new ReleaseHoldError(reason);
}
