import type { Minor } from '../money.ts';

/** What supplies, products and variants all say about how they are bought. Null means not set. */
export interface PurchasingFields {
  supplier_id: string | null;
  pack_label: string | null;
  /** Base units in one pack; without it, a pack is one unit. */
  pack_size: number | null;
  /** The level to buy up to. */
  par_level: number | null;
  last_pack_cost_cents: Minor | null;
  purchase_category: string | null;
}
