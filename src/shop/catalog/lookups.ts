/** Single catalog rows by id. Products and categories are "live" until deleted, whether active or not. */
import type { AddonGroupRow, AddonRow, CategoryRow, ProductRow, ProductVariantRow } from '../../db/rows/catalog.ts';
import { sql } from '../../db/sql.ts';
import { refuse } from '../../rules/refusal.ts';

export function findLiveProduct(id: string): ProductRow | undefined {
  return sql<ProductRow>('SELECT * FROM products WHERE id = ? AND deleted_at IS NULL').get(id);
}

export function requireLiveProduct(id: string): ProductRow {
  return findLiveProduct(id) ?? refuse(404, 'Product not found');
}

export function findLiveCategory(id: string): CategoryRow | undefined {
  return sql<CategoryRow>('SELECT * FROM categories WHERE id = ? AND deleted_at IS NULL').get(id);
}

export function requireLiveCategory(id: string): CategoryRow {
  return findLiveCategory(id) ?? refuse(404, 'Category not found');
}

/** Active or not. */
export function findVariant(id: string): ProductVariantRow | undefined {
  return sql<ProductVariantRow>('SELECT * FROM product_variants WHERE id = ?').get(id);
}

/** Active or not. */
export function findAddonGroup(id: string): AddonGroupRow | undefined {
  return sql<AddonGroupRow>('SELECT * FROM addon_groups WHERE id = ?').get(id);
}

export function requireAddonGroup(id: string): AddonGroupRow {
  return findAddonGroup(id) ?? refuse(404, 'Addon group not found');
}

/** Active or not. */
export function findAddon(id: string): AddonRow | undefined {
  return sql<AddonRow>('SELECT * FROM addons WHERE id = ?').get(id);
}
