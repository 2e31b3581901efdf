/** Catalog rows as the API shows them: flags as booleans, JSON columns parsed. */
import type { AddonRow, ProductRow, ProductVariantRow } from '../../db/rows/catalog.ts';
import { parseJson } from '../../rules/fields.ts';
import type { AddonGroupWithAddons, ProductRelations } from './relations.ts';

type ConvertedColumns = 'is_active' | 'track_inventory' | 'allow_fractional_quantity' | 'tags' | 'dietary_tags';

/** A whole row, or a listed one, which carries `has_image` in place of the image. */
type ShownProduct = Pick<ProductRow, ConvertedColumns> & { image_url?: string | null; has_image?: number };

/** Relations that are not given are left out of the record, except `variants`, which is then null. */
export function serializeProduct<Row extends ShownProduct>(row: Row, relations: Partial<ProductRelations> = {}) {
  const { category, addon_groups, addon_group_ids, variants } = relations;
  return {
    ...row,
    is_active: row.is_active === 1,
    track_inventory: row.track_inventory === 1,
    allow_fractional_quantity: row.allow_fractional_quantity === 1,
    has_image: Boolean(row.has_image ?? row.image_url),
    tags: parseTags(row.tags),
    dietary_tags: parseTags(row.dietary_tags),
    category: category && { ...category, is_active: category.is_active === 1 },
    addon_groups: addon_groups?.map(serializeAddonGroup),
    addon_group_ids,
    variants: variants?.map(serializeVariant) ?? null,
  };
}

function parseTags(stored: string | null): unknown {
  return parseJson(stored) ?? [];
}

function serializeVariant(row: ProductVariantRow) {
  return { ...row, track_inventory: row.track_inventory === 1, is_active: row.is_active === 1 };
}

export function serializeAddonGroup(group: AddonGroupWithAddons) {
  return {
    ...group,
    is_required: group.is_required === 1,
    allow_multiple_quantities: group.allow_multiple_quantities === 1,
    is_active: group.is_active === 1,
    addons: group.addons.map(serializeAddon),
  };
}

export function serializeAddon(row: AddonRow) {
  return {
    ...row,
    is_active: row.is_active === 1,
    inherit_parent_tax_category: row.inherit_parent_tax_category === 1,
    track_inventory: row.track_inventory === 1,
    stock_quantity: Number(row.stock_quantity),
    low_stock_threshold: Number(row.low_stock_threshold),
  };
}
