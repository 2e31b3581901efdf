/*
 * Turns low or empty items into purchase lines and ranks those lines by urgency.
 * `computeRestockLine` measures the shortage against a target level, divides it by the pack size
 * and lets `packsToBuy` settle on whole packs, from which quantity and cost follow.
 * `compareRestockUrgency` needs only the finished lines.
 */
import { compareTexts } from '../lists.ts';
import type { Minor } from '../money.ts';
import { roundToPlaces } from '../rounding.ts';
import type { PurchasingFields } from './purchasing-fields.ts';

const QUANTITY_DIGITS = 8;

/** A supply, product or variant that is at or below its threshold, or is out of stock. */
export interface RestockCandidate extends PurchasingFields {
  kind: 'supply' | 'product' | 'variant';
  id: string;
  product_id: string | null;
  name: string;
  unit: string;
  stock_quantity: number;
  low_stock_threshold: number | null;
}

type Kept = 'kind' | 'id' | 'product_id' | 'name' | 'unit' | 'low_stock_threshold' | 'par_level' | 'pack_label';

export interface RestockLine extends Pick<RestockCandidate, Kept> {
  category: string | null;
  stock: number;
  stock_status: 'out' | 'low';
  target_level: number;
  pack_size: number | null;
  purchase_unit: 'pack' | 'base';
  packs_to_buy: number;
  /** What the purchase adds, in `unit`. */
  buy_quantity: number;
  /** Of one pack. */
  unit_cost_cents: Minor | null;
  /**
   * Null without a price, so that an unknown cost is not taken for a free purchase.
   */
  line_total_cents: Minor | null;
  missing_price: boolean;
  negative_stock: boolean;
}

/** Applied before rounding up, so that floating-point noise never adds a pack. */
const tidy = (value: number) => roundToPlaces(value, QUANTITY_DIGITS);

export function computeRestockLine(row: RestockCandidate): RestockLine {
  const stock = row.stock_quantity;
  // A par level of 0 counts as set, because `??` skips only null and undefined. With stock 4, par
  // 24 and packs of 12, 20 units or 1.67 packs are short, so 2 are bought.
  const target = row.par_level ?? row.low_stock_threshold ?? 0;
  const packSize = row.pack_size !== null && row.pack_size > 0 ? row.pack_size : null;
  const packs = packsToBuy(row, tidy(Math.max(0, tidy(target - stock)) / (packSize ?? 1)));
  const price = row.last_pack_cost_cents;
  return {
    kind: row.kind,
    id: row.id,
    product_id: row.product_id,
    name: row.name,
    category: row.purchase_category?.trim() || null,
    unit: row.unit,
    stock,
    stock_status: stock <= 0 ? 'out' : 'low',
    low_stock_threshold: row.low_stock_threshold,
    par_level: row.par_level,
    target_level: target,
    pack_label: row.pack_label,
    pack_size: packSize,
    purchase_unit: packSize === null ? 'base' : 'pack',
    packs_to_buy: packs,
    buy_quantity: tidy(packs * (packSize ?? 1)),
    unit_cost_cents: price,
    line_total_cents: price === null ? null : exactAmount(packs * price, 'Restock line total'),
    missing_price: price === null,
    negative_stock: stock < 0,
  };
}

/**
 * `packsShort` must arrive as a fraction: exactly 1 pack short stays 1 with a par level, but
 * becomes 2 when neither level is set.
 */
function packsToBuy(row: RestockCandidate, packsShort: number): number {
  if (row.par_level !== null) return Math.ceil(packsShort);
  // With neither a par level nor a threshold, buy just enough to bring the stock above zero.
  if (row.low_stock_threshold === null) return Math.floor(packsShort) + 1;
  // An item exactly at its threshold is 0 packs short and still gets one.
  return Math.max(Math.ceil(packsShort), row.stock_quantity <= row.low_stock_threshold ? 1 : 0);
}

/**
 * Above 2^53 - 1 a double can no longer tell all neighbouring integers apart. Fractions, NaN and
 * infinities are refused too.
 */
export function exactAmount(amount: Minor, name: string): Minor {
  if (!Number.isSafeInteger(amount)) throw new Error(`${name} exceeds the supported amount range`);
  return amount;
}

/** Negative when `a` is the more urgent. */
export function compareRestockUrgency(a: RestockLine, b: RestockLine, collator: Intl.Collator): number {
  // Each step counts only when those before it give 0, and the ids settle equal names.
  return (
    Number(b.stock_status === 'out') - Number(a.stock_status === 'out') ||
    relativeStock(a) - relativeStock(b) ||
    collator.compare(a.name, b.name) ||
    compareTexts(a.id, b.id)
  );
}

/**
 * Stock 2 of threshold 10 gives 0.2 and sorts before 3 of 5 at 0.6. A threshold of 0 is never
 * divided by.
 */
function relativeStock({ stock, low_stock_threshold: threshold }: RestockLine): number {
  return threshold !== null && threshold > 0 ? stock / threshold : stock;
}
