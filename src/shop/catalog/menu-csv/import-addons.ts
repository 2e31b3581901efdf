/** Creates, updates or reactivates add-on groups and their add-ons by name. */
import type { AddonGroupRow, AddonRow } from '../../../db/rows/catalog.ts';
import { updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { insertAddon } from '../addons/addon-form.ts';
import { insertAddonGroup } from '../addons/groups.ts';
import { setAddonStock } from '../stock-levels.ts';
import { type AddonEntry, AddonPlans } from './addon-plans.ts';
import { importRows, type RowOutcome, readMenuFile } from './import-frame.ts';

const STOCK_REASON = 'Add-on stock imported from menu CSV';

type KnownAddon = Pick<AddonRow, 'id' | 'is_active' | 'price' | 'track_inventory' | 'low_stock_threshold'>;

interface SettledGroup {
  readonly id: string;
  /** By name, updated as the rows are applied. */
  readonly addons: Map<string, KnownAddon>;
}

export function importAddons(csv: unknown, actorUserId: string) {
  const records = readMenuFile(csv);
  const plans = new AddonPlans(records);
  const settled = new Map<string, SettledGroup>();
  const groups = { created: 0, updated: 0, reactivated: 0, skipped: 0 };
  const addons = { ...groups };

  const { failed, errors } = importRows(records, (row) => {
    const entry = plans.admit(row);
    // The first row of a group sets its values. The group columns of later rows are not applied.
    let group = settled.get(entry.key);
    let groupOutcome: RowOutcome = 'skipped';
    if (!group) {
      const { id, outcome } = mergeGroup(entry, plans.storedGroup(entry.groupName));
      group = { id, addons: plans.storedAddons(id) };
      settled.set(entry.key, group);
      groupOutcome = outcome;
    }
    const addonOutcome = mergeAddon(entry, group, actorUserId);
    groups[groupOutcome] += 1;
    addons[addonOutcome] += 1;
    return addonOutcome === 'skipped' ? groupOutcome : addonOutcome;
  });

  return {
    created: groups.created + addons.created,
    updated: groups.updated + addons.updated,
    reactivated: groups.reactivated + addons.reactivated,
    skipped: addons.skipped,
    failed,
    groups_created: groups.created,
    groups_updated: groups.updated,
    addons_created: addons.created,
    addons_updated: addons.updated,
    groups_reactivated: groups.reactivated,
    addons_reactivated: addons.reactivated,
    errors,
  };
}

function mergeGroup(entry: AddonEntry, stored: AddonGroupRow | undefined): { id: string; outcome: RowOutcome } {
  const columns = { ...entry.bounds, is_required: entry.required ?? stored?.is_required ?? 0, is_active: 1 };
  if (!stored) return { id: insertAddonGroup({ ...columns, name: entry.groupName }), outcome: 'created' };
  return { id: stored.id, outcome: rewrite('addon_groups', stored, columns) };
}

function mergeAddon(entry: AddonEntry, group: SettledGroup, actorUserId: string): RowOutcome {
  const { name, stockLevel } = entry;
  const known = group.addons.get(name);
  const columns = {
    price: entry.price,
    track_inventory: entry.tracked ?? known?.track_inventory ?? 0,
    low_stock_threshold: entry.threshold ?? known?.low_stock_threshold ?? 0,
    is_active: 1,
  };
  const id = known?.id ?? insertAddon(group.id, { ...columns, name });
  const outcome = known ? rewrite('addons', known, columns) : 'created';
  group.addons.set(name, { ...columns, id });

  const referenceType = known ? 'manual_adjustment' : 'opening_balance';
  const moved =
    stockLevel !== undefined && setAddonStock(id, stockLevel, { referenceType, reason: STOCK_REASON, actorUserId });
  return moved && outcome === 'skipped' ? 'updated' : outcome;
}

/** Writes the figures when one of them differs; a missing stored figure counts as zero. */
function rewrite<Column extends string>(
  table: 'addon_groups' | 'addons',
  stored: NoInfer<Record<Column, number | null>> & { id: string; is_active: number },
  figures: Record<Column, number | null>,
): RowOutcome {
  for (const column in figures) {
    if (Number(stored[column]) === Number(figures[column])) continue;
    updateRow(table, stored.id, { ...figures, updated_at: now() });
    return stored.is_active === 1 ? 'updated' : 'reactivated';
  }
  return 'skipped';
}
