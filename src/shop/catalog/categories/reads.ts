import type { CategoryRow, ProductRow } from '../../../db/rows/catalog.ts';
import { JSON_LIST, sql } from '../../../db/sql.ts';
import { groupBy } from '../../../rules/lists.ts';
import { CATEGORY_LINKS, loadAddonGroupLinks } from '../addon-links.ts';
import { requireLiveCategory } from '../lookups.ts';

export interface CategoryFilter {
  readonly activeOnly?: boolean;
  readonly topLevelOnly?: boolean;
  readonly parentId?: string;
}

/** The filter picks the listed categories; each still shows all of its live children. */
export function listCategories({ activeOnly, topLevelOnly, parentId }: CategoryFilter) {
  const conditions = [
    'deleted_at IS NULL',
    activeOnly && 'is_active = 1',
    topLevelOnly && 'parent_id IS NULL',
    parentId && 'parent_id = @parentId',
  ].filter(Boolean);
  const query = `SELECT * FROM categories WHERE ${conditions.join(' AND ')} ORDER BY sort_order, name`;
  return withChildren(sql<CategoryRow>(query).all({ parentId }));
}

export function getCategory(id: string) {
  const [category] = withChildren([requireLiveCategory(id)]);
  const products = sql<ProductRow>('SELECT * FROM products WHERE category_id = ? AND deleted_at IS NULL')
    .all(id)
    .map((row) => ({ ...row, is_active: Boolean(row.is_active), track_inventory: Boolean(row.track_inventory) }));
  return { ...category, products };
}

export function serializeCategory(row: CategoryRow, addonGroupIds: readonly string[] = []) {
  return { ...row, is_active: Boolean(row.is_active), addon_group_ids: addonGroupIds };
}

function withChildren(categories: readonly CategoryRow[]) {
  const ids = categories.map(({ id }) => id);
  const children = sql<CategoryRow>(
    `SELECT * FROM categories WHERE parent_id IN ${JSON_LIST} AND deleted_at IS NULL ORDER BY sort_order, name`,
  ).all(JSON.stringify(ids));
  const links = loadAddonGroupLinks(CATEGORY_LINKS, [...ids, ...children.map(({ id }) => id)]);
  const childrenOf = groupBy(children, ({ parent_id }) => parent_id);
  const show = (row: CategoryRow) => serializeCategory(row, links.get(row.id));
  return categories.map((row) => ({ ...show(row), children: (childrenOf.get(row.id) ?? []).map(show) }));
}
