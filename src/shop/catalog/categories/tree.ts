/** Keeps the category tree free of cycles. */

import type { CategoryRow } from '../../../db/rows/catalog.ts';
import { isNone } from '../../../rules/fields.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { findLiveCategory } from '../lookups.ts';

const badReference = (message: string) => rejection('hb.backend.category.parent_reference_invalid', 400, message);
const cycle = (message: string) => rejection('hb.backend.category.parent_cycle', 400, message);

/** The parent's id, or null for the top level. Only the parent itself has to be active. */
export function validateParentCategory(parentId: unknown, categoryId?: string): string | null {
  if (isNone(parentId)) return null;
  if (typeof parentId !== 'string') throw badReference('parent_id must be a string or null');
  if (parentId === categoryId) throw cycle('Category cannot be its own parent');
  const parent = findLiveCategory(parentId);
  if (parent?.is_active !== 1) throw badReference('Parent category not found or inactive');

  const { ids, loops } = ancestorsOf(parent);
  if (categoryId !== undefined && ids.has(categoryId)) throw cycle('Category parent cannot create a cycle');
  if (loops) throw cycle('Category tree already contains a cycle');
  return parentId;
}

export function isDescendantCategory(categoryId: string, candidate: CategoryRow): boolean {
  return ancestorsOf(candidate).ids.has(categoryId);
}

/** The walk ends at a deleted ancestor, and survives a cycle that another program may have written. */
function ancestorsOf(category: CategoryRow): { ids: Set<string>; loops: boolean } {
  const ids = new Set<string>();
  for (let id: string | null | undefined = category.parent_id; id; id = findLiveCategory(id)?.parent_id) {
    if (ids.has(id)) return { ids, loops: true };
    ids.add(id);
  }
  return { ids, loops: false };
}
