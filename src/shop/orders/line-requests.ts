/** The lines that a till asks for, when it places an order or adds to one. */
import { isList, isRecord } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { validateItemNotes } from '../settings/text-limits.ts';
import { type ResolvedAddon, resolveItemAddons } from './addons.ts';
import type { StockPlan } from './line-stock.ts';
import { readOptionalId, readOptionalText } from './validation.ts';

const MAX_ORDER_ITEMS = 200;

/** The `unknown` fields can only be validated against the product, when the line is priced. */
export interface LineRequest {
  product_id: string | null;
  quantity: unknown;
  variant_id?: unknown;
  price_override?: unknown;
  addons: readonly ResolvedAddon[];
  special_instructions: string | null;
  variant_selection?: unknown;
  modifier_selection?: unknown;
  /** A line that continues a sold one keeps its price and discount, also when the product is no longer on sale. */
  preserveUnitPrice?: { unitPrice: Major; discount: Major };
  /** The remainder of a sold line also keeps its variant, and its share of that line's stock and cost. */
  preserveSelections?: StockPlan;
  /** The guest has it already, so it is recorded as it was chosen, whatever has become of the menu since. */
  isAlreadySold?: boolean;
}

/** A line of a cart, with what only a new order makes use of. */
export interface CartLine extends LineRequest {
  /** The till's own key, which names the line in the order's tax snapshot. */
  id: string | null;
  stamp_reward: boolean;
  offline_unit_total: unknown;
}

export function readItemList(items: unknown): unknown[] {
  if (!isList(items) || items.length === 0) throw new Refusal(400, 'At least one item is required');
  if (items.length > MAX_ORDER_ITEMS) {
    throw new Refusal(400, `A maximum of ${MAX_ORDER_ITEMS} items is allowed per request`);
  }
  return items;
}

/** Picks the fields one by one, so that a till can never set those that relax a check. */
export function readCartLine(
  item: unknown,
  terms: { deferStockDeduction: boolean; isAlreadySold?: boolean },
): CartLine {
  if (!isRecord(item)) throw new Refusal(400, 'Invalid order item');
  const special_instructions = readOptionalText(item.special_instructions, 'special_instructions');
  validateItemNotes(special_instructions);
  const product_id = readOptionalId(item.product_id, 'product_id');
  return {
    id: typeof item.id === 'string' || typeof item.id === 'number' ? String(item.id) : null,
    product_id,
    quantity: item.quantity,
    variant_id: item.variant_id,
    price_override: item.price_override,
    addons: resolveItemAddons(product_id, item.addons, item.quantity, terms),
    special_instructions,
    variant_selection: item.variant_selection,
    modifier_selection: item.modifier_selection,
    stamp_reward: item.stamp_reward === true,
    offline_unit_total: item.offline_unit_total,
    isAlreadySold: terms.isAlreadySold,
  };
}
