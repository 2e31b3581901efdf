/** The variant that an order line has chosen, and its price. Orders and the tax preview share both, and so agree. */
import type { ProductVariantRow } from '../../db/rows/catalog.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';

const VARIANT_COLUMNS = [
  'id',
  'product_id',
  'name',
  'sku',
  'price',
  'online_price',
  'track_inventory',
  'inventory_product_id',
  'inventory_deduction_quantity',
  'recipe_multiplier',
  'is_active',
] as const;

const SELECT_VARIANT = `SELECT ${VARIANT_COLUMNS.join(', ')} FROM product_variants WHERE id = ?`;

export type ResolvedVariant = Pick<ProductVariantRow, (typeof VARIANT_COLUMNS)[number]>;

/** Both are set for a line that is sold already: it stays valid, whatever has become of the product's variants. */
interface Leniency {
  readonly allowUnselected?: boolean;
  readonly allowInactive?: boolean;
}

export function loadProductVariant(variantId: string): ResolvedVariant | undefined {
  return sql<ResolvedVariant>(SELECT_VARIANT).get(variantId);
}

/** Null when the line needs no variant and takes the product's price. The product's own state is not checked. */
export function resolveOrderItemVariant(
  product: { readonly id: string; readonly name?: string | null },
  line: { readonly variant_id?: unknown },
  { allowUnselected, allowInactive }: Leniency = {},
): ResolvedVariant | null {
  const sent = line.variant_id ?? '';
  if (typeof sent !== 'string') throw new Refusal(400, 'variant_id must be a string');
  const choice = sent.trim();
  const productName = product.name || product.id;

  if (!choice) {
    if (allowUnselected || !hasActiveVariants(product.id)) return null;
    throw new Refusal(400, `A variant must be selected for ${productName}`);
  }
  const variant = loadProductVariant(choice) ?? refuse(400, `Variant ${choice} was not found`);
  if (variant.product_id !== product.id) {
    throw new Refusal(400, `Variant "${variant.name}" is not an option for ${productName}`);
  }
  if (variant.is_active !== 1 && !allowInactive) throw new Refusal(400, `Variant "${variant.name}" is not available`);
  return variant;
}

export function variantUnitPrice(variant: Pick<ResolvedVariant, 'price' | 'online_price'>, isOnline: boolean): Major {
  return Number(isOnline ? (variant.online_price ?? variant.price) : variant.price);
}

function hasActiveVariants(productId: string): boolean {
  return sqlValue<1>('SELECT 1 FROM product_variants WHERE product_id = ? AND is_active = 1').get(productId) === 1;
}
