/** The add-ons of a line: checking a choice against the catalog, storing it as sold, and moving the pools it drew. */
import type { AddonGroupRow, AddonRow } from '../../db/rows/catalog.ts';
import type { OrderItemAddonRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { fieldsOf, isFiniteNumber, isList } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { findAddon, findAddonGroup } from '../catalog/lookups.ts';
import { adjustProductStock, type StockMove } from '../stock/inventory.ts';

/** What a whole line takes from an add-on's own pool. The id is null once the add-on has left the catalog. */
export interface AddonDraw {
  id: string | null;
  inventory_deducted_quantity: number;
}

export interface ResolvedAddon extends AddonDraw {
  name: string;
  price: Major;
  /** For each unit of the line. */
  quantity: number;
}

interface BrokenGroupRule {
  rule: 'single' | 'maximum' | 'minimum';
  limit: number;
}

type AddonMove = Pick<StockMove, 'referenceId' | 'reason' | 'actorUserId' | 'createdAt'> & {
  direction: keyof typeof DIRECTIONS;
};

const DIRECTIONS = {
  deplete: { sign: -1, movementType: 'sale' },
  restore: { sign: 1, movementType: 'cancel_restore' },
} as const;

/** The request is well-formed, but the menu does not offer this choice. */
export class AddonChoiceRefusal extends Refusal {
  constructor(message: string) {
    super(400, message);
  }
}

/** Names and prices come from the catalog, never from the till. Stock is not checked: a sale may make it negative. */
export function resolveItemAddons(
  productId: string | null,
  requested: unknown,
  lineQuantity: unknown,
  { deferStockDeduction = false, isAlreadySold = false } = {},
): ResolvedAddon[] {
  const groups = isAlreadySold ? [] : linkedAddonGroups(productId);
  const chosen = (isList(requested) ? requested : []).filter(Boolean).map((entry) => {
    const { id, quantity } = fieldsOf(entry);
    const addon = requireAddon(id);
    if (!isAlreadySold) assertAddonOffered(addon, groups);
    return { addon, quantity: readAddonQuantity(addon, quantity) };
  });
  for (const group of groups.filter(({ is_active }) => is_active === 1)) {
    const ofGroup = chosen.filter(({ addon }) => addon.addon_group_id === group.id);
    assertGroupRules(
      group,
      ofGroup.map(({ quantity }) => quantity),
    );
  }

  const drawingUnits = !deferStockDeduction && isFiniteNumber(lineQuantity) && lineQuantity > 0 ? lineQuantity : 0;
  return chosen.map(({ addon, quantity }) => ({
    id: addon.id,
    name: addon.name,
    price: Number(addon.price) || 0,
    quantity,
    inventory_deducted_quantity: addon.track_inventory === 1 ? drawingUnits * quantity : 0,
  }));
}

/** The product's own groups, then its category's, each once. */
export function linkedAddonGroups(productId: string | null): AddonGroupRow[] {
  return sql<AddonGroupRow>(
    `SELECT addon_groups.* FROM (
       SELECT addon_group_id, 0 AS inherited FROM addon_group_product WHERE product_id = @productId
       UNION ALL
       SELECT addon_group_id, 1 FROM category_addon_groups
       WHERE category_id = (SELECT category_id FROM products WHERE id = @productId)
     ) AS link CROSS JOIN addon_groups ON addon_groups.id = link.addon_group_id
     GROUP BY addon_groups.id ORDER BY MIN(inherited), addon_groups.id`,
  ).all({ productId });
}

function requireAddon(id: unknown): AddonRow {
  if (typeof id !== 'string' || !id) throw new Refusal(400, 'Each add-on must reference a valid catalog add-on ID');
  const addon = findAddon(id);
  if (!addon) throw new AddonChoiceRefusal(`Add-on "${id}" was not found`);
  return addon;
}

function assertAddonOffered({ name, is_active, addon_group_id }: AddonRow, groups: readonly AddonGroupRow[]): void {
  if (is_active !== 1 || (addon_group_id && findAddonGroup(addon_group_id)?.is_active !== 1)) {
    throw new AddonChoiceRefusal(`Add-on "${name}" is not available`);
  }
  if (!groups.some(({ id }) => id === addon_group_id)) {
    throw new AddonChoiceRefusal(`Add-on "${name}" is not available for this product`);
  }
}

function readAddonQuantity({ name }: AddonRow, sent: unknown): number {
  const quantity = sent ?? 1;
  if (typeof quantity === 'number' && Number.isInteger(quantity) && quantity > 0) return quantity;
  throw new Refusal(400, `Invalid add-on quantity for "${name}": must be a positive integer`);
}

/** The first of its rules that these quantities of a group's add-ons break, if any. */
export function brokenGroupRule(group: AddonGroupRow, quantities: readonly number[]): BrokenGroupRule | undefined {
  const total = sumOf(quantities, (quantity) => quantity);
  const maximum = group.max_selection;
  const minimum = Math.max(group.is_required ? 1 : 0, group.min_selection ?? 0);
  if (!group.allow_multiple_quantities && quantities.some((quantity) => quantity > 1))
    return { rule: 'single', limit: 1 };
  if (maximum !== null && total > maximum) return { rule: 'maximum', limit: maximum };
  return total < minimum ? { rule: 'minimum', limit: minimum } : undefined;
}

function assertGroupRules(group: AddonGroupRow, quantities: readonly number[]): void {
  const broken = brokenGroupRule(group, quantities);
  if (!broken) return;
  const messages = {
    single: `Add-on group "${group.name}" does not allow multiple quantities`,
    maximum: `Total add-on quantity for group "${group.name}" exceeds maximum allowed (${broken.limit})`,
    minimum: `Selection for group "${group.name}" requires at least ${broken.limit} item(s)`,
  };
  throw new AddonChoiceRefusal(messages[broken.rule]);
}

/** An add-on that is no longer in the catalog is stored by its name and price alone. */
export function insertOrderItemAddons(itemId: number, addons: readonly ResolvedAddon[], createdAt: string): void {
  for (const { id, name, price, quantity, inventory_deducted_quantity } of addons) {
    if (!name) continue;
    sql(
      `INSERT INTO order_item_addons
         (order_item_id, addon_id, addon_name, price, quantity, inventory_deducted_quantity, created_at)
       VALUES (?, (SELECT id FROM addons WHERE id = ?), ?, ?, ?, ?, ?)`,
    ).run(
      itemId,
      id,
      name,
      price,
      Math.max(1, Math.floor(quantity)),
      Math.max(0, inventory_deducted_quantity),
      createdAt,
    );
  }
}

export function listLineAddons(itemId: number): OrderItemAddonRow[] {
  return sql<OrderItemAddonRow>('SELECT * FROM order_item_addons WHERE order_item_id = ? ORDER BY id').all(itemId);
}

/** What the line drew when it was sold. A return follows this record and not the catalog, which may have changed. */
export function orderItemAddonStockLines(itemId: number): AddonDraw[] {
  return sql<AddonDraw>(
    `SELECT addon_id AS id, inventory_deducted_quantity FROM order_item_addons
     WHERE order_item_id = ? AND inventory_deducted_quantity > 0 ORDER BY order_item_addons.id`,
  ).all(itemId);
}

/** Neither a sale nor a return is ever refused for lack of stock. */
export function moveOrderItemAddonStock(draws: readonly AddonDraw[], { direction, ...origin }: AddonMove): void {
  const { sign, movementType } = DIRECTIONS[direction];
  for (const { id, inventory_deducted_quantity: drawn } of draws) {
    if (!id || drawn <= 0) continue;
    adjustProductStock({
      ...origin,
      addonId: id,
      quantityDelta: sign * drawn,
      movementType,
      referenceType: 'order_item',
    });
  }
}
