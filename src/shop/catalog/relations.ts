/** What belongs to a product beyond its row, read in at most six statements however many products there are. */
import type { AddonGroupRow, AddonRow, CategoryRow, ProductRow, ProductVariantRow } from '../../db/rows/catalog.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import { CATEGORY_LINKS, loadAddonGroupLinks, PRODUCT_LINKS } from './addon-links.ts';

export interface AddonGroupWithAddons extends AddonGroupRow {
  addons: AddonRow[];
}

export interface ProductRelations {
  category: CategoryRow | null;
  /** The active groups that the product offers, through its own links or those of its own category. */
  addon_groups: AddonGroupWithAddons[];
  /** The product's own links, also those to inactive groups. */
  addon_group_ids: string[];
  variants: ProductVariantRow[];
}

export function loadProductRelationsBatch(
  products: readonly Pick<ProductRow, 'id' | 'category_id'>[],
  { includeInactiveVariants = false } = {},
): Map<string, ProductRelations> {
  if (products.length === 0) return new Map();
  const productIds = products.map(({ id }) => id);
  const categoryIds = [...new Set(products.flatMap(({ category_id }) => category_id ?? []))];

  const categories = indexBy<CategoryRow, string | null>(
    sql<CategoryRow>(`SELECT * FROM categories WHERE id IN ${JSON_LIST}`).all(JSON.stringify(categoryIds)),
    ({ id }) => id,
  );
  const ownLinks = loadAddonGroupLinks(PRODUCT_LINKS, productIds);
  const categoryLinks = loadAddonGroupLinks(CATEGORY_LINKS, categoryIds);
  const activeAmong = loadActiveGroups([...ownLinks.values(), ...categoryLinks.values()].flat());
  const variants = groupBy(loadVariants(productIds, includeInactiveVariants), ({ product_id }) => product_id);

  return new Map(
    products.map(({ id, category_id }) => {
      const addon_group_ids = ownLinks.get(id) ?? [];
      const inherited = category_id === null ? [] : (categoryLinks.get(category_id) ?? []);
      const relations = {
        category: categories.get(category_id) ?? null,
        addon_groups: activeAmong([...addon_group_ids, ...inherited]),
        addon_group_ids,
        variants: variants.get(id) ?? [],
      };
      return [id, relations];
    }),
  );
}

export function loadVariants(productIds: readonly string[], includeInactive = false): ProductVariantRow[] {
  return sql<ProductVariantRow>(
    `SELECT * FROM product_variants WHERE product_id IN ${JSON_LIST} AND (is_active = 1 OR ?)
     ORDER BY product_id, sort_order, name`,
  ).all(JSON.stringify(productIds), Number(includeInactive));
}

export function withActiveAddons(groups: readonly AddonGroupRow[]): AddonGroupWithAddons[] {
  const rows = sql<AddonRow>(
    `SELECT * FROM addons WHERE addon_group_id IN ${JSON_LIST} AND is_active = 1 ORDER BY sort_order, name`,
  ).all(JSON.stringify(groups.map(({ id }) => id)));
  const addons = groupBy(rows, ({ addon_group_id }) => addon_group_id);
  return groups.map((group) => ({ ...group, addons: addons.get(group.id) ?? [] }));
}

/** Gives a function that picks the active ones of some of these groups, each once and in menu order. */
function loadActiveGroups(groupIds: readonly string[]): (ids: readonly string[]) => AddonGroupWithAddons[] {
  const groups = withActiveAddons(
    sql<AddonGroupRow>(
      `SELECT * FROM addon_groups WHERE id IN ${JSON_LIST} AND is_active = 1 ORDER BY sort_order, name`,
    ).all(JSON.stringify([...new Set(groupIds)])),
  );
  const places = new Map(groups.map((group, place) => [group.id, { group, place }]));
  return (ids) =>
    [...new Set(ids)]
      .flatMap((id) => places.get(id) ?? [])
      .sort((a, b) => a.place - b.place)
      .map(({ group }) => group);
}
