/** Deleting a category also moves or deletes its products and children, in the same transaction. */

import { withTxn } from '../../../db/connection.ts';
import type { CategoryRow } from '../../../db/rows/catalog.ts';
import { one, sql, sqlValue, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { CATEGORY_DELETE_CODES } from '../../../rules/diagnostics/fact-values.ts';
import { errorMessage } from '../../../rules/errors.ts';
import type { Fields } from '../../../rules/fields.ts';
import { Refusal } from '../../../rules/refusal.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { findLiveCategory, requireLiveCategory } from '../lookups.ts';
import { assertNoInventoryTarget } from '../products/stock-links.ts';
import { isDescendantCategory } from './tree.ts';

const ITS_PRODUCTS = 'category_id = ? AND deleted_at IS NULL';
const ITS_CHILDREN = 'parent_id = ? AND deleted_at IS NULL';

export function deleteCategory(id: string, { action, reassignTo }: { action?: string; reassignTo?: string }): void {
  requireLiveCategory(id);
  if (!action) assertEmpty(id);
  else if (action === 'reassign') validateTarget(id, reassignTo);
  else if (action === 'delete_all') assertNoInventoryTarget(productIdsOf(id));
  else reject('action_invalid', 'Invalid action. Must be reassign or delete_all.');

  try {
    withTxn(() => removeCategory(id, (action === 'reassign' && reassignTo) || null));
  } catch (error) {
    throw new Refusal(400, errorMessage(error));
  }
}

/** Without `heirId`, the products are deleted with the category, and its children move to the top level. */
function removeCategory(id: string, heirId: string | null): void {
  const at = now();
  if (heirId) sql(`UPDATE products SET category_id = ?, updated_at = ? WHERE ${ITS_PRODUCTS}`).run(heirId, at, id);
  else sql(`UPDATE products SET deleted_at = ?, updated_at = ? WHERE ${ITS_PRODUCTS}`).run(at, at, id);
  sql(`UPDATE categories SET parent_id = ?, updated_at = ? WHERE ${ITS_CHILDREN}`).run(heirId, at, id);
  updateRow<CategoryRow>('categories', id, { deleted_at: at, updated_at: at });
}

function assertEmpty(id: string): void {
  const productCount = productIdsOf(id).length;
  const childCount = one(sqlValue<number>(`SELECT COUNT(*) FROM categories WHERE ${ITS_CHILDREN}`).get(id));
  if (productCount === 0 && childCount === 0) return;
  const message = 'Category has active product(s) or child categories. Choose an action.';
  reject('requires_resolution', message, { productCount, childCount });
}

function validateTarget(id: string, targetId: string | undefined): void {
  if (!targetId) reject('target_invalid', 'reassign_to is required for reassign action');
  if (targetId === id) reject('self_target', 'Cannot reassign a category to itself');
  const target = findLiveCategory(targetId) ?? reject('target_invalid', 'Target category not found or deleted');
  if (isDescendantCategory(id, target)) reject('target_cycle', 'Cannot reassign a category to one of its descendants');
}

function productIdsOf(id: string): string[] {
  return sqlValue<string>(`SELECT id FROM products WHERE ${ITS_PRODUCTS}`).all(id);
}

function reject(validation_code: (typeof CATEGORY_DELETE_CODES)[number], message: string, fields: Fields = {}): never {
  throw rejection('hb.backend.category.delete.action_rejected', 400, message, fields, { facts: { validation_code } });
}
