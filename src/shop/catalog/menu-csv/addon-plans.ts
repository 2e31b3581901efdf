/** Reads the rows of an add-ons file, and finds in advance the groups that would require more than they offer. */
import type { AddonGroupRow, AddonRow } from '../../../db/rows/catalog.ts';
import { sql } from '../../../db/sql.ts';
import type { CsvRecord } from '../../../rules/csv-reader.ts';
import { groupBy, indexBy } from '../../../rules/lists.ts';
import { getRegionalSnapshot } from '../../settings/regional.ts';
import { NEW_GROUP } from '../addons/groups.ts';
import { isMinimumAboveMaximum } from '../addons/selection-bounds.ts';
import { isShownDeficit } from '../stock-levels.ts';
import { visitRows } from './import-frame.ts';
import type { ImportRow } from './import-row.ts';

/** Of rows with the same name, `indexBy` keeps the last. This order makes it prefer an active row, then the oldest. */
const BEST_LAST = 'ORDER BY is_active, rowid DESC';

/** What a row says. Undefined keeps the stored figure. */
export type AddonEntry = ReturnType<AddonPlans['readEntry']>;

interface GroupPlan {
  readonly stored: AddonGroupRow | undefined;
  readonly minimum: number;
  readonly activeNames: ReadonlySet<string>;
  readonly addedNames: Set<string>;
}

export class AddonPlans {
  private readonly notation = getRegionalSnapshot();
  private readonly groups = sql<AddonGroupRow>(`SELECT * FROM addon_groups ${BEST_LAST}`).all();
  private readonly addons = sql<AddonRow>(`SELECT * FROM addons ${BEST_LAST}`).all();

  private readonly groupsById = indexBy(this.groups, ({ id }) => id);
  private readonly groupsByName = indexBy(this.groups, ({ name }) => name);
  private readonly activeGroupsByKey = groupBy(this.groups.filter(isActive), ({ name }) => name.toLowerCase());
  private readonly addonsById = indexBy(this.addons, ({ id }) => id);
  private readonly addonsByGroup = groupBy(this.addons, ({ addon_group_id }) => addon_group_id);

  private readonly addonsByName = groupBy(this.addons, ({ addon_group_id, name }) => addonKey(addon_group_id, name));
  /** By group key, which is the group's name in lower case. */
  private readonly plans = new Map<string, GroupPlan>();

  constructor(records: readonly CsvRecord[]) {
    visitRows(records, (row) => this.plan(this.readEntry(row)));
  }

  /** The row's entry, unless the row or the plan of its group fails. */
  admit(row: ImportRow): AddonEntry {
    const entry = this.readEntry(row);
    const plan = this.plans.get(entry.key);
    const finalCount = plan ? plan.activeNames.size + plan.addedNames.size : 0;
    if (plan && plan.minimum > finalCount) {
      row.fail(`group_min_select cannot exceed the final number of active add-ons (${finalCount})`);
    }
    return entry;
  }

  /** The group of exactly this name as it was before the import. */
  storedGroup(name: string): AddonGroupRow | undefined {
    return this.groupsByName.get(name);
  }

  /** The group's add-ons by name as they were before the import. */
  storedAddons(groupId: string): Map<string, AddonRow> {
    return indexBy(this.addonsByGroup.get(groupId) ?? [], ({ name }) => name);
  }

  readEntry(row: ImportRow) {
    const { groupName, name } = this.readNames(row);
    if (!groupName || !name) row.fail('missing group_name or addon_name');
    row.subject = `${groupName}/${name}`;

    const key = groupName.toLowerCase();
    const plan = this.plans.get(key);
    const stored = plan ? plan.stored : this.storedGroup(groupName);
    const namesakes = (stored && this.addonsByName.get(addonKey(stored.id, name))) ?? [];

    const figure = (column: string, whenEmpty: number, whole = false) =>
      row.has(column) ? row.number(column, { whenEmpty, whole, min: 0 }) : undefined;
    const price = row.number('price', { min: 0, notation: this.notation });
    const minimum = figure('group_min_select', NEW_GROUP.min_selection, true);
    const maximum = figure('group_max_select', NEW_GROUP.max_selection, true);
    const keepsDeficit = isShownDeficit(row.cell('stock_quantity'), namesakes.at(-1));
    const stockLevel = keepsDeficit ? undefined : figure('stock_quantity', 0);
    const threshold = figure('low_stock_threshold', 0);

    if ((this.activeGroupsByKey.get(key)?.length ?? 0) > 1) {
      row.fail(`group_name "${groupName}" matches more than one add-on group`);
    }
    if (namesakes.filter(isActive).length > 1) {
      row.fail(`addon_name "${name}" matches more than one add-on of the group`);
    }
    const current = stored ?? NEW_GROUP;
    const bounds = { min_selection: minimum ?? current.min_selection, max_selection: maximum ?? current.max_selection };
    if (isMinimumAboveMaximum(bounds)) row.fail('group_min_select must not exceed group_max_select');

    const [required, tracked] = [row.flag('group_required'), row.flag('track_inventory')];
    return { key, groupName, required, bounds, name, price, tracked, stockLevel, threshold };
  }

  /** Rows are matched by name. The ids in an older file are used only to tell if the export added an apostrophe. */
  private readNames(row: ImportRow) {
    const addon = this.addonsById.get(row.cell('id') || row.cell('addon_id'));
    const addonsGroup = addon && this.groupsById.get(addon.addon_group_id);
    const namedGroup = this.groupsById.get(row.cell('group_id') || row.cell('addon_group_id'));
    return {
      groupName: row.text('group_name', addonsGroup?.name, namedGroup?.name),
      name: row.text('addon_name', addon?.name),
    };
  }

  private plan({ key, groupName, bounds, name }: AddonEntry): void {
    let plan = this.plans.get(key);
    if (!plan) {
      const stored = this.storedGroup(groupName);
      const active = stored ? [...this.storedAddons(stored.id).values()].filter(isActive) : [];
      const activeNames = new Set(active.map((addon) => addon.name));
      plan = { stored, minimum: bounds.min_selection, activeNames, addedNames: new Set() };
      this.plans.set(key, plan);
    }
    if (!plan.activeNames.has(name)) plan.addedNames.add(name);
  }
}

function addonKey(groupId: string, name: string): string {
  return JSON.stringify([groupId, name]);
}

function isActive(row: { is_active: number }): boolean {
  return row.is_active === 1;
}
