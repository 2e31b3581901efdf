/** The links by which a product, or every product of a category, offers an add-on group. */
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { isList, trimmedText } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import type { Reject } from './field-rules.ts';

export const PRODUCT_LINKS = { table: 'addon_group_product', owner: 'product_id' } as const;
export const CATEGORY_LINKS = { table: 'category_addon_groups', owner: 'category_id' } as const;

type Links = typeof PRODUCT_LINKS | typeof CATEGORY_LINKS;

/** The linked group ids of each owner that has any, in ascending order. */
export function loadAddonGroupLinks({ table, owner }: Links, ownerIds: readonly string[]): Map<string, string[]> {
  const rows = sql<{ ownerId: string; groupId: string }>(
    `SELECT ${owner} AS ownerId, addon_group_id AS groupId FROM ${table}
     WHERE ${owner} IN ${JSON_LIST} ORDER BY ${owner}, addon_group_id`,
  ).all(JSON.stringify(ownerIds));
  const byOwner = [...groupBy(rows, ({ ownerId }) => ownerId)];
  return new Map(byOwner.map(([ownerId, links]) => [ownerId, links.map(({ groupId }) => groupId)]));
}

/** The requested ids; undefined leaves the links alone. A link that exists may stay though its group is inactive. */
export function validateAddonGroupIds(
  { table, owner }: Links,
  sent: unknown,
  ownerId: string | undefined,
  reject: Reject,
): string[] | undefined {
  if (sent === undefined) return undefined;
  if (!isList(sent)) return reject('addon_group_ids must be an array');
  const ids = sent.map(trimmedText);
  if (ids.includes('')) reject('addon_group_ids must contain non-empty string IDs');
  if (new Set(ids).size < ids.length) reject('addon_group_ids must not contain duplicates');

  const linkable = new Set(
    sqlValue<string>(
      `SELECT id FROM addon_groups WHERE is_active = 1 UNION SELECT addon_group_id FROM ${table} WHERE ${owner} = ?`,
    ).all(ownerId ?? null),
  );
  const unknown = ids.filter((id) => !linkable.has(id));
  if (unknown.length > 0) reject(`Unknown or inactive addon_group_ids: ${unknown.join(', ')}`);
  return ids;
}

export function replaceAddonGroupLinks({ table, owner }: Links, ownerId: string, groupIds: readonly string[]): void {
  sql(`DELETE FROM ${table} WHERE ${owner} = ?`).run(ownerId);
  const link = sql(`INSERT INTO ${table} (${owner}, addon_group_id) VALUES (?, ?)`);
  for (const groupId of groupIds) link.run(ownerId, groupId);
}
