/** A group must never ask for more choices than it allows or offers, or nothing that offers it could be sold. */
import type { AddonGroupRow, AddonRow } from '../../../db/rows/catalog.ts';
import { one, sqlValue } from '../../../db/sql.ts';
import { fieldRejection } from './field-reader.ts';

export type SelectionBounds = Pick<AddonGroupRow, 'min_selection' | 'max_selection'>;

export function isMinimumAboveMaximum({ min_selection, max_selection }: SelectionBounds): boolean {
  return max_selection !== null && min_selection > max_selection;
}

export function validateSelectionBounds(bounds: SelectionBounds, activeCount: number): void {
  if (isMinimumAboveMaximum(bounds)) reject('Minimum selection cannot exceed maximum selection');
  if (bounds.min_selection > activeCount) {
    reject(`Minimum selection cannot exceed the number of active add-ons (${activeCount})`);
  }
}

export function assertRemovable(addon: AddonRow, group: AddonGroupRow): void {
  if (addon.is_active !== 1) return;
  const remaining = countActiveAddons(group.id) - 1;
  if (remaining >= group.min_selection) return;
  reject(
    `Cannot remove this addon — only ${remaining} would remain active, below the group's minimum selection of ${group.min_selection}. Lower the minimum selection first.`,
  );
}

export function countActiveAddons(groupId: string): number {
  return one(sqlValue<number>('SELECT COUNT(*) FROM addons WHERE addon_group_id = ? AND is_active = 1').get(groupId));
}

function reject(message: string): never {
  throw fieldRejection('hb.backend.addon_group.selection_bounds', { min_selection: [message] });
}
